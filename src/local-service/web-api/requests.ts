/** What the web API's handlers read from a request alike. */

import { missing } from '#server/api/requests.ts';
import { error, type ServerContext } from '#server/http.ts';
import { findOwnerApp, loadAppsOfUser, type OwnerApp } from '#server/owner-apps.ts';

export const notFound = (c: ServerContext, what: string): Response =>
  error(c, 'NOT_FOUND', `${what} not found`, 404);

/** The user's app of that id; refused when there is none. */
export async function ownAppOf(c: ServerContext, appId: unknown): Promise<OwnerApp> {
  const apps = await loadAppsOfUser(c.get('orvantaWebUser').id);
  return findOwnerApp(apps, String(appId)) ?? missing('App');
}

/** Answers for the app that the path names. */
export const ofApp =
  (answer: (c: ServerContext, app: OwnerApp) => Promise<Response>) =>
  async (c: ServerContext): Promise<Response> =>
    answer(c, await ownAppOf(c, c.req.param('app')));
