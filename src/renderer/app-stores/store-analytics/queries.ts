/** Reads of the local store, cached by their window of days. */

import { useQuery } from '@tanstack/react-query';
import { type DayWindow, isoDaysAgo } from '#common/days.ts';
import { desktop } from '#renderer/data/bridge.ts';

/** One family: when a sync has finished, everything under `all` is read again. */
export const localDataKeys = {
  all: ['local-data'],
  /** Connections and counts, which syncs tell by themselves. */
  overview: ['desktop-overview'],
  storeAnalytics: (id: string, { from, to }: DayWindow) => [
    'local-data',
    'store-analytics',
    id,
    from,
    to,
  ],
  googlePlayAnalytics: (id: string, { from, to }: DayWindow) => [
    'local-data',
    'google-play-analytics',
    id,
    from,
    to,
  ],
  playVitals: (id: string, { from, to }: DayWindow) => ['local-data', 'play-vitals', id, from, to],
  playPackages: () => ['local-data', 'play-packages'],
  ascSubscriptions: (id: string, { from, to }: DayWindow) => [
    'local-data',
    'asc-subscriptions',
    id,
    from,
    to,
  ],
  revenueCat: (days: number, projectId: string | null) => [
    'local-data',
    'revenuecat',
    days,
    projectId,
  ],
  adsIntelligence: (asked: object) => ['local-data', 'ads-intelligence', asked],
  networkAds: (network: string, level: string) => ['local-data', 'network-ads', network, level],
  roasWorkflow: (appId: string | null, days: number) => [
    'local-data',
    'roas-workflow',
    appId,
    days,
  ],
} as const;

/**
 * So many days up to yesterday, which is the newest that the stores tell of, or those before them.
 * Screens stay open overnight, so each read asks anew which day it is.
 */
const lastDays = (rangeDays: number, periodsBefore = 0): DayWindow => ({
  from: isoDaysAgo(rangeDays * (periodsBefore + 1)),
  to: isoDaysAgo(rangeDays * periodsBefore + 1),
});

type Id = string | null | undefined;

/** Without an id nothing is read. */
function useLocalData<Payload>(
  id: Id,
  window: DayWindow,
  keyOf: (id: string, window: DayWindow) => readonly unknown[],
  read: (id: string, window: DayWindow) => Promise<Payload>,
) {
  const trimmed = id?.trim() ?? '';
  return useQuery({
    queryKey: keyOf(trimmed, window),
    queryFn: () => read(trimmed, window),
    enabled: trimmed !== '',
    // Another range of the same app comes without the page going blank.
    placeholderData: (shown, query) => (query?.queryKey[2] === trimmed ? shown : undefined),
  });
}

/** Of an App Store app; also answers for a Google Play package. */
export const useStoreAnalytics = (appId: Id, rangeDays: number, periodsBefore = 0) =>
  useLocalData(
    appId,
    lastDays(rangeDays, periodsBefore),
    localDataKeys.storeAnalytics,
    (id, window) => desktop().getStoreAnalytics({ appId: id, ...window }),
  );

export const useGooglePlayAnalytics = (packageName: Id, rangeDays: number) =>
  useLocalData(packageName, lastDays(rangeDays), localDataKeys.googlePlayAnalytics, (id, window) =>
    desktop().getGooglePlayAnalytics({ packageName: id, ...window }),
  );

export const usePlayVitals = (packageName: Id, rangeDays: number) =>
  useLocalData(packageName, lastDays(rangeDays), localDataKeys.playVitals, (id, window) =>
    desktop().getPlayVitals({ packageName: id, ...window }),
  );

export const useAscSubscriptions = (appId: Id, rangeDays: number) =>
  useLocalData(appId, lastDays(rangeDays), localDataKeys.ascSubscriptions, (id, window) =>
    desktop().getAscSubscriptions({ appId: id, ...window }),
  );
