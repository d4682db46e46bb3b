/** The owner's apps, a row for each store build. Whatever asks for them asks here. */

import type { OwnerApp } from '#common/api/my-apps.ts';
import { isoDaysAgo } from '#common/days.ts';
import { getWebSupabase, tryGetWebSupabase } from './web-database.ts';
import { resolveWebUserIdByEmail } from './web-user.ts';

const COLUMNS =
  'id, user_id, app_id, store_app_id, product_group_id, platform, app_name, category, app_icon_url, developer_name, bundle_id, is_live, cofounder_enabled, cofounder_individual_email, cofounder_individual_telegram, revenuecat_app_ids, superwall_app_ids';

export type { OwnerApp };

/** Oldest first; none for an owner who isn't known here. */
export async function loadOwnerApps(ownerEmail: string): Promise<OwnerApp[]> {
  const userId = await resolveWebUserIdByEmail(ownerEmail);
  return userId ? loadAppsOfUser(userId) : [];
}

export async function loadAppsOfUser(userId: string): Promise<OwnerApp[]> {
  const web = tryGetWebSupabase();
  if (!web) return [];
  const { data } = await web
    .from('user_apps')
    .select(COLUMNS)
    .eq('user_id', userId)
    .order('created_at');
  // An app that was removed and added again leaves a row without ids.
  return data.flatMap((app) =>
    app.app_id === null
      ? []
      : [{ ...app, app_id: String(app.app_id), store_app_id: app.store_app_id?.trim() || null }],
  );
}

/** So long after an app was added, what should have begun for it is still worth making up for. */
const NEW_DAYS = 7;

/** Apps that were added lately. */
export async function loadNewApps(userId: string): Promise<{ id: string; appId: string }[]> {
  const { data } = await getWebSupabase()
    .from('user_apps')
    .select('id, app_id')
    .eq('user_id', userId)
    .gte('created_at', isoDaysAgo(NEW_DAYS));
  return data.flatMap(({ id, app_id }) => (app_id === null ? [] : { id, appId: String(app_id) }));
}

/** By the app's own id, else by the store's, such as a package name. */
export function findOwnerApp(apps: readonly OwnerApp[], appId: string): OwnerApp | null {
  const id = appId.trim();
  return (
    apps.find((app) => app.app_id === id) ?? apps.find((app) => app.store_app_id === id) ?? null
  );
}
