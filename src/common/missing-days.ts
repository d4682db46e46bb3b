/**
 * Days of a period whose figures could not be read. Sums are without them, and nobody may take them
 * for days on which nothing happened.
 */

import { tableLabel } from './datasets.ts';
import { daysInWords } from './day-span.ts';
import { type DayWindow, daysBetween } from './days.ts';

export type MissingDays = {
  /** That would hold them. */
  table: string;
  /** In their order. */
  days: string[];
};

/** Those of the window; a table that lacks none of its days is left out. */
export const missingDaysIn = (
  missing: readonly MissingDays[],
  window: DayWindow | null,
): MissingDays[] =>
  missing
    .map(({ table, days }) => ({
      table,
      days: days.filter((day) => window && day >= window.from && day <= window.to),
    }))
    .filter(({ days }) => days.length > 0);

/** Whether a table has told of any day of the window; null is one of which it knows nothing. */
export const isTold = (
  table: string,
  window: DayWindow | null,
  missing: readonly MissingDays[],
): window is DayWindow => {
  const lacking = new Set(missing.find((one) => one.table === table)?.days);
  return window !== null && daysBetween(window.from, window.to).some((day) => !lacking.has(day));
};

/** "Downloads and proceeds of Dec 3 – 5, Dec 8 could not be read": what lacks the same days together. */
export function missingDaysInWords(missing: readonly MissingDays[]): string {
  const alike = Map.groupBy(missing, ({ days }) => days.join());
  const parts = [...alike.values()].map((tables) => {
    const [first = '', ...others] = tables.map(({ table }) => tableLabel(table));
    const figures = [first, ...others.map((label) => label.toLowerCase())].join(', ');
    return `${figures} of ${daysInWords(tables[0]?.days ?? [])}`;
  });
  return `${parts.join('; ')} could not be read`;
}
