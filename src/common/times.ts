/** Lengths of time, and points of time as the ISO texts in which databases keep them. */

export const MINUTE_MS = 60_000;
export const HOUR_MS = 60 * MINUTE_MS;
export const DAY_MS = 24 * HOUR_MS;

/** To the millisecond; `isoDaysAgo` has the day. */
export const timeDaysAgo = (days: number, now: Date | number = Date.now()): string =>
  new Date(Number(now) - days * DAY_MS).toISOString();
