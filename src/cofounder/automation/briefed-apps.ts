/** Which of an owner's apps get briefings: one build a live product, once there is something to tell. */

import { getTrackedAppsForUser } from '#server/app-eligibility.ts';
import { supabase } from '#server/database/client.ts';
import { loadOwnerApps, type OwnerApp } from '#server/owner-apps.ts';
import { buildsOf } from '#server/product-groups.ts';

export async function loadBriefedApps(ownerEmail: string): Promise<string[]> {
  const appIds = await getTrackedAppsForUser(ownerEmail, { liveOnly: true });
  if (appIds.length === 0) return [];
  const apps = await loadOwnerApps(ownerEmail);
  const known = await Promise.all(
    appIds.map((appId) => hasFigures(ownerEmail, buildsOf(apps, appId))),
  );
  return appIds.filter((_, place) => known[place]);
}

/** Without any, a model would make them up, and the owner would pay for it. */
async function hasFigures(ownerEmail: string, builds: readonly OwnerApp[]): Promise<boolean> {
  const ids = builds.flatMap(({ app_id, store_app_id }) => [app_id, store_app_id ?? []]).flat();
  const userId = builds[0]?.user_id ?? '';
  const found = await Promise.all([
    supabase
      .from('asc_daily_metrics')
      .select('metric_date')
      .eq('user_id', userId)
      .in('app_apple_id', ids)
      .limit(1),
    supabase
      .from('google_play_daily_metrics')
      .select('metric_date')
      .eq('owner_email', ownerEmail)
      .in('package_name', ids)
      .limit(1),
    supabase
      .from('revenuecat_overview_snapshots')
      .select('metric_id')
      .eq('owner_email', ownerEmail)
      .limit(1),
  ]);
  return found.some(({ data }) => data.length > 0);
}
