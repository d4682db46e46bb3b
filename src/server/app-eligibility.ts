/** Which of an owner's apps the co-founder works on, and how their briefings are delivered. */

import { leadingBuildOf, productKeyOf } from '#common/products.ts';
import { parseStorePlatform, type StorePlatform } from '#common/store-platform.ts';
import { supabase } from './database/client.ts';
import { findOwnerApp, loadAppsOfUser, loadOwnerApps, type OwnerApp } from './owner-apps.ts';
import { buildsOf } from './product-groups.ts';
import { resolveWebUserIdByEmail } from './web-user.ts';

type AppListingAnswer = {
  platform: StorePlatform;
  storeAppId: string;
  appName: string | null;
};

/** Apps whose briefings go out on their own instead of in the daily digest. */
export type CofounderAppDeliveryPrefs = {
  individualEmail: Set<string>;
  individualTelegram: Set<string>;
};

const MAX_METRIC_ROWS = 200;

/** Where an app lives in the stores; an unknown app counts as an App Store id. */
export async function resolveAppListing(
  ownerEmail: string,
  appId: string,
): Promise<AppListingAnswer> {
  const app = findOwnerApp(await loadOwnerApps(ownerEmail), appId);
  if (!app) return { platform: 'apple', storeAppId: appId, appName: null };
  return {
    platform: parseStorePlatform(app.platform),
    storeAppId: app.store_app_id ?? app.app_id,
    appName: app.app_name,
  };
}

/** All apps that the owner has, or with `liveOnly` one for each live product that is switched on. */
export async function getTrackedAppsForUser(
  ownerEmail: string,
  { liveOnly = false }: { liveOnly?: boolean } = {},
): Promise<string[]> {
  const userId = await resolveWebUserIdByEmail(ownerEmail);
  if (!userId) return [];
  const apps = await loadAppsOfUser(userId);
  return liveOnly ? liveProductsOf(apps).map((build) => build.app_id) : allAppIds(userId, apps);
}

/** Also those that are only known by their figures. */
async function allAppIds(userId: string, apps: readonly OwnerApp[]): Promise<string[]> {
  const { data: metrics } = await supabase
    .from('asc_daily_metrics')
    .select('app_apple_id')
    .eq('user_id', userId)
    .order('metric_date', { ascending: false })
    .limit(MAX_METRIC_ROWS);
  const ids = [...metrics.map((row) => row.app_apple_id), ...apps.map((app) => app.app_id)];
  return [...new Set(ids.filter(Boolean))];
}

export async function loadCofounderAppDeliveryPrefs(
  ownerEmail: string,
): Promise<CofounderAppDeliveryPrefs> {
  const products = liveProductsOf(await loadOwnerApps(ownerEmail));
  const idsWith = (flag: 'cofounder_individual_email' | 'cofounder_individual_telegram') =>
    new Set(products.filter((build) => build[flag]).map((build) => build.app_id));
  return {
    individualEmail: idsWith('cofounder_individual_email'),
    individualTelegram: idsWith('cofounder_individual_telegram'),
  };
}

/**
 * The build that stands for each live product with a switched-on build. It needn't be switched on
 * itself. Runs and delivery settings both go by these ids, so both come from here.
 */
function liveProductsOf(apps: readonly OwnerApp[]): OwnerApp[] {
  const products = Map.groupBy(
    apps.filter((app) => app.is_live),
    productKeyOf,
  );
  return [...products.values()]
    .filter((builds) => builds.some((build) => build.cofounder_enabled))
    .flatMap((builds) => leadingBuildOf(builds) ?? []);
}

/** Every app id of the products that the co-founder works on. */
export async function getCofounderEligibleAppIds(ownerEmail: string): Promise<Set<string>> {
  return eligibleIdsOf(await loadOwnerApps(ownerEmail));
}

const eligibleIdsOf = (apps: readonly OwnerApp[]): Set<string> =>
  new Set(
    liveProductsOf(apps).flatMap(({ app_id }) =>
      buildsOf(apps, app_id).map((build) => build.app_id),
    ),
  );

export async function isAppEligibleForCofounderRun(
  ownerEmail: string,
  appId: string | null | undefined,
): Promise<boolean> {
  const id = appId?.trim();
  return Boolean(id) && (await getCofounderEligibleAppIds(ownerEmail)).has(id ?? '');
}
