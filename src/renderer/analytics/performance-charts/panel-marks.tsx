/** One panel of a chart: its legend, its grid, and its bars and lines. */

import { sumOf } from '#common/figures.ts';
import { cx } from '#renderer/ui/cx.ts';
import { CHART, type chartGeometry, scaleMaximum } from './geometry.ts';

export type SeriesPoint = {
  /** For the tooltip. */
  label: string;
  /** For the axis. */
  tick: string;
  values: Readonly<Record<string, number | undefined>>;
};

type SeriesMark = {
  key: string;
  label: string;
  color: string;
  kind: 'bar' | 'line';
  format: (value: number) => string;
  /** Beside the label, where the points don't add up to it. */
  total?: number;
};

export type SeriesPanel = {
  id: string;
  tick: (value: number) => string;
  marks: readonly SeriesMark[];
};

const GRID = [0, 0.5, 1];
const LEGEND_WIDTH = 150;
const DOT = 4;

export const markValue = (point: SeriesPoint | undefined, { key }: SeriesMark): number =>
  Number(point?.values[key]) || 0;

type PanelMarksProps = {
  panel: SeriesPanel;
  points: readonly SeriesPoint[];
  geometry: ReturnType<typeof chartGeometry>;
  width: number;
  top: number;
  panelHeight: number;
  active: number | null;
};

export function PanelMarks({
  panel,
  points,
  geometry,
  width,
  top,
  panelHeight,
  active,
}: PanelMarksProps) {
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
          total={mark.total ?? sumOf(points.map((point) => markValue(point, mark)))}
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
