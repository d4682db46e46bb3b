/** A row of figures; a press on one shows its days. */

import { useState } from 'react';
import { Kpi, type KpiStripItem, stripColumns } from '#renderer/ui/card-primitives.tsx';
import { MetricStrip } from '#renderer/ui/layout/tiles.tsx';
import { type ColouredMetric, colourOf } from '../metric-colours.ts';
import { AnalyticsAreaChart, type DayPoint } from './area-chart.tsx';

export type DailyMetric = KpiStripItem & {
  key: ColouredMetric;
  /** Of the chart. */
  title: string;
  points: readonly DayPoint[];
  formatTick?: (value: number) => string;
  formatExact?: (value: number) => string;
  emptyLabel: string;
};

export function DailyMetrics({ metrics }: { metrics: readonly DailyMetric[] }) {
  const [chosen, setChosen] = useState(metrics[0]?.key);
  const shown = metrics.find(({ key }) => key === chosen) ?? metrics[0];
  return (
    <>
      <MetricStrip columns={stripColumns(metrics.length)}>
        {metrics.map(({ key, label, value, hint, delta }) => (
          <Kpi
            key={key}
            {...{ label, value, hint, delta }}
            active={key === shown?.key}
            onClick={() => setChosen(key)}
          />
        ))}
      </MetricStrip>
      {shown && (
        <AnalyticsAreaChart
          points={shown.points}
          title={shown.title}
          // The days that there are, which may be fewer than were asked for.
          from={shown.points[0]?.date ?? ''}
          to={shown.points.at(-1)?.date ?? ''}
          colour={colourOf(shown.key)}
          formatTick={shown.formatTick}
          formatExact={shown.formatExact}
          emptyLabel={shown.emptyLabel}
        />
      )}
    </>
  );
}
