/** One metric by day, drawn by the page itself: it stands before any chart library has loaded. */

import { type KeyboardEvent, type PointerEvent, useCallback, useState } from 'react';
import type { DayWindow } from '#common/days.ts';
import { axisTicks } from '#renderer/ui/axis-ticks.ts';
import { formatCompact, formatDateLong, formatDay, formatNumber } from '#renderer/ui/formatters.ts';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import { EmptyState } from '#renderer/ui/states.tsx';

/** Null where the value is unknown: the line has a gap there. */
export type DayPoint = { date: string; value: number | null };

/** Until the panel is measured. */
const WIDTH = 1080;
const HEIGHT = 250;
/** The room for the labels of the axis. */
const LEFT = 44;
const TOP = 8;
const BASE = 222;
const LABELLED_DAYS = 6;
/** Nearer to the last day than this, a label would run into that of the last. */
const LABEL_ROOM = 84;

const xOf = (index: number, count: number, width: number) =>
  count > 1 ? LEFT + (index / (count - 1)) * (width - LEFT) : LEFT;

const yOf = (share: number) => BASE - share * (BASE - TOP);

/** The places of the days that get a label. */
export function labelledDays(count: number, width = WIDTH): number[] {
  const last = count - 1;
  const step = Math.max(1, Math.ceil(count / LABELLED_DAYS));
  return Array.from({ length: count }, (_, index) => index).filter(
    (index) =>
      index === last ||
      index === 0 ||
      (index % step === 0 && xOf(last, count, width) - xOf(index, count, width) >= LABEL_ROOM),
  );
}

function anchorOf(index: number, count: number): 'start' | 'middle' | 'end' {
  if (index === 0) return 'start';
  return index === count - 1 ? 'end' : 'middle';
}

/** "Feb 5 – Mar 5, 2026". */
export const periodWithYear = ({ from, to }: DayWindow): string => formatDateLong.range(from, to);

/** Counts are whole: a guide between two small ones has no label. */
export function defaultTickLabel(count: number): string {
  if (count < 10 && !Number.isInteger(count)) return '';
  return formatCompact(count < 1000 ? Math.round(count) : count);
}

/** The drawing is as wide as its panel, so that lines and letters keep their size in every window. */
function useDrawingWidth() {
  const [width, setWidth] = useState(WIDTH);
  const measure = useCallback((drawing: SVGSVGElement | null) => {
    if (!drawing) return;
    // Nothing while the page lies behind another.
    const take = () => setWidth((known) => drawing.getBoundingClientRect().width || known);
    take();
    const observer = new ResizeObserver(take);
    observer.observe(drawing);
    return () => observer.disconnect();
  }, []);
  return [width, measure] as const;
}

type Span = { first: number; values: number[] };

/** The stretches without a gap. */
function knownSpans(points: readonly DayPoint[]): Span[] {
  const spans: Span[] = [];
  for (const [index, { value }] of points.entries()) {
    const last = spans.at(-1);
    if (value === null) continue;
    if (last && last.first + last.values.length === index) last.values.push(value);
    else spans.push({ first: index, values: [value] });
  }
  return spans;
}

type AnalyticsAreaChartProps = DayWindow & {
  /** In the order of their days. */
  points: readonly DayPoint[];
  title: string;
  colour: string;
  formatTick?: (value: number) => string;
  /** Of a day's own value. */
  formatExact?: (value: number) => string;
  /** What there would be, such as "downloads". */
  emptyLabel: string;
};

export function AnalyticsAreaChart({
  points,
  title,
  from,
  to,
  colour,
  formatTick = defaultTickLabel,
  formatExact = (value) => formatNumber(value),
  emptyLabel,
}: AnalyticsAreaChartProps) {
  const [width, measure] = useDrawingWidth();
  const maximum = Math.max(0, ...points.map((point) => point.value ?? 0));
  if (maximum === 0) {
    return (
      <EmptyState
        tone="dashed"
        dense
        title={
          points.some(({ value }) => value !== null)
            ? `No ${emptyLabel} in this period`
            : `Nothing is known of the ${emptyLabel} in this period`
        }
        description="Try selecting a different metric or date range."
      />
    );
  }
  const ticks = axisTicks(maximum);
  const top = ticks.at(-1) ?? maximum;
  const count = points.length;
  const x = (index: number) => xOf(index, count, width).toFixed(1);
  const lines = knownSpans(points).map(({ first, values }) => {
    const path = values
      .map((value, place) => `${x(first + place)},${yOf(value / top).toFixed(1)}`)
      .join('L');
    const end = first + values.length - 1;
    // Closed without a second point, a day alone becomes a dot.
    return {
      path: `M${path}${values.length === 1 ? 'Z' : ''}`,
      area: `M${path}L${x(end)},${BASE}L${x(first)},${BASE}Z`,
    };
  });
  const description = periodWithYear({ from, to });
  return (
    <DashboardPanel title={title} bodyClassName="relative p-4" className="bg-card">
      <svg
        ref={measure}
        viewBox={`0 0 ${width} ${HEIGHT}`}
        role="img"
        aria-label={`${title}, ${description}`}
        style={{ color: colour }}
        className="block h-62.5 w-full overflow-visible text-caption tabular-nums"
      >
        {ticks.map((tick) => (
          <g key={tick}>
            <line
              x1={LEFT}
              x2={width}
              y1={yOf(tick / top)}
              y2={yOf(tick / top)}
              className="stroke-border"
            />
            <text x={LEFT - 8} y={yOf(tick / top) + 4} textAnchor="end" className={LABEL}>
              {formatTick(tick)}
            </text>
          </g>
        ))}
        <path d={lines.map(({ area }) => area).join('')} fill="currentColor" fillOpacity={0.12} />
        <path
          d={lines.map(({ path }) => path).join('')}
          stroke="currentColor"
          strokeLinecap="round"
          className="fill-none stroke-[1.5]"
        />
        {labelledDays(count, width).map((index) => (
          <text
            key={index}
            x={x(index)}
            y={BASE + 22}
            textAnchor={anchorOf(index, count)}
            className={LABEL}
          >
            {formatDay(points[index]?.date ?? '')}
          </text>
        ))}
      </svg>
      <ReadOut
        points={points}
        title={title}
        colour={colour}
        format={formatExact}
        placeOf={(index, value) => ({ x: xOf(index, count, width), y: yOf(value / top) })}
        width={width}
      />
    </DashboardPanel>
  );
}

const LABEL = 'fill-(--text-color-muted)';

type ReadOutProps = {
  points: readonly DayPoint[];
  title: string;
  colour: string;
  format: (value: number) => string;
  placeOf: (index: number, value: number) => { x: number; y: number };
  width: number;
};

/** Lies over the drawing and tells of the day under the pointer, or of the one that the arrow keys reach. */
function ReadOut({ points, title, colour, format, placeOf, width }: ReadOutProps) {
  const [shown, setShown] = useState<number | null>(null);
  const last = points.length - 1;
  const follow = ({ clientX, currentTarget }: PointerEvent<HTMLDivElement>) => {
    const along = clientX - currentTarget.getBoundingClientRect().left - LEFT;
    const index = Math.round((along / (width - LEFT)) * last);
    setShown(Math.min(Math.max(index, 0), last));
  };
  const step = (event: KeyboardEvent) => {
    const by = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (!by) return;
    event.preventDefault();
    setShown((now) => Math.min(Math.max((now ?? last) + by, 0), last));
  };
  const point = shown === null ? undefined : points[shown];
  const text = point?.value === null ? 'Not known' : format(point?.value ?? 0);
  const place = placeOf(shown ?? last, point?.value ?? 0);
  return (
    <div
      role="slider"
      tabIndex={0}
      aria-label={`${title}: day`}
      aria-valuemin={0}
      aria-valuemax={last}
      aria-valuenow={shown ?? last}
      aria-valuetext={point && `${formatDay(point.date)}: ${text}`}
      onPointerMove={follow}
      onPointerLeave={() => setShown(null)}
      onFocus={(event) => event.currentTarget.matches(':focus-visible') && setShown(last)}
      onBlur={() => setShown(null)}
      onKeyDown={step}
      className="absolute inset-4 rounded-control"
    >
      {point && (
        <>
          <span
            aria-hidden
            className="absolute w-px bg-strong"
            style={{ left: place.x, top: TOP, height: BASE - TOP }}
          />
          {point.value !== null && (
            <span
              aria-hidden
              className="absolute size-2 -translate-1/2 rounded-full border border-card"
              style={{ left: place.x, top: place.y, background: colour }}
            />
          )}
          <span
            aria-hidden
            className="ui-chart-tooltip pointer-events-none absolute top-2 z-10 whitespace-nowrap"
            // At the side of the line that has the room.
            style={place.x > width / 2 ? { right: width - place.x + 12 } : { left: place.x + 12 }}
          >
            <span className="font-medium">{formatDay(point.date)}</span>
            <span className="text-muted tabular-nums">{text}</span>
          </span>
        </>
      )}
    </div>
  );
}
