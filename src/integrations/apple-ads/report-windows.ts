/** For which days Apple Ads are asked. */

import { addDays, type DayWindow, isoDaysAgo } from '#common/days.ts';

/** Apple keeps two years of daily figures, of which today is one. */
export const APPLE_ADS_MAX_HISTORY_DAYS = 729;

/** The longest window that one daily report may span, which counts today too. */
const APPLE_ADS_API_MAX_DAILY_RANGE_DAYS = 89;

export const DEFAULT_WINDOW_DAYS = 30;

/** The days cut into windows that one request may ask for, oldest first. */
export function chunkAdsSyncWindows({ from, to }: DayWindow): DayWindow[] {
  const windows: DayWindow[] = [];
  for (let end = to; end >= from; ) {
    const start = addDays(end, 1 - APPLE_ADS_API_MAX_DAILY_RANGE_DAYS);
    windows.unshift({ from: start > from ? start : from, to: end });
    end = addDays(start, -1);
  }
  return windows;
}

function lastDays(days: number): DayWindow {
  const count = Math.min(Math.max(Math.trunc(days) || 1, 1), APPLE_ADS_MAX_HISTORY_DAYS);
  return { from: isoDaysAgo(count), to: isoDaysAgo(1) };
}

/** The given days, or the last complete ones. */
export function resolveWindow(options: {
  from?: string | undefined;
  to?: string | undefined;
  days?: number | undefined;
}): DayWindow {
  const { from, to, days = DEFAULT_WINDOW_DAYS } = options;
  return from && to ? { from, to } : lastDays(days);
}
