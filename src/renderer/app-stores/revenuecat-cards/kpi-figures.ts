/** The six figures at the top of the RevenueCat dashboard. */

import type { RevenueCatPage } from '#bridge/revenue.ts';
import { formatCompact, formatNumber, formatShortUsd, formatUsd } from '#renderer/ui/formatters.ts';
import { periodLabel } from '../date-ranges.tsx';
import { type DashboardSeries, type SeriesPoint, sumSeries } from './figures.ts';
import type { OverviewKpiItem } from './kpi-grid.tsx';

type Payload = RevenueCatPage | null | undefined;

export function seriesOf(data: Payload): DashboardSeries {
  const points = (chart: string): SeriesPoint[] =>
    data?.chartSeries[chart]?.map(({ metricDate, value }) => ({ date: metricDate, value })) ?? [];
  return {
    revenue: points('revenue'),
    mrr: points('mrr'),
    actives: points('actives'),
    trials: points('trials'),
    customers_new: points('customers_new'),
  };
}

/** What nobody has told isn't none. */
type Figure = { value: number | null; hint: string };

/** RevenueCat sums some metrics up over a period of its own, such as "P28D", whatever is shown here. */
function metricOf(data: Payload, ...ids: string[]): Figure | null {
  const [metric] = ids.flatMap(
    (id) => data?.overviewMetrics.find((one) => one.metricId === id) ?? [],
  );
  if (!metric) return null;
  const days = Number(/^P(\d+)D$/.exec(metric.period ?? '')?.[1]);
  return { value: metric.value, hint: days > 0 ? periodLabel(days) : 'At the last sync' };
}

export function overviewKpis(
  data: Payload,
  series: DashboardSeries,
  rangeDays: number,
): OverviewKpiItem[] {
  const none: Figure = { value: 0, hint: periodLabel(rangeDays) };
  const summed = (points: readonly SeriesPoint[], ...metrics: string[]): Figure => {
    const value = sumSeries(points);
    return value > 0 ? { ...none, value } : (metricOf(data, ...metrics) ?? none);
  };
  /** How much there is now. */
  const latest = (points: readonly SeriesPoint[], metric: string): number =>
    points.at(-1)?.value || metricOf(data, metric)?.value || 0;

  const revenue = summed(series.revenue, 'revenue');
  const customers = summed(series.customers_new, 'new_customers', 'customers_new');
  const users = metricOf(data, 'active_users') ?? { value: null, hint: 'Not known yet' };
  const tile = (
    key: OverviewKpiItem['key'],
    label: string,
    { value, hint }: Figure,
    points: readonly SeriesPoint[] = [],
  ): OverviewKpiItem => {
    const isMoney = key === 'mrr' || key === 'revenue';
    return {
      key,
      label,
      value: isMoney ? formatShortUsd(value) : formatCompact(value),
      exact: isMoney ? formatUsd(value) : formatNumber(value),
      hint,
      points,
    };
  };
  const now = (points: readonly SeriesPoint[], metric: string, hint = 'In total'): Figure => ({
    value: latest(points, metric),
    hint,
  });
  const { trials, actives, mrr } = series;
  return [
    tile('trials', 'Active Trials', now(trials, 'active_trials'), trials),
    tile('actives', 'Active Subscriptions', now(actives, 'active_subscriptions'), actives),
    tile('mrr', 'MRR', now(mrr, 'mrr', 'Monthly Recurring Revenue'), mrr),
    tile('revenue', 'Revenue', revenue, series.revenue),
    tile('customers_new', 'New Customers', customers, series.customers_new),
    tile('distinct_users', 'Active Customers', users),
  ];
}
