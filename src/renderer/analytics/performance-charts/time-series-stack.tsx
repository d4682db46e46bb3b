/** Panels of bars and lines, one over the other, that share their days. */

import { type KeyboardEvent, type PointerEvent, useState } from 'react';
import { cx } from '#renderer/ui/cx.ts';
import { CHART, chartGeometry, scaleMaximum } from './geometry.ts';
import { useSize } from './use-width.ts';

export type SeriesPoint = {
  /** For the tooltip. */
  label: string;
  /** For the axis. */
  tick: string;
  values: Readonly<Record<string, number | undefined>>;
};

export type SeriesMark = {
  key: string;
  label: string;
  color: string;
  kind: 'bar' | 'line';
  format: (value: number) => string;
};

export type SeriesPanel = {
  id: string;
  tick: (value: number) => string;
  marks: readonly SeriesMark[];
};

const GRID = [0, 0.5, 1];
const LEGEND_WIDTH = 150;
const DOT = 4;
const TOOLTIP_DISTANCE = 10;

const markValue = (point: SeriesPoint | undefined, { key }: SeriesMark): number =>
  Number(point?.values[key]) || 0;

type TimeSeriesStackProps = {
  points: readonly SeriesPoint[];
  panels: readonly SeriesPanel[];
  panelHeight?: number;
  /** While the figures of another choice load. */
  dimmed?: boolean;
  className?: string;
  'aria-label': string;
};

export function TimeSeriesStack({
  points,
  panels,
  panelHeight = 92,
  dimmed = false,
  className,
  'aria-label': label,
}: TimeSeriesStackProps) {
  const { ref, width } = useSize();
  const [active, setActive] = useState<number | null>(null);
  const geometry = chartGeometry({
    width,
    count: points.length,
    panels: panels.length,
    panelHeight,
  });
  const shown = active !== null && active < points.length ? active : null;
  const byPointer = (event: PointerEvent<HTMLElement>) =>
    setActive(geometry.pointAt(event.clientX - event.currentTarget.getBoundingClientRect().left));
  const byKey = (event: KeyboardEvent) => {
    const last = points.length - 1;
    const next: Record<string, number | null> = {
      ArrowRight: shown === null ? 0 : Math.min(shown + 1, last),
      ArrowLeft: shown === null ? last : Math.max(shown - 1, 0),
      Escape: null,
    };
    if (!(event.key in next) || last < 0) return;
    event.preventDefault();
    setActive(next[event.key] ?? null);
  };
  return (
    <div ref={ref} className={cx('relative transition-opacity', dimmed && 'opacity-60', className)}>
      <div
        role="img"
        aria-label={label}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: its points are read with the arrow keys
        tabIndex={0}
        onKeyDown={byKey}
        onPointerMove={byPointer}
        onPointerLeave={() => setActive(null)}
        onBlur={() => setActive(null)}
        style={{ height: geometry.height }}
      >
        {width > 0 && (
          <svg aria-hidden width={width} height={geometry.height} className="block text-caption">
            {panels.map((panel, place) => (
              <PanelMarks
                key={panel.id}
                {...{ panel, points, geometry, width, panelHeight }}
                top={geometry.panelTop(place)}
                active={shown}
              />
            ))}
            {shown !== null && (
              <line
                x1={geometry.centre(shown)}
                x2={geometry.centre(shown)}
                y1={CHART.header}
                y2={geometry.height - CHART.axis}
                className="pointer-events-none stroke-foreground/25"
              />
            )}
            {points.map((point, at) =>
              at % geometry.dateStep === 0 ? (
                <text
                  key={point.label}
                  x={geometry.centre(at)}
                  y={geometry.height - 6}
                  textAnchor="middle"
                  className="fill-faint"
                >
                  {point.tick}
                </text>
              ) : null,
            )}
          </svg>
        )}
      </div>
      {shown !== null && (
        <PointTooltip
          point={points[shown]}
          panels={panels}
          centre={geometry.centre(shown)}
          width={width}
        />
      )}
      <DataTable points={points} panels={panels} />
    </div>
  );
}

type PanelMarksProps = {
  panel: SeriesPanel;
  points: readonly SeriesPoint[];
  geometry: ReturnType<typeof chartGeometry>;
  width: number;
  top: number;
  panelHeight: number;
  active: number | null;
};

function PanelMarks({ panel, points, geometry, width, top, panelHeight, active }: PanelMarksProps) {
  const { marks, tick } = panel;
  const maximum = scaleMaximum(
    marks.flatMap((mark) => points.map((point) => markValue(point, mark))),
  );
  const baseline = top + CHART.header + panelHeight;
  const y = (value: number) => baseline - (Math.max(0, value) / maximum) * panelHeight;
  return (
    <g>
      {marks.map((mark, place) => (
        <LegendEntry
          key={mark.key}
          mark={mark}
          total={points.reduce((sum, point) => sum + markValue(point, mark), 0)}
          x={CHART.left + place * LEGEND_WIDTH}
          y={top + 10}
        />
      ))}
      {GRID.map((part) => {
        const at = Math.round(baseline - part * panelHeight) - 0.5;
        return (
          <g key={part}>
            <line
              x1={CHART.left}
              x2={width - CHART.right}
              y1={at}
              y2={at}
              className={cx('stroke-border', part > 0 && 'opacity-50')}
            />
            {part > 0 && (
              <text x={CHART.left - 6} y={at + 3.5} textAnchor="end" className="fill-faint">
                {tick(maximum * part)}
              </text>
            )}
          </g>
        );
      })}
      {marks.map((mark) =>
        mark.kind === 'bar' ? (
          <Bars key={mark.key} {...{ mark, points, geometry, baseline, y, active }} />
        ) : (
          <Line key={mark.key} {...{ mark, points, geometry, baseline, y, active }} />
        ),
      )}
    </g>
  );
}

type LegendEntryProps = { mark: SeriesMark; total: number; x: number; y: number };

function LegendEntry({ mark, total, x, y }: LegendEntryProps) {
  return (
    <g>
      {mark.kind === 'line' ? (
        <line
          x1={x}
          x2={x + 10}
          y1={y - 3}
          y2={y - 3}
          stroke={mark.color}
          strokeWidth={2}
          strokeLinecap="round"
        />
      ) : (
        <rect x={x} y={y - 7} width={9} height={8} rx={2} fill={mark.color} />
      )}
      <text x={x + 15} y={y} className="fill-(--text-color-muted)">
        {mark.label}
        <tspan dx={6} className="fill-foreground font-medium">
          {mark.format(total)}
        </tspan>
      </text>
    </g>
  );
}

type MarkProps = {
  mark: SeriesMark;
  points: readonly SeriesPoint[];
  geometry: ReturnType<typeof chartGeometry>;
  baseline: number;
  y: (value: number) => number;
  active: number | null;
};

function Bars({ mark, points, geometry, baseline, y, active }: MarkProps) {
  const { barWidth, centre } = geometry;
  return points.map((point, at) => {
    const value = markValue(point, mark);
    if (value <= 0) return null;
    const top = Math.min(baseline - 1, y(value));
    return (
      <rect
        key={point.label}
        x={centre(at) - barWidth / 2}
        y={top}
        width={barWidth}
        height={baseline - top}
        rx={Math.min(2, barWidth / 2)}
        fill={mark.color}
        opacity={active === null || active === at ? 1 : 0.45}
      />
    );
  });
}

function Line({ mark, points, geometry, baseline, y, active }: MarkProps) {
  const { centre } = geometry;
  const places = points.map((point, at) => `${centre(at)},${y(markValue(point, mark))}`);
  if (places.length === 0) return null;
  const path = `M${places.join('L')}`;
  const last = points.length - 1;
  return (
    <g>
      <path
        d={`${path}L${centre(last)},${baseline}L${centre(0)},${baseline}Z`}
        fill={mark.color}
        opacity={0.1}
      />
      <path
        d={path}
        fill="none"
        stroke={mark.color}
        strokeWidth={2}
        strokeLinejoin="round"
        strokeLinecap="round"
      />
      {last === 0 && (
        <circle cx={centre(0)} cy={y(markValue(points[0], mark))} r={DOT} fill={mark.color} />
      )}
      {active !== null && (
        <circle
          cx={centre(active)}
          cy={y(markValue(points[active], mark))}
          r={DOT}
          fill={mark.color}
          strokeWidth={2}
          className="stroke-card"
        />
      )}
    </g>
  );
}

type PointTooltipProps = {
  point: SeriesPoint | undefined;
  panels: readonly SeriesPanel[];
  centre: number;
  width: number;
};

function PointTooltip({ point, panels, centre, width }: PointTooltipProps) {
  const side =
    centre > width / 2
      ? { right: width - centre + TOOLTIP_DISTANCE }
      : { left: centre + TOOLTIP_DISTANCE };
  return (
    <div className="ui-chart-tooltip pointer-events-none absolute top-0 z-1" style={side}>
      <div className="font-medium">{point?.label}</div>
      {panels.flatMap(({ id, marks }) =>
        marks.map((mark) => (
          <div key={`${id} ${mark.key}`} className="flex items-center gap-2 whitespace-nowrap">
            <span
              aria-hidden
              className="h-0.5 w-2.5 rounded-full"
              style={{ background: mark.color }}
            />
            <span className="font-medium tabular-nums">{mark.format(markValue(point, mark))}</span>
            <span className="text-muted">{mark.label}</span>
          </div>
        )),
      )}
    </div>
  );
}

/** The same for those who can't see the chart. */
function DataTable({ points, panels }: Pick<TimeSeriesStackProps, 'points' | 'panels'>) {
  const marks = panels.flatMap((panel) => panel.marks);
  return (
    <table className="sr-only">
      <thead>
        <tr>
          <th scope="col">Time</th>
          {marks.map(({ key, label }) => (
            <th key={key} scope="col">
              {label}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {points.map((point) => (
          <tr key={point.label}>
            <th scope="row">{point.label}</th>
            {marks.map((mark) => (
              <td key={mark.key}>{mark.format(markValue(point, mark))}</td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  );
}
