/** What an App Store app has sold and how often it was seen there, from the copies of the store syncs. */

import type { TableRow } from '#common/database.ts';
import { addDays, isoDaysAgo } from '#common/days.ts';
import { percentChange, sumOf } from '#common/figures.ts';
import { rounded } from '#common/rounded.ts';
import { supabase } from '#server/database/client.ts';

/** The names keep their days whatever the window. */
export type AscMetricsSummary = {
  freshThrough: string;
  downloads7d: number;
  downloads30d: number;
  revenue7d: number;
  revenue30d: number;
  /** A line of the sales report, not the number of people who pay. */
  subscriptionsActive: number;
  /** In per cent: the newer half of the window against the older one. */
  deltaDownloadsPct: number;
  deltaRevenuePct: number;
};

export type AscAnalyticsSummary = {
  impressions7d: number;
  pageViews7d: number;
  /** Page views for each impression, in per cent. */
  conversionRate7d: number | null;
  topSources: { source: string; impressions: number }[];
};

/** So far back a window may end: it ends at the newest day that there is. */
const ASC_STALE_LOOKBACK_DAYS = 14;

const TOP_SOURCES = 5;

type SalesDay = Pick<
  TableRow<'asc_daily_metrics'>,
  'metric_date' | 'downloads' | 'revenue' | 'subscriptions'
>;

/** Figures are kept by the account of whoever synced them: several owners may have the same app. */
type AppOfUser = { userId: string; appId: string };

export async function getAscMetrics(
  { userId, appId }: AppOfUser,
  days = 30,
): Promise<AscMetricsSummary | null> {
  const { data } = await supabase
    .from('asc_daily_metrics')
    .select('metric_date, downloads, revenue, subscriptions')
    .eq('user_id', userId)
    .eq('app_apple_id', appId)
    .gte('metric_date', isoDaysAgo(days + ASC_STALE_LOOKBACK_DAYS))
    .order('metric_date', { ascending: false });
  return summarizeAscDailyRows(data, days);
}

/** The days come newest first. */
export function summarizeAscDailyRows(
  rows: readonly SalesDay[],
  days: number,
): AscMetricsSummary | null {
  const newest = rows[0];
  if (!newest) return null;
  const within = (age: number) => {
    const before = addDays(newest.metric_date, -age);
    return rows.filter(({ metric_date }) => metric_date > before);
  };
  const sum = (of: readonly SalesDay[], column: 'downloads' | 'revenue') =>
    sumOf(of.map((row) => row[column] ?? 0));
  const [window, recent, week] = [within(days), within(Math.floor(days / 2)), within(7)];
  const change = (column: 'downloads' | 'revenue') =>
    percentChange(sum(window, column) - sum(recent, column), sum(recent, column));
  return {
    freshThrough: newest.metric_date,
    downloads7d: sum(week, 'downloads'),
    downloads30d: sum(window, 'downloads'),
    revenue7d: rounded(sum(week, 'revenue'), 2),
    revenue30d: rounded(sum(window, 'revenue'), 2),
    subscriptionsActive: newest.subscriptions ?? 0,
    deltaDownloadsPct: change('downloads'),
    deltaRevenuePct: change('revenue'),
  };
}

export async function getAscAnalytics(
  { userId, appId }: AppOfUser,
  days = 7,
): Promise<AscAnalyticsSummary | null> {
  const [{ data: metrics }, { data: sources }] = await Promise.all([
    supabase
      .from('asc_analytics_daily_metrics')
      .select('impressions_unique, page_views_unique')
      .eq('user_id', userId)
      .eq('app_apple_id', appId)
      .gte('metric_date', isoDaysAgo(days)),
    supabase
      .from('asc_analytics_source_metrics')
      .select('source, impressions_unique')
      .eq('user_id', userId)
      .eq('app_apple_id', appId)
      .gte('metric_date', isoDaysAgo(days)),
  ]);
  if (metrics.length === 0) return null;
  const impressions = sumOf(metrics.map((row) => row.impressions_unique ?? 0));
  const pageViews = sumOf(metrics.map((row) => row.page_views_unique ?? 0));
  const topSources = [...Map.groupBy(sources, ({ source }) => source)]
    .map(([source, rows]) => ({
      source,
      impressions: sumOf(rows.map((row) => row.impressions_unique ?? 0)),
    }))
    .sort((one, other) => other.impressions - one.impressions)
    .slice(0, TOP_SOURCES);
  return {
    impressions7d: impressions,
    pageViews7d: pageViews,
    conversionRate7d:
      impressions > 0 && pageViews > 0 ? rounded((pageViews / impressions) * 100, 1) : null,
    topSources,
  };
}
