/**
 * What a machine by itself can answer of the product's web API, for the signed-in owner alone. What no
 * area here has is the hosted service's.
 */

import { Hono, type MiddlewareHandler } from 'hono';
import { aiVisibilityRoutes } from '#common/api/ai-visibility.ts';
import { keywordRoutes, ownRankRoutes } from '#common/api/keywords.ts';
import { myAppRoutes } from '#common/api/my-apps.ts';
import { storeAppRoutes } from '#common/api/store-apps.ts';
import { userAppRoutes } from '#common/api/user-apps.ts';
import { area, serve } from '#server/api/area.ts';
import { outsideErrorHandler } from '#server/api/errors.ts';
import { applyWorkspaceContext } from '#server/auth/request-auth.ts';
import { error, jsonBody, type RequestUser, type ServerEnv } from '#server/http.ts';
import { requestToken } from '../request-token.ts';
import { keywords, ownRanks } from './keywords.ts';
import { ownLists } from './own-lists.ts';
import { storeApps } from './store-apps.ts';
import { storeListings } from './store-listings.ts';

const { getStoreListing, trackApp } = userAppRoutes;

const MAX_BODY_BYTES = 8 * 1024 * 1024;

/** `userOf` answers null for a token that is none. */
export const signedInBy =
  (userOf: (token: string) => Promise<RequestUser | null>): MiddlewareHandler<ServerEnv> =>
  async (c, next) => {
    const user = await userOf(requestToken(c));
    if (!user) return error(c, 'AUTH_REQUIRED', 'Please sign in again.', 401);
    c.set('orvantaWebUser', { id: user.id, email: user.email });
    return next();
  };

/** For an owner's own data: a member of the team means those of the workspace that the request names. */
export const inWorkspace: MiddlewareHandler<ServerEnv> = async (c, next) => {
  const applied = await applyWorkspaceContext(c, c.get('orvantaWebUser'));
  return applied === true ? next() : applied;
};

export function webApi(signedIn: MiddlewareHandler<ServerEnv>): Hono<ServerEnv> {
  const api = new Hono<ServerEnv>().onError(outsideErrorHandler);
  api.use(jsonBody(MAX_BODY_BYTES));
  // Of any app in the stores whoever is signed in may ask.
  const ofStores = [
    ...area(storeAppRoutes, async () => storeApps),
    ...area(keywordRoutes, async () => keywords),
  ];
  serve(api, ofStores, signedIn);
  const ownData = [
    ...area(aiVisibilityRoutes, async () => (await import('./ai-visibility.ts')).aiVisibility),
    ...area(myAppRoutes, async () => ownLists),
    ...area(ownRankRoutes, async () => ownRanks),
    ...area({ getStoreListing, trackApp }, async () => storeListings),
  ];
  serve(api, ownData, signedIn, inWorkspace);
  return api;
}
