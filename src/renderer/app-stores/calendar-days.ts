/** Days and weeks as the user's own calendar shows them. Days are written `YYYY-MM-DD`. */

import { addDays, daysBetween, isoDay } from '#common/days.ts';
import { MINUTE_MS } from '#common/times.ts';

/** What names only a day begins at midnight, wherever the user is. */
export const timeOf = (value: string): Date =>
  new Date(/^\d{4}-\d{2}-\d{2}$/.test(value) ? `${value}T00:00` : value);

/** The local day; of an unreadable time one that no calendar shows. */
export const dayKey = (time: Date): string =>
  Number.isNaN(time.getTime()) ? '' : isoDay(time.getTime() - time.getTimezoneOffset() * MINUTE_MS);

/** From its Monday to its Sunday. */
export function weekOf(day: string): string[] {
  const weekday = new Date(`${day}T00:00Z`).getUTCDay();
  const monday = addDays(day, -((weekday + 6) % 7));
  return daysBetween(monday, addDays(monday, 6));
}

/** The first day of the month that lies `months` later. */
export const monthFrom = (day: string, months = 0): string =>
  isoDay(Date.UTC(Number(day.slice(0, 4)), Number(day.slice(5, 7)) - 1 + months));

/** The whole weeks that cover the month. */
export function monthDays(day: string): string[] {
  const [monday = day] = weekOf(monthFrom(day));
  const sunday = weekOf(addDays(monthFrom(day, 1), -1)).at(-1) ?? day;
  return daysBetween(monday, sunday);
}
