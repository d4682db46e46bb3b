/** What the chart under the key figures can show. */

import type { AnalyticsDashboard, DashboardPoint, OrganicReport } from '#common/analytics.ts';
import { localClock } from '#common/time-zones.ts';
import {
  formatCompact,
  formatDay,
  formatDayOfWeek,
  formatHour,
  formatNumber,
  formatUsd,
  formatUsdTick,
  formatWeekday,
} from '#renderer/ui/formatters.ts';
import { viewsByBucket } from '../organic/figures.ts';
import type { SeriesPanel, SeriesPoint } from '../performance-charts/panel-marks.tsx';

type Metric = {
  value: 'installs' | 'activeUsers' | 'revenue' | 'subscriptions' | 'views';
  label: string;
  /** In the row of tabs. */
  option: string;
  color: string;
  isMoney?: boolean;
  /** The posts' views stand in their own report. */
  read?: (point: DashboardPoint) => number;
};
export type ChartMetric = Metric['value'];

const CHART: readonly Metric[] = [
  {
    value: 'installs',
    label: 'Installs',
    option: 'Installs',
    color: 'var(--color-series-3)',
    read: (point) => point.installs,
  },
  {
    value: 'activeUsers',
    label: 'Active users',
    option: 'Active users',
    color: 'var(--color-series-1)',
    read: (point) => point.activeUsers,
  },
  {
    value: 'revenue',
    label: 'Revenue (net)',
    option: 'Revenue',
    color: 'var(--color-series-2)',
    isMoney: true,
    read: (point) => point.revenueUsd,
  },
  {
    value: 'subscriptions',
    label: 'Subscriptions',
    option: 'Subscriptions',
    color: 'var(--color-series-5)',
    read: (point) => point.subscriptions ?? 0,
  },
  {
    value: 'views',
    label: 'Views (by post date)',
    option: 'Post views',
    color: 'var(--color-series-4)',
  },
];

export const offeredMetrics = ({ kpis }: AnalyticsDashboard, hasPosts: boolean) =>
  CHART.filter(
    ({ value }) =>
      (value !== 'subscriptions' || kpis.subscriptions) && (value !== 'views' || hasPosts),
  );

/** `isLong` is for the tooltip. */
export function bucketLabel(
  time: string,
  { bucket, timeZone }: Pick<AnalyticsDashboard, 'bucket' | 'timeZone'>,
  isLong = false,
): string {
  const there = localClock(new Date(time), timeZone).toISOString().slice(0, -1);
  if (bucket === 'hour')
    return isLong ? `${formatWeekday(there)} ${formatHour(there)}` : formatHour(there);
  return isLong ? formatDayOfWeek(there) : formatDay(there);
}

export function metricChart(
  dashboard: AnalyticsDashboard,
  report: OrganicReport | undefined,
  { value: key, label, color, isMoney, read }: Metric,
): { points: SeriesPoint[]; panels: SeriesPanel[] } {
  const views = read ? [] : viewsByBucket(dashboard, report);
  return {
    points: dashboard.series.map((point, place) => ({
      label: bucketLabel(point.t, dashboard, true),
      tick: bucketLabel(point.t, dashboard),
      values: { [key]: read ? read(point) : views[place] },
    })),
    panels: [
      {
        id: key,
        tick: isMoney ? formatUsdTick : formatCompact,
        marks: [
          {
            key,
            label,
            color,
            kind: isMoney ? 'line' : 'bar',
            format: isMoney ? formatUsd : formatNumber,
            // Who comes every day is still one user.
            ...(key === 'activeUsers' && { total: dashboard.kpis.activeUsers.value }),
          },
        ],
      },
    ],
  };
}
