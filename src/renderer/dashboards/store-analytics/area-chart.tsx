/** One metric by day, drawn by the page itself: it stands before any chart library has loaded. */

import { useId } from 'react';
import type { DayWindow } from '#bridge/local-data.ts';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import { EmptyState } from '#renderer/ui/states.tsx';
import { formatCompact } from '../formatters.ts';
import { shortDay } from '../store-figures.ts';

export type DayPoint = { date: string; value: number };

const WIDTH = 1080;
const HEIGHT = 260;
const SIDE = 34;
const TOP = 18;
const BASE = 230;
const GUIDES = [0, 0.25, 0.5, 0.75, 1];
const LABELLED_DAYS = 6;
/** Nearer to the last day than this, a label would run into that of the last. */
const LABEL_ROOM = 84;

const xOf = (index: number, count: number) =>
  count > 1 ? SIDE + (index / (count - 1)) * (WIDTH - 2 * SIDE) : SIDE;

const yOf = (share: number) => BASE - share * (BASE - TOP);

/** The places of the days that get a label. */
export function labelledDays(count: number): number[] {
  const last = count - 1;
  const step = Math.max(1, Math.ceil(count / LABELLED_DAYS));
  return Array.from({ length: count }, (_, index) => index).filter(
    (index) =>
      index === last ||
      index === 0 ||
      (index % step === 0 && xOf(last, count) - xOf(index, count) >= LABEL_ROOM),
  );
}

function anchorOf(index: number, count: number): 'start' | 'middle' | 'end' {
  if (index === 0) return 'start';
  return index === count - 1 ? 'end' : 'middle';
}

const longDay = (day: string): string => `${shortDay(day)}, ${day.slice(0, 4)}`;

/** The first day names its year where it is another. */
export function formatPeriod({ from, to }: DayWindow): string {
  const first = from.slice(0, 4) === to.slice(0, 4) ? shortDay(from) : longDay(from);
  return `${first} - ${longDay(to)}`;
}

export const defaultTickLabel = formatCompact;

type AnalyticsAreaChartProps = DayWindow & {
  /** In the order of their days. */
  points: readonly DayPoint[];
  title: string;
  formatTick?: (value: number) => string;
  /** What there would be, such as "downloads". */
  emptyLabel: string;
};

export function AnalyticsAreaChart({
  points,
  title,
  from,
  to,
  formatTick = defaultTickLabel,
  emptyLabel,
}: AnalyticsAreaChartProps) {
  const gradient = useId();
  const maximum = Math.max(0, ...points.map((point) => point.value));
  if (maximum === 0) {
    return (
      <EmptyState
        tone="dashed"
        dense
        title={`No ${emptyLabel} in this period`}
        description="Try selecting a different metric or date range."
      />
    );
  }
  const count = points.length;
  const line = points
    .map(({ value }, index) => `${xOf(index, count).toFixed(1)},${yOf(value / maximum).toFixed(1)}`)
    .join('L');
  const area = `M${line}L${xOf(count - 1, count).toFixed(1)},${BASE}L${SIDE},${BASE}Z`;
  const description = formatPeriod({ from, to });
  return (
    <DashboardPanel title={title} description={description} bodyClassName="@container px-6 py-4">
      <svg
        viewBox={`0 0 ${WIDTH} ${HEIGHT}`}
        role="img"
        aria-label={`${title}, ${description}`}
        // The drawing shrinks with the panel; its letters must stay readable.
        className="aspect-[1080/260] max-h-65 w-full overflow-visible fill-(--text-color-muted) text-[14px] tabular-nums @max-3xl:text-[17px]"
      >
        <linearGradient id={gradient} x1="0" y1="0" x2="0" y2="1">
          <stop offset="0%" stopColor="var(--color-series-1)" stopOpacity={0.35} />
          <stop offset="100%" stopColor="var(--color-series-1)" stopOpacity={0.03} />
        </linearGradient>
        {GUIDES.map((share) => (
          <g key={share}>
            <line
              x1={SIDE}
              x2={WIDTH - SIDE}
              y1={yOf(share)}
              y2={yOf(share)}
              strokeDasharray="3 4"
              className="stroke-strong opacity-55"
            />
            <text x={SIDE - 8} y={yOf(share) + 4} textAnchor="end">
              {formatTick(maximum * share)}
            </text>
          </g>
        ))}
        <path d={area} fill={`url(#${gradient})`} />
        <path d={`M${line}`} className="fill-none stroke-series-1 stroke-2" />
        {labelledDays(count).map((index) => (
          <text key={index} x={xOf(index, count)} y={BASE + 24} textAnchor={anchorOf(index, count)}>
            {shortDay(points[index]?.date ?? '')}
          </text>
        ))}
      </svg>
    </DashboardPanel>
  );
}
