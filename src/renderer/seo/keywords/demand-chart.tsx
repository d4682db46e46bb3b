import { Bar, BarChart, CartesianGrid, XAxis, YAxis } from 'recharts';
import type { MonthlySearches } from '#common/seo.ts';
import {
  CHART_AXIS,
  CHART_GRID,
  ChartContainer,
  ChartTooltip,
  ChartTooltipContent,
} from '#renderer/ui/charts.tsx';
import { formatCompact, formatMonth } from '#renderer/ui/formatters.ts';

type DemandChartProps = { keyword: string; months: readonly MonthlySearches[] };

/** How many people searched in each month. */
export default function DemandChart({ keyword, months }: DemandChartProps) {
  const points = months
    .toSorted((one, other) => one.year - other.year || one.month - other.month)
    .map(({ year, month, searchVolume }) => ({
      month: formatMonth(new Date(year, month - 1)),
      searchVolume,
    }));
  return (
    <ChartContainer
      config={{ searchVolume: { label: 'Searches', color: 'var(--color-series-1)' } }}
      role="img"
      aria-label={`Searches for “${keyword}” by month`}
      className="h-35"
    >
      <BarChart data={points}>
        <CartesianGrid {...CHART_GRID} />
        <XAxis {...CHART_AXIS} dataKey="month" minTickGap={12} />
        <YAxis {...CHART_AXIS} width={40} tickCount={3} tickFormatter={formatCompact} />
        <ChartTooltip content={<ChartTooltipContent />} />
        <Bar
          dataKey="searchVolume"
          fill="var(--color-searchVolume)"
          radius={2}
          isAnimationActive={false}
        />
      </BarChart>
    </ChartContainer>
  );
}
