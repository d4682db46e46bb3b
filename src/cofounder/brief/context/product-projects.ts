/** Which of the owner's projects beside the stores are about the product of a briefing. */

import { loadOwnerAppListingsStrict } from '#server/app-lookup.ts';
import { optional } from '#server/optional.ts';
import { listingGroupKey } from '#server/product-groups.ts';

export type ProductScope = {
  /** Of each of its builds, in the account and in its store. */
  productIds: ReadonlySet<string>;
  /** Null when the owner's apps couldn't be read. */
  ownerProductCount: number | null;
};

export async function loadProductScope(
  ownerEmail: string,
  appId: string,
  storeAppId: string | null,
): Promise<ProductScope> {
  const given = [appId, storeAppId].flatMap((id) => id ?? []);
  const reading = loadOwnerAppListingsStrict(ownerEmail);
  const listings = await optional("the owner's apps", null, reading);
  if (!listings) return { productIds: new Set(given), ownerProductCount: null };
  const own = listings.find((listing) => listing.appId === appId);
  const ownKey = listingGroupKey(own ?? { appId, productGroupId: null });
  const builds = listings.filter((listing) => listingGroupKey(listing) === ownKey);
  const ids = builds.flatMap((build) => [build.appId, build.storeAppId ?? []].flat());
  return {
    productIds: new Set([...given, ...ids]),
    ownerProductCount: new Set([...listings.map(listingGroupKey), ownKey]).size,
  };
}

/** Those of the product, and those of no app. An owner of one product has none but its projects. */
export const selectProjectsForProduct = <Project extends { appId: string | null }>(
  projects: readonly Project[],
  { productIds, ownerProductCount }: ProductScope,
): Project[] =>
  projects.filter(({ appId }) => !appId || productIds.has(appId) || ownerProductCount === 1);
