/**
 * One product is often listed twice, once in each store. These rules say which listings belong
 * together and which one stands for the product.
 */

import { isValidStoreAppId, parseStorePlatform } from '#common/store-platform.ts';

export type OwnerAppListing = {
  appId: string;
  productGroupId: string | null;
  platform: string | null;
  storeAppId: string | null;
  appName: string | null;
  bundleId: string | null;
  revenuecatAppIds: string[];
  superwallAppIds: string[];
};

/** Other services group listings of their own, which know less of each app. */
export type GroupedListing = Pick<OwnerAppListing, 'appId' | 'productGroupId' | 'platform'>;

const soloKey = (appId: string) => `solo:${appId}`;

export function listingGroupKey(listing: GroupedListing): string {
  return listing.productGroupId ? `group:${listing.productGroupId}` : soloKey(listing.appId);
}

/**
 * The App Store's listing stands for a product, else the first one. Nothing but the platform counts,
 * so that every caller picks the same, however much it knows of the listings.
 */
export function pickCanonicalListing<Listing extends GroupedListing>(
  listings: readonly Listing[],
): Listing | null {
  const apple = listings.find((listing) => parseStorePlatform(listing.platform) === 'apple');
  return apple ?? listings[0] ?? null;
}

/** One of the given ids for each product among them. */
export function dedupeAppIdsByProductGroup(
  listings: readonly GroupedListing[],
  appIds: readonly string[],
): string[] {
  const groups = Map.groupBy(appIds, (appId) => {
    const listing = listings.find((one) => one.appId === appId);
    return listing ? listingGroupKey(listing) : soloKey(appId);
  });
  return [...groups.values()].flatMap((ids) => {
    const listed = listings.filter((listing) => ids.includes(listing.appId));
    return pickCanonicalListing(listed)?.appId ?? ids.slice(0, 1);
  });
}

/** The app that stands for each id's product, even when it isn't among the ids. */
export function canonicalAppIdsFor(
  listings: readonly GroupedListing[],
  appIds: readonly string[],
): string[] {
  return [...new Set(appIds.map((appId) => canonicalAppIdOf(listings, appId)))];
}

export function canonicalAppIdOf(listings: readonly GroupedListing[], appId: string): string {
  const groupId = listings.find((listing) => listing.appId === appId)?.productGroupId;
  if (!groupId) return appId;
  const group = listings.filter((listing) => listing.productGroupId === groupId);
  return pickCanonicalListing(group)?.appId ?? appId;
}

/** The first valid package name: of the listing, of its Google sibling, the id itself, the default. */
export function pickGooglePlayPackageName(
  appId: string,
  defaultPackageName: string | null,
  listing: Pick<OwnerAppListing, 'platform' | 'storeAppId'> | null,
  googleSibling: Pick<OwnerAppListing, 'storeAppId'> | null,
): string | null {
  const isGoogle = listing && parseStorePlatform(listing.platform) === 'google';
  const candidates = [
    isGoogle ? listing.storeAppId : null,
    googleSibling?.storeAppId,
    appId,
    defaultPackageName,
  ].map((candidate) => candidate?.trim() ?? '');
  return candidates.find((candidate) => isValidStoreAppId(candidate, 'google')) ?? null;
}
