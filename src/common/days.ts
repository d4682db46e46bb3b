/** Calendar days in UTC, written `YYYY-MM-DD`, the form in which every store day is kept. */

import { DAY_MS } from './times.ts';

/** Both included. */
export type DayWindow = { from: string; to: string };

/** By how many days they lie after 1970: a year of figures names each of its days hundreds of times. */
const names = new Map<number, string>();

export function isoDay(time: Date | number): string {
  const day = Math.floor(Number(time) / DAY_MS);
  const name = names.get(day) ?? new Date(day * DAY_MS).toISOString().slice(0, 10);
  names.set(day, name);
  return name;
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
  let time = Date.parse(`${from}T00:00:00Z`);
  for (let day = from; day <= to; day = isoDay(time)) {
    days.push(day);
    time += DAY_MS;
  }
  return days;
}
