/** What the web API's handlers have in common. */

import { isAppOfSeat, missing } from '#server/api/requests.ts';
import type { Reply, ServerContext } from '#server/http.ts';
import { findOwnerApp, loadAppsOfUser, type OwnerApp } from '#server/owner-apps.ts';

/** The owner's apps, for a member of the team those of the member's seat. */
export async function ownAppsOf(c: ServerContext): Promise<OwnerApp[]> {
  const apps = await loadAppsOfUser(c.get('orvantaWebUser').id);
  return apps.filter((app) => isAppOfSeat(c, app.app_id));
}

/** The one of that id; refused when there is none. */
export const ownAppOf = async (c: ServerContext, appId: unknown): Promise<OwnerApp> =>
  findOwnerApp(await ownAppsOf(c), String(appId)) ?? missing('App');

/** The same by the id of its row. */
export const ownRowOf = async (c: ServerContext, rowId: unknown): Promise<OwnerApp> =>
  (await ownAppsOf(c)).find(({ id }) => id === rowId) ?? missing('App');

/** What the API has always answered without an envelope. */
export const bare = <Data extends object>(c: ServerContext, data: Data) =>
  c.json(data) as Response as Reply<Data>;
