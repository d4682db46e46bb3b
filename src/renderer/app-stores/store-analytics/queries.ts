/** Reads of the local store, cached by their days. */

import { useQuery } from '@tanstack/react-query';
import { seoRoutes } from '#common/api/seo.ts';
import type { Outdated } from '#renderer/data/api/hooks.ts';
import { desktop } from '#renderer/data/bridge.ts';

/** One family: when a sync has finished, everything under `all` is read again. */
/** What syncs and imports have changed: all that lies on this machine, SEO projects too. */
export const LOCAL_DATA: readonly Outdated[] = [['local-data'], ['machine'], seoRoutes];

export const localDataKeys = {
  all: ['local-data'],
  /** Connections and counts, which syncs tell by themselves. */
  overview: ['desktop-overview'],
  storeAnalytics: (id: string, days: number) => ['local-data', 'store-analytics', id, days],
  googlePlayAnalytics: (id: string, days: number) => [
    'local-data',
    'google-play-analytics',
    id,
    days,
  ],
  playVitals: (id: string, days: number) => ['local-data', 'play-vitals', id, days],
  playPackages: () => ['local-data', 'play-packages'],
  ascSubscriptions: (id: string, days: number) => ['local-data', 'asc-subscriptions', id, days],
  revenueCat: (days: number, projectId: string | null) => [
    'local-data',
    'revenuecat',
    days,
    projectId,
  ],
  adsIntelligence: (asked: object) => ['local-data', 'ads-intelligence', asked],
  networkAds: (network: string, asked: object) => ['local-data', 'network-ads', network, asked],
  roasWorkflow: (appId: string | null, days: number) => [
    'local-data',
    'roas-workflow',
    appId,
    days,
  ],
} as const;

type Id = string | null | undefined;

/** Of the newest days that the store knows. Without an id nothing is read. */
function useLocalData<Payload>(
  id: Id,
  days: number,
  keyOf: (id: string, days: number) => readonly unknown[],
  read: (id: string) => Promise<Payload>,
) {
  const trimmed = id?.trim() ?? '';
  return useQuery({
    queryKey: keyOf(trimmed, days),
    queryFn: () => read(trimmed),
    enabled: trimmed !== '',
    // Another range of the same app comes without the page going blank.
    placeholderData: (shown, query) => (query?.queryKey[2] === trimmed ? shown : undefined),
  });
}

export const useStoreAnalytics = (appId: Id, days: number) =>
  useLocalData(appId, days, localDataKeys.storeAnalytics, (id) =>
    desktop().getStoreAnalytics({ appId: id, days }),
  );

export const useGooglePlayAnalytics = (packageName: Id, days: number) =>
  useLocalData(packageName, days, localDataKeys.googlePlayAnalytics, (id) =>
    desktop().getGooglePlayAnalytics({ packageName: id, days }),
  );

export const usePlayVitals = (packageName: Id, days: number) =>
  useLocalData(packageName, days, localDataKeys.playVitals, (id) =>
    desktop().getPlayVitals({ packageName: id, days }),
  );

export const useAscSubscriptions = (appId: Id, days: number) =>
  useLocalData(appId, days, localDataKeys.ascSubscriptions, (id) =>
    desktop().getAscSubscriptions({ appId: id, days }),
  );
