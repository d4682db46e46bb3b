/** What the screens read of one app. */

import { keepPreviousData, useInfiniteQuery, useQuery } from '@tanstack/react-query';
import type {
  AnalyticsDashboard,
  AnalyticsDimension,
  AnalyticsFilter,
  AnalyticsRange,
  AnomalyAlert,
  BreakdownRow,
  FunnelReport,
  LiveSnapshot,
  LtvReport,
  OrganicReport,
  RetentionReport,
  RoasLevel,
  RoasReport,
  SkanRow,
  SmartLinkStats,
  UserDetail,
  UsersPage,
} from '#common/analytics.ts';
import { callApp, queryText, usersQuery, worthRetrying } from './calls.ts';
import { appAnalyticsKeys, isSelfHostKey } from './keys.ts';

export const LIVE_REFRESH_MS = 15_000;

const FRESH = { staleTime: 30_000, retry: worthRetrying } as const;

/** One view of the app, as the service answers it. */
const viewOf = <Reply>(key: string, name: string, query = '') => ({
  ...FRESH,
  queryKey: appAnalyticsKeys.view(key, name, query),
  queryFn: () => callApp<Reply>(key, 'GET', `/${name}${query}`),
});

/** Somebody who has just added the SDK waits for the first event. */
const untilFilled = <Data>(isEmpty: (data: Data) => boolean) => ({
  refetchInterval: ({ state: { data } }: { state: { data: Data | undefined } }) =>
    data && isEmpty(data) ? LIVE_REFRESH_MS : (false as const),
});

type Filters = readonly AnalyticsFilter[];

export const useAnalyticsDashboard = (key: string, range: AnalyticsRange, filters: Filters) =>
  useQuery({
    ...viewOf<AnalyticsDashboard>(key, 'dashboard', queryText({ range, filters })),
    ...untilFilled<AnalyticsDashboard>(({ kpis }) => !kpis.activeUsers.value),
    placeholderData: keepPreviousData,
  });

/** The rows that stay while others load are still those of their own dimension. */
export function useAnalyticsBreakdown(
  key: string,
  range: AnalyticsRange,
  dim: AnalyticsDimension,
  filters: Filters,
) {
  const { queryFn, ...view } = viewOf<{ rows: BreakdownRow[] }>(
    key,
    'breakdown',
    queryText({ range, dim, filters }),
  );
  return useQuery({
    ...view,
    queryFn: async () => ({ dim, rows: (await queryFn()).rows }),
    ...untilFilled<{ rows: BreakdownRow[] }>(({ rows }) => rows.length === 0),
    placeholderData: keepPreviousData,
  });
}

export function useAnalyticsUsers(
  key: string,
  range: AnalyticsRange,
  status: string,
  filters: Filters,
) {
  const query = usersQuery(range, status, filters);
  return useInfiniteQuery({
    queryKey: appAnalyticsKeys.view(key, 'users', query),
    queryFn: ({ pageParam }) =>
      callApp<UsersPage>(
        key,
        'GET',
        `/users${query}${pageParam ? `&cursor=${encodeURIComponent(pageParam)}` : ''}`,
      ),
    initialPageParam: '',
    getNextPageParam: ({ nextCursor }) => nextCursor || undefined,
    ...FRESH,
    ...untilFilled<{ pages: UsersPage[] }>(({ pages }) => !pages[0]?.users.length),
    placeholderData: keepPreviousData,
  });
}

export const useAnalyticsUser = (key: string, installId: string | null) =>
  useQuery({
    ...viewOf<UserDetail>(key, `users/${encodeURIComponent(installId ?? '')}`),
    enabled: installId !== null,
  });

export const useAnalyticsLive = (key: string, enabled = true) =>
  useQuery({
    ...viewOf<LiveSnapshot>(key, 'live'),
    enabled,
    staleTime: LIVE_REFRESH_MS,
    refetchInterval: LIVE_REFRESH_MS,
  });

export const useAnalyticsAnomalies = (key: string, range: AnalyticsRange) =>
  useQuery(viewOf<{ alerts: AnomalyAlert[] }>(key, 'anomalies', queryText({ range })));

export const useAnalyticsFunnel = (key: string, range: AnalyticsRange, filters: Filters) =>
  useQuery({
    ...viewOf<FunnelReport>(key, 'funnel', queryText({ range, filters })),
    ...untilFilled<FunnelReport>(({ steps }) => !steps[0]?.users),
  });

export const useAnalyticsRetention = (key: string, range: AnalyticsRange, filters: Filters) =>
  useQuery({
    ...viewOf<{ retention: RetentionReport | null }>(
      key,
      'retention',
      queryText({ range, filters }),
    ),
    enabled: range !== 'today',
  });

export const useAnalyticsLinks = (key: string, range: AnalyticsRange) =>
  useQuery(viewOf<{ links: SmartLinkStats[] }>(key, 'links', queryText({ range })));

export const useAnalyticsLtv = (
  key: string,
  range: AnalyticsRange,
  dim: AnalyticsDimension,
  filters: Filters,
) => useQuery(viewOf<LtvReport>(key, 'ltv', queryText({ range, dim, filters })));

export const useAnalyticsSkan = (key: string, range: AnalyticsRange) =>
  useQuery(viewOf<{ rows: SkanRow[] }>(key, 'skan', queryText({ range })));

/** Only the hosted service has it. */
export const useOrganicPosts = (key: string, range: AnalyticsRange, enabled = true) =>
  useQuery({
    ...viewOf<OrganicReport>(key, 'organic', queryText({ range })),
    enabled: enabled && !isSelfHostKey(key),
  });

/** Only the hosted service has it. */
export const useAnalyticsRoas = (key: string, range: AnalyticsRange, level: RoasLevel) =>
  useQuery({
    ...viewOf<RoasReport>(key, 'roas', queryText({ range, level })),
    enabled: !isSelfHostKey(key),
    placeholderData: keepPreviousData,
  });
