/** Periods as an app's time zone cuts them. */

import type { AnalyticsRange } from '#common/analytics.ts';
import { addDays, daysBetween } from '#common/days.ts';
import { localClock, localDay } from '#common/time-zones.ts';
import { HOUR_MS } from '#common/times.ts';

export type Period = { since: number; until: number };

const DAYS: Readonly<Record<AnalyticsRange, number>> = { today: 1, '7d': 7, '30d': 30 };

/** When a day begins there. */
export function startOfDay(day: string, timeZone: string): number {
  const guess = Date.parse(`${day}T00:00:00Z`);
  return guess - (localClock(new Date(guess), timeZone).getTime() - guess);
}

/** "2026-05-01T00:00:00+02:00" */
export function startText(day: string, timeZone: string): string {
  const ahead = Math.round(
    (Date.parse(`${day}T00:00:00Z`) - startOfDay(day, timeZone)) / (HOUR_MS / 60),
  );
  const two = (value: number) => String(Math.floor(value)).padStart(2, '0');
  const size = Math.abs(ahead);
  return `${day}T00:00:00${ahead < 0 ? '-' : '+'}${two(size / 60)}:${two(size % 60)}`;
}

/** Up to now, and as much of the time before. */
export function periodsOf(range: AnalyticsRange, timeZone: string) {
  const now = Date.now();
  const today = localDay(new Date(now), timeZone);
  const firstDay = addDays(today, 1 - DAYS[range]);
  const since = startOfDay(firstDay, timeZone);
  const before = startOfDay(addDays(firstDay, -DAYS[range]), timeZone);
  return {
    days: daysBetween(firstDay, today),
    period: { since, until: now },
    previous: { since: before, until: before + (now - since) },
  };
}

export const isWithin = ({ since, until }: Period, time: number): boolean =>
  time >= since && time <= until;
