/** Calendar days in UTC, written `YYYY-MM-DD`, the form in which every store day is kept. */

import { DAY_MS } from './times.ts';

/** Both included. */
export type DayWindow = { from: string; to: string };

export function isoDay(time: Date | number): string {
  return new Date(time).toISOString().slice(0, 10);
}

export function isoDaysAgo(days: number, now: Date | number = Date.now()): string {
  return isoDay(Number(now) - days * DAY_MS);
}

export function addDays(day: string, days: number): string {
  return isoDay(Date.parse(`${day}T00:00:00Z`) + days * DAY_MS);
}

/** The day of a date or a time; null for what is neither, such as "2026-02-30". */
export function parseDay(text: string): string | null {
  const day = /^\s*(\d{4}-\d{2}-\d{2})(?!\d)/.exec(text)?.[1];
  const time = Date.parse(`${day}T00:00:00Z`);
  return day && !Number.isNaN(time) && isoDay(time) === day ? day : null;
}

/** Every day from `from` to `to`, both included; empty when `to` lies before `from`. */
export function daysBetween(from: string, to: string): string[] {
  const days: string[] = [];
  for (let day = from; day <= to; day = addDays(day, 1)) days.push(day);
  return days;
}
