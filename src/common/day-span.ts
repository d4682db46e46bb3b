/** Days in the English of messages and prompts; screens write them in their owner's language. */

import { counted } from './counted.ts';
import { addDays, type DayWindow } from './days.ts';
import { onFirstUse } from './on-first-use.ts';

const MOST_SPANS = 3;

const monthAndDay = onFirstUse(
  () =>
    new Intl.DateTimeFormat('en-US', {
      month: 'short',
      day: 'numeric',
      timeZone: 'UTC',
    }),
);

/** "Dec 3 – 5" */
export const spanInWords = ({ from, to }: DayWindow): string =>
  monthAndDay().formatRange(Date.parse(from), Date.parse(to));

/** "Dec 3 – 5, Dec 8" */
export function daysInWords(days: readonly string[]): string {
  const spans: DayWindow[] = [];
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
