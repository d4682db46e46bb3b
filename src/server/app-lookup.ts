/** The owner's apps as the web database registers them: a row for each store build. */

import { allRows } from '#common/all-rows.ts';
import { fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import {
  normalizeStoreCountry,
  parseStorePlatform,
  type StorePlatform,
  toPersistPlatform,
} from '#common/store-platform.ts';
import { findOwnerApp, loadAppsOfUser, loadOwnerApps, type OwnerApp } from './owner-apps.ts';
import {
  buildsOf,
  canonicalAppIdOf,
  canonicalAppIdsFor,
  type OwnerAppListing,
  pickGooglePlayPackageName,
} from './product-groups.ts';
import { tryGetWebSupabase } from './web-database.ts';
import { resolveWebUserIdByEmail } from './web-user.ts';

type WebUserApp = {
  appId: string;
  storeAppId: string;
  platform: 'ios' | 'android';
  name: string | null;
};

export type TrackedKeyword = { keyword: string; country: string };

/** The repository of one app, and the installation that must be used for it. */
export type GithubAppRepoBinding = { owner: string; repo: string; installationId?: string };

/** Ids of digits are the app's own; any other text is the store's, such as a package name. */
function appIdFilter(
  appId: string,
): readonly [column: 'app_id' | 'store_app_id', value: string | number] {
  const id = appId.trim();
  return /^\d{1,15}$/.test(id) ? ['app_id', Number(id)] : ['store_app_id', id];
}

export async function getUserApp(userId: string, appId: string): Promise<WebUserApp | null> {
  const app = findOwnerApp(await loadAppsOfUser(userId), appId);
  return (
    app && {
      appId: app.app_id,
      storeAppId: app.store_app_id ?? app.app_id,
      platform: toPersistPlatform(parseStorePlatform(app.platform)),
      name: app.app_name,
    }
  );
}

export async function getTrackedKeywordsForApp(
  userId: string,
  appId: string,
): Promise<TrackedKeyword[]> {
  const web = tryGetWebSupabase();
  if (!web) return [];
  const [column, value] = appIdFilter(appId);
  const rows = await allRows((from, to) =>
    web
      .from('user_tracked_keywords')
      .select('keyword, country, is_active, user_apps!inner(app_id, store_app_id)')
      .eq('user_id', userId)
      .eq(`user_apps.${column}`, value)
      .order('created_at')
      .order('id')
      .range(from, to),
  );
  return rows
    .filter((row) => row.is_active !== false && row.keyword)
    .map((row) => ({
      keyword: row.keyword,
      country: normalizeStoreCountry(row.country, 'apple'),
    }));
}

/** Raises when the owner isn't known. */
export async function loadOwnerAppListingsStrict(ownerEmail: string): Promise<OwnerAppListing[]> {
  if (!tryGetWebSupabase()) throw new Error('web database client unavailable');
  const userId = await resolveWebUserIdByEmail(ownerEmail);
  if (!userId) throw new Error('web user not resolved');
  return (await loadAppsOfUser(userId)).map(listingOf);
}

/** None for an owner who isn't known. */
export async function loadOwnerAppListings(ownerEmail: string): Promise<OwnerAppListing[]> {
  return (await loadOwnerApps(ownerEmail)).map(listingOf);
}

const listingOf = (app: OwnerApp): OwnerAppListing => ({
  appId: app.app_id,
  productGroupId: app.product_group_id,
  platform: app.platform,
  storeAppId: app.store_app_id,
  appName: app.app_name,
  bundleId: trimmedText(app.bundle_id),
  revenuecatAppIds: trimmedTexts(app.revenuecat_app_ids),
  superwallAppIds: trimmedTexts(app.superwall_app_ids),
});

/** The owner's apps reduced to the one that stands for each product. */
export async function canonicalizeAppIds(
  ownerEmail: string,
  appIds: readonly string[],
): Promise<string[]> {
  return canonicalAppIdsFor(await loadOwnerApps(ownerEmail), appIds);
}

export async function resolveCanonicalAppId(
  ownerEmail: string,
  appId: string | null | undefined,
): Promise<string> {
  return appId ? canonicalAppIdOf(await loadOwnerApps(ownerEmail), appId) : '';
}

/** The same product in another store than `platform`. */
export async function getOtherPlatformSiblingListing(
  ownerEmail: string,
  appId: string,
  platform: StorePlatform,
): Promise<OwnerAppListing | null> {
  const sibling = buildsOf(await loadOwnerApps(ownerEmail), appId).find(
    (build) => build.app_id !== appId && parseStorePlatform(build.platform) !== platform,
  );
  return sibling ? listingOf(sibling) : null;
}

/** Every app of the app's product, itself included; itself alone when nothing more is known. */
export async function getProductGroupSiblingAppIds(
  ownerEmail: string,
  appId: string | null | undefined,
): Promise<string[]> {
  return appId ? siblingIdsOf(await loadOwnerApps(ownerEmail), appId) : [];
}

const siblingIdsOf = (apps: readonly OwnerApp[], appId: string): string[] => {
  const ids = buildsOf(apps, appId).map((build) => build.app_id);
  return ids.length > 0 ? [...new Set(ids)] : [appId];
};

/** The Google Play package that an app id means, or null. */
export async function resolveGooglePlayPackageName(
  ownerEmail: string,
  appId: string,
  defaultPackageName: string | null = null,
): Promise<string | null> {
  const apps = await loadOwnerApps(ownerEmail);
  const current = findOwnerApp(apps, appId);
  const builds = current ? buildsOf(apps, current.app_id) : [];
  const sibling = builds.find((build) => parseStorePlatform(build.platform) === 'google');
  // Another product's page isn't this one's.
  const isAnothers = apps.some(({ store_app_id }) => store_app_id === defaultPackageName);
  const fallback = isAnothers ? null : defaultPackageName;
  return pickGooglePlayPackageName(appId, fallback, current, sibling ?? null);
}

/**
 * The stored repositories with the changed ones. What is bound to one build serves every build of the
 * product; a change that names no repository takes the binding away.
 */
export async function expandGithubAppReposForProductGroups(
  ownerEmail: string,
  stored: LooseRecord,
  changed: LooseRecord,
): Promise<Record<string, GithubAppRepoBinding>> {
  const apps = await loadOwnerApps(ownerEmail);
  const expanded = new Map<string, GithubAppRepoBinding>();
  for (const [appId, value] of [...Object.entries(stored), ...Object.entries(changed)]) {
    const binding = githubAppRepoBinding(value);
    for (const sibling of siblingIdsOf(apps, appId)) {
      if (binding) expanded.set(sibling, binding);
      else expanded.delete(sibling);
    }
  }
  return Object.fromEntries(expanded);
}

/** Null unless it names a repository. */
export function githubAppRepoBinding(value: unknown): GithubAppRepoBinding | null {
  const { owner, repo, installationId } = fieldsOf(value);
  const [account, name] = [trimmedText(owner), trimmedText(repo)];
  if (!account || !name) return null;
  const pinned = installationId ? { installationId: String(installationId) } : {};
  return { owner: account, repo: name, ...pinned };
}

function trimmedTexts(value: unknown): string[] {
  return Array.isArray(value) ? value.flatMap((item) => trimmedText(item) ?? []) : [];
}
