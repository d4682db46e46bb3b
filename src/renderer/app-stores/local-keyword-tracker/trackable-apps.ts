/** The owner's apps that a keyword can be tied to: one a store and store id. */

import type { KeywordRankData } from '#bridge/keyword-tracker.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { normalizePlatform, type UserApp } from '#renderer/data/user-apps.ts';

export type TrackableApp = {
  key: string;
  appStoreId: string;
  platform: StorePlatform;
  name: string;
  iconUrl: string | null;
};

const keyOf = (platform: StorePlatform, appStoreId: string) => `${platform}:${appStoreId}`;

type Listed = Pick<UserApp, 'store_app_id' | 'platform' | 'app_name' | 'app_icon_url'>;

export function toTrackableApps(apps: readonly Listed[]): TrackableApp[] {
  const found = new Map<string, TrackableApp>();
  for (const app of apps) {
    const appStoreId = app.store_app_id?.trim();
    if (!appStoreId) continue;
    const platform = normalizePlatform(app.platform);
    const key = keyOf(platform, appStoreId);
    if (found.has(key)) continue;
    const name = app.app_name || appStoreId;
    found.set(key, { key, appStoreId, platform, name, iconUrl: app.app_icon_url });
  }
  return [...found.values()];
}

/** Of the owner's list, else as the store's search showed it. */
export function iconOf(
  { platform, appStoreId, iconUrl }: KeywordRankData['rows'][number],
  apps: readonly TrackableApp[],
): string | null {
  const own = apps.find(({ key }) => key === keyOf(platform, appStoreId));
  return own?.iconUrl ?? iconUrl;
}
