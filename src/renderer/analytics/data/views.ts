/** What the screens read of one app. */

import { keepPreviousData, useInfiniteQuery, useQuery } from '@tanstack/react-query';
import {
  type AnalyticsDimension,
  type AnalyticsFilter,
  type AnalyticsRange,
  filterText,
  type RoasLevel,
} from '#common/analytics.ts';
import {
  hostedAnalyticsRoutes as hosted,
  isServerAppKey,
  smartLinkRoutes,
  analyticsViewRoutes as views,
} from '#common/api/analytics.ts';
import { MINUTE_MS } from '#common/times.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { mayPass } from '#renderer/data/api/error.ts';
import { apiKey, pollWhile, useApiQuery } from '#renderer/data/api/hooks.ts';

export const LIVE_REFRESH_MS = 15_000;

const FRESH = { staleTime: MINUTE_MS / 2, retries: 2 };
const KEPT = { ...FRESH, placeholderData: keepPreviousData };

type Filters = readonly AnalyticsFilter[];

/** Somebody who has just added the SDK waits for the first event. */
export const useAnalyticsDashboard = (appId: string, range: AnalyticsRange, filters: Filters) =>
  useApiQuery(
    views.getDashboard,
    { appId, range, filter: filters.map(filterText) },
    { ...KEPT, refetchInterval: pollWhile(LIVE_REFRESH_MS, ({ kpis }) => !kpis.activeUsers.value) },
  );

/** The rows that stay while others load are still those of their own dimension. */
export function useAnalyticsBreakdown(
  appId: string,
  range: AnalyticsRange,
  dim: AnalyticsDimension,
  filters: Filters,
) {
  const asked = { appId, range, dim, filter: filters.map(filterText) };
  return useQuery({
    queryKey: [...apiKey(views.getBreakdown), asked],
    queryFn: async () => ({ dim, rows: (await callApi(views.getBreakdown, asked)).rows }),
    staleTime: FRESH.staleTime,
    refetchInterval: pollWhile(LIVE_REFRESH_MS, ({ rows }: { rows: unknown[] }) => !rows.length),
    placeholderData: keepPreviousData,
  });
}

export function useAnalyticsUsers(
  appId: string,
  range: AnalyticsRange,
  status: string,
  filters: Filters,
) {
  const asked = {
    ...{ appId, range, filter: filters.map(filterText) },
    ...(status !== 'all' && { status }),
  };
  return useInfiniteQuery({
    queryKey: [...apiKey(views.listUsers), asked],
    queryFn: ({ pageParam }) => callApi(views.listUsers, { ...asked, cursor: pageParam }),
    initialPageParam: '',
    getNextPageParam: ({ nextCursor }) => nextCursor || undefined,
    staleTime: FRESH.staleTime,
    retry: (failures, error) => failures < FRESH.retries && mayPass(error),
    refetchInterval: ({ state: { data } }) =>
      data !== undefined && !data.pages[0]?.users.length && LIVE_REFRESH_MS,
    placeholderData: keepPreviousData,
  });
}

export const useAnalyticsUser = (appId: string, installId: string | null) =>
  useApiQuery(views.getUser, installId === null ? null : { appId, id: installId }, FRESH);

export const useAnalyticsLive = (appId: string, enabled = true) =>
  useApiQuery(views.getLive, enabled ? { appId } : null, {
    ...FRESH,
    staleTime: LIVE_REFRESH_MS,
    refetchInterval: LIVE_REFRESH_MS,
  });

export const useAnalyticsAnomalies = (appId: string, range: AnalyticsRange) =>
  useApiQuery(views.listAnomalies, { appId, range }, KEPT);

export const useAnalyticsFunnel = (appId: string, range: AnalyticsRange, filters: Filters) =>
  useApiQuery(
    views.getFunnel,
    { appId, range, filter: filters.map(filterText) },
    { ...FRESH, refetchInterval: pollWhile(LIVE_REFRESH_MS, ({ steps }) => !steps[0]?.users) },
  );

export const useAnalyticsRetention = (appId: string, range: AnalyticsRange, filters: Filters) =>
  useApiQuery(
    views.getRetention,
    range === 'today' ? null : { appId, range, filter: filters.map(filterText) },
    FRESH,
  );

export const useAnalyticsLinks = (appId: string, range: AnalyticsRange) =>
  useApiQuery(smartLinkRoutes.listLinks, { appId, range }, FRESH);

export const useAnalyticsLtv = (
  appId: string,
  range: AnalyticsRange,
  dim: AnalyticsDimension,
  filters: Filters,
) => useApiQuery(views.getLtv, { appId, range, dim, filter: filters.map(filterText) }, FRESH);

export const useAnalyticsSkan = (appId: string, range: AnalyticsRange) =>
  useApiQuery(views.getSkan, { appId, range }, FRESH);

export const useOrganicPosts = (appId: string, range: AnalyticsRange, enabled = true) =>
  useApiQuery(
    hosted.getOrganic,
    enabled && !isServerAppKey(appId) ? { appId, range } : null,
    FRESH,
  );

export const useAnalyticsRoas = (appId: string, range: AnalyticsRange, level: RoasLevel) =>
  useApiQuery(hosted.getRoas, isServerAppKey(appId) ? null : { appId, range, level }, KEPT);
