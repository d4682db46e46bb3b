/** The outlines of the funnel's two charts. */

import type { FunnelReport, FunnelStep } from '#common/analytics.ts';

export const CHART_HEIGHT = 180;
const MARGIN = 8;
const SHORTEST = 2;
const ROUNDING = 4;

/** Clockwise from the top left. */
export function roundedRect(x: number, y: number, width: number, height: number): string {
  const r = Math.min(ROUNDING, width / 2, height / 2);
  const [right, bottom] = [x + width, y + height];
  return (
    `M${x + r},${y}H${right - r}Q${right},${y} ${right},${y + r}` +
    `V${bottom - r}Q${right},${bottom} ${right - r},${bottom}` +
    `H${x + r}Q${x},${bottom} ${x},${bottom - r}V${y + r}Q${x},${y} ${x + r},${y}Z`
  );
}

type Bar = { x: number; width: number; height: number };

/** One bar a step, as high as its users beside those of the first. */
export function stepBars(steps: readonly FunnelStep[], width: number, share: number): Bar[] {
  const column = width / steps.length;
  const barWidth = Math.max(8, Math.min(48, share * column));
  const reference = Math.max(1, steps[0]?.users ?? 0);
  return steps.map(({ users }, place) => ({
    x: place * column + (column - barWidth) / 2,
    width: barWidth,
    height: Math.max(SHORTEST, (users / reference) * (CHART_HEIGHT - MARGIN)),
  }));
}

/** Leads from one bar to the next. */
export function band(from: Bar, to: Bar): string {
  const middle = CHART_HEIGHT / 2;
  const [x1, x2] = [from.x + from.width, to.x];
  const half = (x1 + x2) / 2;
  const [high, low] = [from.height / 2, to.height / 2];
  return (
    `M${x1},${middle - high}C${half},${middle - high} ${half},${middle - low} ${x2},${middle - low}` +
    `V${middle + low}C${half},${middle + low} ${half},${middle + high} ${x1},${middle + high}Z`
  );
}

/** Stands on the ground: only its top is round. */
export function column({ x, width, height }: Bar): string {
  const r = Math.min(ROUNDING, width / 2, height);
  const top = CHART_HEIGHT - height;
  return (
    `M${x},${CHART_HEIGHT}V${top + r}Q${x},${top} ${x + r},${top}H${x + width - r}` +
    `Q${x + width},${top} ${x + width},${top + r}V${CHART_HEIGHT}Z`
  );
}

/** The part of the first step's users that reached the last; null where nobody began. */
export function conversionOf({ steps, conversionPct }: FunnelReport): number | null {
  if (typeof conversionPct === 'number') return conversionPct / 100;
  const [first, last] = [steps[0], steps.at(-1)];
  return first?.users && last ? last.users / first.users : null;
}

const EVENT_NAMES: Readonly<Record<string, string>> = {
  first_open: 'First open',
  session_start: 'Session started',
  trial_started: 'Trial started',
  trial_converted: 'Trial converted',
  purchase: 'Purchase',
};

export function stepLabel(step: string): { text: string; isScreen: boolean } {
  const screen = /^screen:(.+)/.exec(step)?.[1];
  return { text: screen ?? EVENT_NAMES[step] ?? step, isScreen: screen !== undefined };
}
