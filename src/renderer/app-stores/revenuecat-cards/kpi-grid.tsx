import { Kpi, stripColumns } from '#renderer/ui/card-primitives.tsx';
import { MetricStrip } from '#renderer/ui/layout/tiles.tsx';
import { Sparkline } from '#renderer/ui/sparkline.tsx';
import { Skeleton } from '#renderer/ui/states.tsx';
import { type ColouredMetric, colourOf } from '../metric-colours.ts';
import type { SeriesPoint } from './figures.ts';

export type OverviewKpiItem = {
  key: ColouredMetric;
  label: string;
  value: string;
  exact: string;
  /** What the value counts, or since when. */
  hint: string;
  points: readonly SeriesPoint[];
};

type OverviewKpiGridProps = { items: readonly OverviewKpiItem[]; loading: boolean };

export function OverviewKpiGrid({ items, loading }: OverviewKpiGridProps) {
  return (
    <MetricStrip columns={stripColumns(items.length)}>
      {items.map(({ key, label, value, exact, hint, points }) => (
        <Kpi
          key={key}
          label={label}
          value={value}
          hint={`${exact}. ${hint}`}
          delta={null}
          loading={loading}
          footer={<Course points={points} colour={colourOf(key)} loading={loading} />}
        />
      ))}
    </MetricStrip>
  );
}

type CourseProps = { points: readonly SeriesPoint[]; colour: string; loading: boolean };

function Course({ points, colour, loading }: CourseProps) {
  if (loading) return <Skeleton className="h-9" />;
  if (points.length < 2) return <span className="block h-9" />;
  return (
    <Sparkline values={points.map(({ value }) => value)} colour={colour} className="h-9 w-full" />
  );
}
