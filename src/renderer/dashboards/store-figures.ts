/** How the store overviews work out and write their figures. */

import type { DayWindow } from '#bridge/local-data.ts';
import { isoDay } from '#common/days.ts';
import type { KpiDelta } from './card-primitives.tsx';

const DAY_MS = 86_400_000;

type Day<Key extends string> = { metric_date: string } & Record<Key, unknown>;

/**
 * The change from the first to the second half of the window, in per cent; null when the first half has
 * nothing. The halves differ in length, and the newest days come late, so it is a day's average that
 * counts, over the days that the store holds.
 */
export function calcSumChange<Key extends string>(
  series: readonly Day<Key>[],
  key: Key,
  { from, to }: DayWindow,
): number | null {
  const first = series[0]?.metric_date;
  const last = series.at(-1)?.metric_date;
  if (!first || !last) return null;
  const split = isoDay((Date.parse(from) + Date.parse(to)) / 2);
  const sum = (days: readonly Day<Key>[]) =>
    days.reduce((total, day) => total + (Number(day[key]) || 0), 0);
  const before = sum(series.filter((day) => day.metric_date < split));
  const after = sum(series.filter((day) => day.metric_date >= split));
  if (before === 0) return null;
  const daysBefore = (Date.parse(split) - Date.parse(first)) / DAY_MS;
  const daysAfter = (Date.parse(last) - Date.parse(split)) / DAY_MS + 1;
  if (daysAfter < 1) return null;
  return (after / daysAfter / (before / daysBefore) - 1) * 100;
}

/** The mark of a signed change in per cent. */
export const sumDelta = (change: number | null): KpiDelta | null =>
  change === null || change === 0 ? null : { pct: Math.abs(change), up: change > 0 };

/** A fraction as a percentage. */
export const fmtPct = (fraction: number, digits = 1): string =>
  fraction.toLocaleString(undefined, {
    style: 'percent',
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
  });

const SMALLEST_CENTS = 0.01;
const SHORTENED_FROM = 10_000;

function digitsOf(amount: number): Intl.NumberFormatOptions {
  if (amount >= SHORTENED_FROM) return { notation: 'compact', maximumFractionDigits: 1 };
  if (amount >= 100) return { maximumFractionDigits: 0 };
  // What one impression earns is a part of a cent.
  if (amount > 0 && amount < SMALLEST_CENTS) return { maximumSignificantDigits: 2 };
  return { minimumFractionDigits: 2, maximumFractionDigits: 2 };
}

/** US dollars, as short as a tile needs them. */
export const fmtRev = (amount: number): string =>
  amount.toLocaleString(undefined, {
    style: 'currency',
    currency: 'USD',
    ...digitsOf(Math.abs(amount)),
  });

const monthAndDay = new Intl.DateTimeFormat('en-US', { month: 'short', day: 'numeric' });

/** "Mar 4" for a day of the store. */
export const shortDay = (day: string): string => monthAndDay.format(new Date(`${day}T00:00:00`));

export function formatSeenAt(time: string | null, now = new Date()): string {
  if (!time) return '—';
  const seen = new Date(time);
  if (Number.isNaN(seen.getTime())) return time;
  if (seen.toDateString() !== now.toDateString()) return monthAndDay.format(seen);
  const clock = seen.toLocaleTimeString('en-US', { hour: 'numeric', minute: '2-digit' });
  return `Today at ${clock}`;
}
