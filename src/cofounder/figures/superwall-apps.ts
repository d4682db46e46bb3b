/** Which Superwall applications are one of the owner's products. */

import { listAccessibleApps } from '#integrations/superwall/client.ts';
import { getSuperwallCredentialsFull } from '#integrations/superwall/credentials.ts';
import { loadOwnerAppListings } from '#server/app-lookup.ts';
import { listingGroupKey } from '#server/product-groups.ts';

/** Those linked to any of its builds; else those that Superwall knows by a build's store or bundle id. */
export async function attachedSuperwallAppIdsForProduct(
  ownerEmail: string,
  appId: string,
): Promise<string[]> {
  const listings = await loadOwnerAppListings(ownerEmail);
  const app = listings.find((listing) => listing.appId === appId);
  if (!app) return [];
  const builds = listings.filter((one) => listingGroupKey(one) === listingGroupKey(app));
  const linked = new Set(builds.flatMap(({ superwallAppIds }) => superwallAppIds));
  if (linked.size > 0) return [...linked];

  const credentials = await getSuperwallCredentialsFull(ownerEmail);
  if (!credentials) return [];
  const { apps } = await listAccessibleApps(credentials.secretKey);
  const known = builds.flatMap(({ storeAppId, bundleId }) => [storeAppId, bundleId]);
  return apps
    .filter(({ storeAppId, bundleId }) =>
      [storeAppId, bundleId].some((id) => id && known.includes(id)),
    )
    .map(({ id }) => id);
}
