/** Where everything stands in a chart of stacked panels over one time axis. */

import { axisTicks } from '#renderer/ui/axis-ticks.ts';

const LEFT = 52;
const RIGHT = 12;
const HEADER = 28;
const GAP = 16;
const AXIS = 24;
const WIDEST_BAR = 26;
const BAR_SHARE = 0.62;
const LABEL_WIDTH = 72;

export const CHART = { left: LEFT, right: RIGHT, header: HEADER, axis: AXIS } as const;

type Chart = { width: number; count: number; panels: number; panelHeight: number };

export function chartGeometry({ width, count, panels, panelHeight }: Chart) {
  const plotWidth = Math.max(0, width - LEFT - RIGHT);
  const slot = count > 0 ? plotWidth / count : 0;
  const block = HEADER + panelHeight;
  return {
    barWidth: Math.max(1, Math.min(WIDEST_BAR, BAR_SHARE * slot)),
    height: panels * block + Math.max(0, panels - 1) * GAP + AXIS,
    centre: (point: number) => LEFT + (point + 0.5) * slot,
    /** Every how many points a date stands. */
    dateStep: Math.max(1, Math.ceil(count / Math.max(2, Math.floor(plotWidth / LABEL_WIDTH)))),
    panelTop: (panel: number) => panel * (block + GAP),
    /** Null where the chart has no room for any. */
    pointAt: (x: number): number | null =>
      slot > 0 ? Math.min(Math.max(Math.floor((x - LEFT) / slot), 0), count - 1) : null,
  };
}

/** The top of a panel's scale. What is below nought counts as nothing. */
export function scaleMaximum(values: readonly number[]): number {
  return axisTicks(Math.max(0, ...values)).at(-1) || 1;
}
