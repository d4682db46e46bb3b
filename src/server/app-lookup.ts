/** The owner's apps as the web database registers them: a row for each store build. */

import type { SupabaseClient } from '@supabase/supabase-js';
import { normalizeEmail } from '#common/email.ts';
import { errorMessage } from '#common/error-message.ts';
import {
  normalizeStoreCountry,
  parseStorePlatform,
  type StorePlatform,
} from '#common/store-platform.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from './database/client.ts';
import {
  canonicalAppIdOf,
  canonicalAppIdsFor,
  type OwnerAppListing,
  pickGooglePlayPackageName,
} from './product-groups.ts';
import { getWebSupabase, tryGetWebSupabase } from './web-database.ts';

export {
  canonicalAppIdsFor,
  dedupeAppIdsByProductGroup,
  listingGroupKey,
  type OwnerAppListing,
  pickCanonicalListing,
  pickGooglePlayPackageName,
} from './product-groups.ts';
export { getWebSupabase, setWebSupabaseClient, tryGetWebSupabase } from './web-database.ts';

export type WebUserApp = {
  appId: string;
  storeAppId: string;
  platform: 'ios' | 'android';
  name: string | null;
};

export type TrackedKeyword = { keyword: string; country: string };

export type GithubAppRepo = { owner: string; repo: string; installationId?: string | number };

const MAX_TRACKED_KEYWORDS = 5000;
const AUTH_USERS_PER_PAGE = 50;
const MAX_AUTH_PAGES = 20;

const userLog = createLogger('resolveWebUser');
const keywordLog = createLogger('getTrackedKeywordsForApp');

/** The owner's id in the web database, or null. */
export async function resolveWebUserIdByEmail(ownerEmail: string): Promise<string | null> {
  const email = normalizeEmail(ownerEmail);
  if (!email) return null;
  // Either source may be missing; an owner whom none knows has no id.
  return (await lookupFromWeb(email)) ?? lookupFromExistingMetrics(email).catch(() => null);
}

async function lookupFromWeb(email: string): Promise<string | null> {
  let web: SupabaseClient;
  try {
    web = getWebSupabase();
  } catch (error) {
    userLog.warn(`getWebSupabase failed: ${errorMessage(error)}`);
    return null;
  }
  const { data, error } = await web.rpc('get_user_id_by_email', { p_email: email });
  const { message, code, details } = error ?? {};
  userLog.debug('rpc result:', { email, data, error: error && { message, code, details } });
  const found: unknown = Array.isArray(data) ? data[0] : data;
  if (!error && found) return String(found);
  return findAuthUser(web, email);
}

/** The auth service can't be asked for an address, so its users are read page by page. */
async function findAuthUser(web: SupabaseClient, email: string): Promise<string | null> {
  for (let page = 1; page <= MAX_AUTH_PAGES; page += 1) {
    const { data, error } = await web.auth.admin.listUsers({ page, perPage: AUTH_USERS_PER_PAGE });
    if (error) return null;
    const user = data.users.find((one) => normalizeEmail(one.email ?? '') === email);
    if (user) return user.id;
    if (data.users.length < AUTH_USERS_PER_PAGE) return null;
  }
  return null;
}

async function lookupFromExistingMetrics(email: string): Promise<string | null> {
  const app = await supabase
    .from('asc_app_index')
    .select('apple_app_id')
    .eq('owner_email', email)
    .not('apple_app_id', 'is', null)
    .limit(1)
    .maybeSingle();
  if (!app.data) return null;
  const metrics = await supabase
    .from('asc_daily_metrics')
    .select('user_id')
    .eq('app_apple_id', app.data.apple_app_id)
    .order('updated_at', { ascending: false })
    .limit(1)
    .maybeSingle();
  return metrics.data?.user_id ?? null;
}

/** Ids of digits are the app's own; any other text is the store's, such as a package name. */
export function appIdFilter(appId: string): readonly [column: string, value: string | number] {
  const id = appId.trim();
  return /^\d+$/.test(id) ? ['app_id', Number(id)] : ['store_app_id', id];
}

export async function getUserApp(userId: string, appId: string): Promise<WebUserApp | null> {
  const { data: row } =
    (await tryGetWebSupabase()
      ?.from('user_apps')
      .select('app_id, store_app_id, platform, app_name')
      .eq('user_id', userId)
      .eq(...appIdFilter(appId))
      .limit(1)
      .maybeSingle()) ?? {};
  if (!row) return null;
  const platform = String(row.platform ?? '').toLowerCase();
  return {
    appId: String(row.app_id ?? ''),
    storeAppId: String(row.store_app_id || (row.app_id ?? '')),
    platform: platform === 'android' || platform === 'google' ? 'android' : 'ios',
    name: row.app_name ?? null,
  };
}

export async function getTrackedKeywordsForApp(
  userId: string,
  appId: string,
  { throwOnError = false }: { throwOnError?: boolean } = {},
): Promise<TrackedKeyword[]> {
  const web = tryGetWebSupabase();
  if (!web) return [];
  const [column, value] = appIdFilter(appId);
  const { data, error } = await web
    .from('user_tracked_keywords')
    .select('keyword, country, is_active, user_apps!inner(app_id, store_app_id)')
    .eq('user_id', userId)
    .eq(`user_apps.${column}`, value)
    .limit(MAX_TRACKED_KEYWORDS);
  if (error) {
    if (throwOnError) throw new Error(`getTrackedKeywordsForApp: ${error.message}`);
    keywordLog.warn(`error: ${error.message}`);
    return [];
  }
  return data
    .filter((row) => row.is_active !== false && row.keyword)
    .map((row) => ({
      keyword: row.keyword,
      country: normalizeStoreCountry(row.country, 'apple'),
    }));
}

/** Raises when the owner or the web database can't be reached. */
export async function loadOwnerAppListingsStrict(ownerEmail: string): Promise<OwnerAppListing[]> {
  const web = tryGetWebSupabase();
  if (!web) throw new Error('web database client unavailable');
  const userId = await resolveWebUserIdByEmail(ownerEmail);
  if (!userId) throw new Error('web user not resolved');
  const { data, error } = await web
    .from('user_apps')
    .select(
      'app_id, product_group_id, platform, store_app_id, app_name, bundle_id, revenuecat_app_ids, superwall_app_ids',
    )
    .eq('user_id', userId)
    .order('created_at');
  if (error) throw new Error(`user_apps: ${error.message}`);
  return data
    .map((row) => ({
      appId: String(row.app_id ?? ''),
      productGroupId: row.product_group_id ?? null,
      platform: row.platform ?? null,
      storeAppId: trimmedText(row.store_app_id),
      appName: row.app_name ?? null,
      bundleId: trimmedText(row.bundle_id),
      revenuecatAppIds: trimmedTexts(row.revenuecat_app_ids),
      superwallAppIds: trimmedTexts(row.superwall_app_ids),
    }))
    .filter((listing) => listing.appId !== '');
}

/** For callers that go on without listings. */
export async function loadOwnerAppListings(ownerEmail: string): Promise<OwnerAppListing[]> {
  return loadOwnerAppListingsStrict(ownerEmail).catch(() => []);
}

/** The owner's apps reduced to the one that stands for each product. */
export async function canonicalizeAppIds(
  ownerEmail: string,
  appIds: readonly string[],
): Promise<string[]> {
  return canonicalAppIdsFor(await loadOwnerAppListings(ownerEmail), appIds);
}

export async function resolveCanonicalAppId(
  ownerEmail: string,
  appId: string | null | undefined,
): Promise<string> {
  return appId ? canonicalAppIdOf(await loadOwnerAppListings(ownerEmail), appId) : '';
}

/** The same product in another store than `platform`. */
export async function getOtherPlatformSiblingListing(
  ownerEmail: string,
  appId: string,
  platform: StorePlatform,
): Promise<OwnerAppListing | null> {
  const listings = await loadOwnerAppListings(ownerEmail);
  const groupId = listings.find((listing) => listing.appId === appId)?.productGroupId;
  if (!groupId) return null;
  const isSibling = (listing: OwnerAppListing) =>
    listing.productGroupId === groupId &&
    listing.appId !== appId &&
    parseStorePlatform(listing.platform) !== platform;
  return listings.find(isSibling) ?? null;
}

/** Every app of the app's product, itself included; itself alone when nothing more is known. */
export async function getProductGroupSiblingAppIds(
  ownerEmail: string,
  appId: string | null | undefined,
): Promise<string[]> {
  if (!appId) return [];
  try {
    const siblings = await readSiblingAppIds(ownerEmail, appId);
    return siblings.length > 0 ? siblings : [appId];
  } catch {
    // The product is then the app alone.
    return [appId];
  }
}

async function readSiblingAppIds(ownerEmail: string, appId: string): Promise<string[]> {
  const web = tryGetWebSupabase();
  const userId = web && (await resolveWebUserIdByEmail(ownerEmail));
  if (!userId) return [];
  const rowsOf = (columns: string) => web.from('user_apps').select(columns).eq('user_id', userId);
  const app = await rowsOf('product_group_id')
    .eq('app_id', appId)
    .limit(1)
    .maybeSingle<{ product_group_id: string | null }>();
  const groupId = app.data?.product_group_id;
  if (!groupId) return [];
  const siblings = await rowsOf('app_id')
    .eq('product_group_id', groupId)
    .order('created_at')
    .overrideTypes<{ app_id: number | string | null }[], { merge: false }>();
  const ids = (siblings.data ?? []).map((row) => String(row.app_id ?? ''));
  return [...new Set(ids.filter(Boolean))];
}

/** The Google Play package that an app id means, or null. */
export async function resolveGooglePlayPackageName(
  ownerEmail: string,
  appId: string,
  defaultPackageName: string | null = null,
): Promise<string | null> {
  const listings = await loadOwnerAppListings(ownerEmail);
  const current =
    listings.find((listing) => listing.appId === appId) ??
    listings.find((listing) => listing.storeAppId === appId) ??
    null;
  const groupId = current?.productGroupId;
  const isGoogleSibling = (listing: OwnerAppListing) =>
    parseStorePlatform(listing.platform) === 'google' &&
    (groupId ? listing.productGroupId === groupId : listing.storeAppId === appId);
  const sibling = listings.find(isGoogleSibling) ?? null;
  return pickGooglePlayPackageName(appId, defaultPackageName, current, sibling);
}

/** A repository bound to one build serves every build of the product. */
export async function expandGithubAppReposForProductGroups(
  ownerEmail: string,
  appRepos: Readonly<Record<string, GithubAppRepo>>,
): Promise<Record<string, GithubAppRepo>> {
  const expanded: Record<string, GithubAppRepo> = {};
  for (const [appId, binding] of Object.entries(appRepos)) {
    const owner = trimmedText(binding?.owner);
    const repo = trimmedText(binding?.repo);
    if (!owner || !repo) continue;
    const { installationId } = binding;
    const copy = installationId ? { owner, repo, installationId } : { owner, repo };
    for (const sibling of await getProductGroupSiblingAppIds(ownerEmail, appId)) {
      expanded[sibling] = { ...copy };
    }
  }
  return expanded;
}

function trimmedText(value: unknown): string | null {
  return typeof value === 'string' ? value.trim() || null : null;
}

function trimmedTexts(value: unknown): string[] {
  return Array.isArray(value) ? value.flatMap((item) => trimmedText(item) ?? []) : [];
}
