/** Lengths of time, and points of time as the ISO texts in which databases keep them. */

export const MINUTE_MS = 60_000;
export const HOUR_MS = 60 * MINUTE_MS;
export const DAY_MS = 24 * HOUR_MS;

/** Less than so long ago. What a clock that ran ahead has dated into the future isn't. */
export function isWithin(ms: number, time: string, now: Date | number = Date.now()): boolean {
  const age = Number(now) - Date.parse(time);
  return age >= 0 && age < ms;
}

/** To the millisecond; `isoDaysAgo` has the day. */
export const timeDaysAgo = (days: number, now: Date | number = Date.now()): string =>
  new Date(Number(now) - days * DAY_MS).toISOString();
