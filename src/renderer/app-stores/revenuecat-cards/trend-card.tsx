import { useMemo } from 'react';
import { Card, CardHeader } from '#renderer/ui/card-primitives.tsx';
import { formatShortUsd, formatUsd, formatUsdTick } from '#renderer/ui/formatters.ts';
import { Skeleton } from '#renderer/ui/states.tsx';
import { TrendCard as DailyCard, type TrendMetric } from '../store-cards.tsx';
import { type DashboardSeries, KPI_CHARTS, lastPositive, sumSeries } from './figures.ts';

type TrendKey = 'revenue' | 'mrr' | 'actives';

const DOLLARS = { format: formatShortUsd, formatTick: formatUsdTick, formatExact: formatUsd };

const TREND_CONFIG: readonly TrendMetric<TrendKey>[] = [
  { key: 'revenue', label: 'Revenue', ...DOLLARS },
  { key: 'mrr', label: 'MRR', ...DOLLARS },
  { key: 'actives', label: 'Active subscriptions' },
];

type TrendRow = { date: string } & Record<TrendKey, number>;

/** One row for each day of any chart. */
function trendRows(series: DashboardSeries): TrendRow[] {
  const days = new Map<string, TrendRow>();
  for (const { date } of KPI_CHARTS.flatMap((name) => series[name])) {
    days.set(date, { date, revenue: 0, mrr: 0, actives: 0 });
  }
  for (const { key } of TREND_CONFIG) {
    for (const { date, value } of series[key]) {
      const row = days.get(date);
      if (row) row[key] = value;
    }
  }
  return [...days.values()].sort((one, other) => (one.date < other.date ? -1 : 1));
}

export function TrendCard({ series, loading }: { series: DashboardSeries; loading: boolean }) {
  const rows = useMemo(() => trendRows(series), [series]);
  if (loading) {
    return (
      <Card>
        <CardHeader tabs="Trend" />
        <Skeleton className="m-4 h-52" />
      </Card>
    );
  }
  const filled = TREND_CONFIG.filter(({ key }) => rows.some((row) => row[key] > 0));
  return (
    <DailyCard
      series={rows}
      totals={{
        revenue: sumSeries(series.revenue),
        mrr: lastPositive(series.mrr) ?? 0,
        actives: lastPositive(series.actives) ?? 0,
      }}
      metrics={filled.length > 0 ? filled : TREND_CONFIG.slice(0, 1)}
    />
  );
}
