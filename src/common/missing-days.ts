/**
 * Days of a period whose figures could not be read. Sums are without them, and nobody may take them
 * for days on which nothing happened.
 */

import { counted } from './counted.ts';
import { tableLabel } from './datasets.ts';
import { addDays, type DayWindow } from './days.ts';
import { onFirstUse } from './on-first-use.ts';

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

const MOST_SPANS = 3;

const monthAndDay = onFirstUse(
  () =>
    new Intl.DateTimeFormat('en-US', {
      month: 'short',
      day: 'numeric',
      timeZone: 'UTC',
    }),
);

const spanInWords = ({ from, to }: { from: string; to: string }) =>
  monthAndDay().formatRange(Date.parse(from), Date.parse(to));

function daysInWords(days: readonly string[]): string {
  const spans: { from: string; to: string }[] = [];
  for (const day of days) {
    const last = spans.at(-1);
    if (last && addDays(last.to, 1) === day) last.to = day;
    else spans.push({ from: day, to: day });
  }
  const whole = { from: days[0] ?? '', to: days.at(-1) ?? '' };
  return spans.length > MOST_SPANS
    ? `${counted(days.length, 'day')} in ${spanInWords(whole)}`
    : spans.map(spanInWords).join(', ');
}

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
