/** Apps found in a store, and the rows that they become in the user's list. */

import { useQuery } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { type StorePlatform, toPersistPlatform } from '#common/store-platform.ts';
import { getAppLiveSnapshot } from './hosted-api/store-data.ts';
import { sizedStoreImageUrl } from './store-links.ts';
import type { NewUserApp, UserApp } from './user-apps.ts';

export type StoreHit = {
  id: string | number;
  appId: string | number;
  storeAppId?: string;
  title: string;
  developer: string;
  iconUrl?: string | null;
  category?: string;
};

/** What is known of an app before its store has answered. */
export const hitForId = (id: string): StoreHit => ({
  id,
  appId: id,
  storeAppId: id,
  title: id,
  developer: '',
});

export const storeIdOf = (hit: StoreHit): string => hit.storeAppId ?? String(hit.id);

export function appAlreadyExists(
  hit: StoreHit,
  platform: StorePlatform,
  apps: readonly Pick<UserApp, 'app_id' | 'store_app_id' | 'platform'>[],
): boolean {
  return platform === 'google'
    ? apps.some((app) => app.platform === 'android' && app.store_app_id === storeIdOf(hit))
    : apps.some((app) => app.app_id === Number(hit.id));
}

/** Only the App Store numbers its apps; any other app gets the time of its adding. */
export function liveApp(
  hit: StoreHit,
  platform: StorePlatform,
  { productGroupId, now = Date.now() }: { productGroupId?: string; now?: number } = {},
): NewUserApp {
  const isGoogle = platform === 'google';
  return {
    appId: isGoogle ? now : Number(hit.id),
    storeAppId: isGoogle ? storeIdOf(hit) : String(hit.id),
    platform: toPersistPlatform(platform),
    ...(productGroupId && { productGroupId }),
    appName: hit.title,
    developerName: hit.developer,
    appIconUrl: hit.iconUrl,
    ...(hit.category && { category: hit.category }),
    isLive: true,
  };
}

/** The app with this id. It can be taken before, and even if, its store answers. */
export function useStoreHit(id: string, platform: StorePlatform, country: string): StoreHit {
  const { data } = useQuery({
    queryKey: ['desktop-store-app', id, country, platform],
    queryFn: () => getAppLiveSnapshot(id, country, platform),
    retry: false,
  });
  const app = data?.intelligence?.app;
  const named = app?.title
    ? { title: app.title, developer: app.developer ?? '', iconUrl: app.icon || null }
    : null;
  return { ...hitForId(id), ...named };
}

const ICON_PIXELS = 88;

type StoreHitRowProps = {
  hit: StoreHit;
  /** What can be done with the app. */
  action: ReactNode;
};

export function StoreHitRow({ hit, action }: StoreHitRowProps) {
  const { iconUrl, title, developer, storeAppId, id } = hit;
  return (
    <li className="flex items-center gap-3 border-b border-border py-2 last:border-b-0">
      {iconUrl ? (
        <img
          src={sizedStoreImageUrl(iconUrl, ICON_PIXELS)}
          alt=""
          loading="lazy"
          referrerPolicy="no-referrer"
          className="size-9 shrink-0 rounded-control"
        />
      ) : (
        <span className="size-9 shrink-0 rounded-control bg-muted" />
      )}
      <span className="grid min-w-0 flex-1">
        <span className="truncate font-medium" title={title}>
          {title}
        </span>
        <span className="truncate text-label text-muted">{developer || storeAppId || id}</span>
      </span>
      {action}
    </li>
  );
}
