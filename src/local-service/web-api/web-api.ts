/**
 * What this machine itself can answer of the product's web API, for the signed-in user alone. What no
 * area here has is the hosted service's.
 */

import { Hono, type MiddlewareHandler } from 'hono';
import { aiVisibilityRoutes } from '#common/api/ai-visibility.ts';
import { storeAppRoutes } from '#common/api/store-apps.ts';
import { userAppRoutes } from '#common/api/user-apps.ts';
import { area, serve } from '#server/api/area.ts';
import { outsideErrorHandler } from '#server/api/errors.ts';
import { error, jsonBody, type RequestUser, type ServerEnv } from '#server/http.ts';
import { requestToken } from '../request-token.ts';
import { appKeywordRoutes } from './app-keywords.ts';
import { keywordRoutes } from './keywords.ts';
import { ownListRoutes } from './own-lists.ts';
import { storeApps, storeLookups } from './store-apps.ts';
import { storeListingRoutes, trackApp } from './store-listings.ts';

const AREAS = {
  '/user': ownListRoutes,
  '/keywords': keywordRoutes,
  '/apps': storeLookups,
  '/orvanta': appKeywordRoutes,
  '/user-apps': storeListingRoutes,
};

const MAX_BODY_BYTES = 8 * 1024 * 1024;

/** `userOf` answers null for a token that is none. */
export function webApi(userOf: (token: string) => Promise<RequestUser | null>): Hono<ServerEnv> {
  const api = new Hono<ServerEnv>();
  const signedIn: MiddlewareHandler<ServerEnv> = async (c, next) => {
    const user = await userOf(requestToken(c));
    if (!user) return error(c, 'AUTH_REQUIRED', 'Please sign in again.', 401);
    c.set('orvantaWebUser', user);
    return next();
  };
  api.use(jsonBody(MAX_BODY_BYTES));
  for (const [path, routes] of Object.entries(AREAS)) {
    api.use(`${path}/*`, signedIn);
    api.route(path, routes);
  }
  const areas = [
    ...area(aiVisibilityRoutes, async () => (await import('./ai-visibility.ts')).aiVisibility),
    ...area(storeAppRoutes, async () => storeApps),
    ...area({ trackApp: userAppRoutes.trackApp }, async () => ({ trackApp })),
  ];
  serve(api, areas, signedIn);
  api.onError(outsideErrorHandler);
  return api;
}
