/** Which of an owner's apps the co-founder works on, and how their briefings are delivered. */

import { parseStorePlatform, type StorePlatform } from '#common/store-platform.ts';
import {
  appIdFilter,
  getProductGroupSiblingAppIds,
  resolveCanonicalAppId,
  resolveWebUserIdByEmail,
  tryGetWebSupabase,
} from './app-lookup.ts';
import { supabase } from './database/client.ts';
import { listingGroupKey, pickCanonicalListing } from './product-groups.ts';

export type AppListingAnswer = {
  platform: StorePlatform;
  storeAppId: string;
  appName: string | null;
};

/** Apps whose briefings go out on their own instead of in the daily digest. */
export type CofounderAppDeliveryPrefs = {
  individualEmail: Set<string>;
  individualTelegram: Set<string>;
};

type LiveBuild = {
  appId: string;
  productGroupId: string | null;
  platform: string | null;
  isEnabled: boolean;
  individualEmail: boolean;
  individualTelegram: boolean;
};

const MAX_METRIC_ROWS = 200;

/** Where an app lives in the stores; an unknown app counts as an App Store id. */
export async function resolveAppListing(
  ownerEmail: string,
  appId: string,
): Promise<AppListingAnswer> {
  const unknown: AppListingAnswer = { platform: 'apple', storeAppId: appId, appName: null };
  return orElse(unknown, async () => {
    const web = tryGetWebSupabase();
    const userId = web && (await resolveWebUserIdByEmail(ownerEmail));
    if (!userId) return unknown;
    const { data: row } = await web
      .from('user_apps')
      .select('app_id, platform, store_app_id, app_name')
      .eq('user_id', userId)
      .eq(...appIdFilter(appId))
      .limit(1)
      .maybeSingle();
    if (!row) return unknown;
    const storeAppId = typeof row.store_app_id === 'string' ? row.store_app_id.trim() : '';
    return {
      platform: parseStorePlatform(row.platform),
      storeAppId: storeAppId || String(row.app_id ?? appId),
      appName: row.app_name ?? null,
    };
  });
}

/** All apps that the owner has, or with `liveOnly` one for each live product that is switched on. */
export async function getTrackedAppsForUser(
  ownerEmail: string,
  { liveOnly = false }: { liveOnly?: boolean } = {},
): Promise<string[]> {
  return orElse([], async () => {
    const userId = await resolveWebUserIdByEmail(ownerEmail);
    if (!userId) return [];
    return liveOnly ? loadLiveAppIdsFromWeb(userId) : loadAllAppIds(userId);
  });
}

async function loadAllAppIds(userId: string): Promise<string[]> {
  const metrics = await supabase
    .from('asc_daily_metrics')
    .select('app_apple_id')
    .eq('user_id', userId)
    .order('metric_date', { ascending: false })
    .limit(MAX_METRIC_ROWS);
  const apps = await tryGetWebSupabase()
    ?.from('user_apps')
    .select('app_id')
    .eq('user_id', userId)
    .order('created_at');
  const ids = [
    ...(metrics.data ?? []).map((row) => row.app_apple_id),
    ...(apps?.data ?? []).map((row) => row.app_id),
  ];
  return [...new Set(ids.map((id) => String(id ?? '')).filter(Boolean))];
}

async function loadLiveAppIdsFromWeb(userId: string): Promise<string[]> {
  return (await loadLiveProducts(userId)).map((build) => build.appId);
}

export async function loadCofounderAppDeliveryPrefs(
  ownerEmail: string,
): Promise<CofounderAppDeliveryPrefs> {
  const products = await orElse([], async () => {
    const userId = await resolveWebUserIdByEmail(ownerEmail);
    return userId ? loadLiveProducts(userId) : [];
  });
  const idsWith = (flag: 'individualEmail' | 'individualTelegram') =>
    new Set(products.filter((build) => build[flag]).map((build) => build.appId));
  return {
    individualEmail: idsWith('individualEmail'),
    individualTelegram: idsWith('individualTelegram'),
  };
}

/**
 * The build that stands for each live product with a switched-on build. It needn't be switched on
 * itself. Runs and delivery settings both go by these ids, so both come from here.
 */
async function loadLiveProducts(userId: string): Promise<LiveBuild[]> {
  const answer = await tryGetWebSupabase()
    ?.from('user_apps')
    .select(
      'app_id, product_group_id, platform, cofounder_enabled, cofounder_individual_email, cofounder_individual_telegram',
    )
    .eq('user_id', userId)
    .eq('is_live', true)
    .order('created_at');
  const builds: LiveBuild[] = (answer?.data ?? []).map((row) => ({
    appId: String(row.app_id ?? ''),
    productGroupId: row.product_group_id ?? null,
    platform: row.platform ?? null,
    isEnabled: Boolean(row.cofounder_enabled),
    individualEmail: Boolean(row.cofounder_individual_email),
    individualTelegram: Boolean(row.cofounder_individual_telegram),
  }));
  const named = builds.filter((build) => build.appId);
  const products = Map.groupBy(named, listingGroupKey);
  const wanted = new Set(named.filter((build) => build.isEnabled).map(listingGroupKey));
  return [...wanted].flatMap((key) => pickCanonicalListing(products.get(key) ?? []) ?? []);
}

/** Every app id of the products that the co-founder works on. */
export async function getCofounderEligibleAppIds(ownerEmail: string): Promise<Set<string>> {
  const products = await getTrackedAppsForUser(ownerEmail, { liveOnly: true });
  const siblings = await Promise.all(
    products.map((appId) => getProductGroupSiblingAppIds(ownerEmail, appId)),
  );
  return new Set([...products, ...siblings.flat()]);
}

export async function isAppEligibleForCofounderRun(
  ownerEmail: string,
  appId: string | null | undefined,
): Promise<boolean> {
  const id = appId?.trim();
  if (!id) return false;
  const eligible = await getCofounderEligibleAppIds(ownerEmail);
  return eligible.has(id) || eligible.has(await resolveCanonicalAppId(ownerEmail, id));
}

/** A database that can't be reached leaves the owner without apps, not the caller without an answer. */
async function orElse<Value>(fallback: Value, read: () => Promise<Value>): Promise<Value> {
  try {
    return await read();
  } catch {
    return fallback;
  }
}
