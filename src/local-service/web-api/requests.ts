/** What the web API's handlers have in common. */

import { missing } from '#server/api/requests.ts';
import type { Reply, ServerContext } from '#server/http.ts';
import { findOwnerApp, loadAppsOfUser, type OwnerApp } from '#server/owner-apps.ts';

/** The user's app of that id; refused when there is none. */
export async function ownAppOf(c: ServerContext, appId: unknown): Promise<OwnerApp> {
  const apps = await loadAppsOfUser(c.get('orvantaWebUser').id);
  return findOwnerApp(apps, String(appId)) ?? missing('App');
}

/** What the API has always answered without an envelope. */
export const bare = <Data extends object>(c: ServerContext, data: Data) =>
  c.json(data) as Response as Reply<Data>;
