/**
 * What this machine itself can answer of the product's web API, for the signed-in user alone. What no
 * area here has is the hosted service's.
 */

import { Hono } from 'hono';
import { error } from '#server/http.ts';
import { requestToken } from '../request-token.ts';
import { aiVisibilityRoutes } from './ai-visibility.ts';
import { appKeywordRoutes } from './app-keywords.ts';
import { keywordRoutes } from './keywords.ts';
import { ownListRoutes } from './own-lists.ts';
import type { WebApiEnv } from './requests.ts';
import { storeAppRoutes } from './store-apps.ts';
import { storeListingRoutes } from './store-listings.ts';

const AREAS = {
  '/user': ownListRoutes,
  '/keywords': keywordRoutes,
  '/apps': storeAppRoutes,
  '/orvanta': appKeywordRoutes,
  '/user-apps': storeListingRoutes,
  '/ai-visibility': aiVisibilityRoutes,
};

/** `userIdOf` answers null for a token that is none. */
export function webApi(userIdOf: (token: string) => Promise<string | null>): Hono<WebApiEnv> {
  const api = new Hono<WebApiEnv>();
  for (const [path, routes] of Object.entries(AREAS)) {
    api.use(`${path}/*`, async (c, next) => {
      const userId = await userIdOf(requestToken(c));
      if (!userId) return error(c, 'AUTH_REQUIRED', 'Please sign in again.', 401);
      c.set('userId', userId);
      return next();
    });
    api.route(path, routes);
  }
  return api;
}
