/**
 * Under which ids a product's figures lie. A question names any of its builds, and the app that is open
 * may be the Android one: each store's tools still answer from their own store.
 */

import {
  isGooglePackageAppId,
  parseStorePlatform,
  type StorePlatform,
} from '#common/store-platform.ts';
import { findOwnerApp, loadOwnerApps, type OwnerApp } from './owner-apps.ts';
import { buildsOf } from './product-groups.ts';

export type StoreBuilds = {
  name: string | null;
  /** The App Store's id; null for a product that isn't there. */
  appleId: string | null;
  /** Null for a product that isn't on Google Play. */
  packageName: string | null;
};

export const storeBuildsOf = async (ownerEmail: string, appId: string): Promise<StoreBuilds> =>
  storeBuildsIn(await loadOwnerApps(ownerEmail), appId);

/** By the id under which the store knows the app. */
export async function storeIdOf(
  ownerEmail: string,
  appId: string,
  store: StorePlatform,
): Promise<string> {
  const { appleId, packageName } = await storeBuildsOf(ownerEmail, appId);
  return (store === 'google' ? packageName : appleId) ?? appId;
}

export function storeBuildsIn(apps: readonly OwnerApp[], appId: string): StoreBuilds {
  const app = findOwnerApp(apps, appId);
  if (!app) {
    return isGooglePackageAppId(appId)
      ? { name: null, appleId: null, packageName: appId.trim() }
      : { name: null, appleId: appId.trim(), packageName: null };
  }
  const builds = [app, ...buildsOf(apps, app.app_id)];
  const isOnGoogle = ({ platform }: { platform: string | null }) =>
    parseStorePlatform(platform) === 'google';
  const apple = builds.find((build) => !isOnGoogle(build));
  return {
    name: app.app_name,
    appleId: apple ? (apple.store_app_id ?? apple.app_id) : null,
    packageName: builds.find(isOnGoogle)?.store_app_id ?? null,
  };
}
