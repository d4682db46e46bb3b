import { Area, AreaChart } from 'recharts';
import { ChartContainer } from '#renderer/ui/charts.tsx';
import { KpiTile, MetricGrid } from '#renderer/ui/layout/tiles.tsx';
import { Skeleton } from '#renderer/ui/states.tsx';
import type { SeriesPoint } from './figures.ts';

export type OverviewKpiItem = {
  key: string;
  label: string;
  value: string;
  /** What the value counts, or since when. */
  hint: string;
  color: string;
  points: readonly SeriesPoint[];
};

type OverviewKpiGridProps = { items: readonly OverviewKpiItem[]; loading: boolean };

export function OverviewKpiGrid({ items, loading }: OverviewKpiGridProps) {
  return (
    <MetricGrid columns="6">
      {items.map(({ key, label, value, hint, color, points }) => (
        <KpiTile
          key={key}
          label={label}
          value={loading ? <Skeleton className="my-1 h-6 w-20" /> : value}
          footer={
            <>
              <span className="block truncate" title={hint}>
                {hint}
              </span>
              <KpiSparkline points={points} color={color} loading={loading} />
            </>
          }
        />
      ))}
    </MetricGrid>
  );
}

type KpiSparklineProps = { points: readonly SeriesPoint[]; color: string; loading: boolean };

/** Says nothing that the tile doesn't, so neither the keyboard nor a screen reader stops at it. */
function KpiSparkline({ points, color, loading }: KpiSparklineProps) {
  if (loading) return <Skeleton className="h-12" />;
  if (points.length < 2) return <span className="block h-12" />;
  return (
    <ChartContainer config={{}} aria-hidden className="aspect-auto h-12">
      <AreaChart
        data={[...points]}
        margin={{ top: 4, right: 0, bottom: 0, left: 0 }}
        accessibilityLayer={false}
      >
        <Area
          dataKey="value"
          type="monotone"
          stroke={color}
          strokeWidth={1.5}
          fill={color}
          fillOpacity={0.16}
          dot={false}
          isAnimationActive={false}
        />
      </AreaChart>
    </ChartContainer>
  );
}
