/** Panels of bars and lines, one over the other, that share their days. */

import { type KeyboardEvent, type PointerEvent, useState } from 'react';
import { cx } from '#renderer/ui/cx.ts';
import { useSize } from '../use-size.ts';
import { DIMMED } from '../view-kit.tsx';
import { CHART, chartGeometry } from './geometry.ts';
import { markValue, PanelMarks, type SeriesPanel, type SeriesPoint } from './panel-marks.tsx';

const TOOLTIP_DISTANCE = 10;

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
    <div ref={ref} className={cx('relative transition-opacity', dimmed && DIMMED, className)}>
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
