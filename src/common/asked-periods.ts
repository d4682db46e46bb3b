/** Which days a question names, in English and Turkish: single ones, spans, and what they are compared with. */

import { addDays, type DayWindow, isoDay } from './days.ts';
import { normalizeIntentText } from './intent-text.ts';
import type { PeriodQuery } from './periods.ts';

const MONTHS = [
  'january|jan|ocak',
  'february|feb|subat',
  'march|mar|mart',
  'april|apr|nisan',
  'may|mayis',
  'june|jun|haziran',
  'july|jul|temmuz',
  'august|aug|agustos',
  'september|sept|sep|eylul',
  'october|oct|ekim',
  'november|nov|kasim',
  'december|dec|aralik',
].map((names) => names.split('|'));

const WEEKDAYS = [
  'sunday|pazar gunu',
  'monday|pazartesi',
  'tuesday|sali',
  'wednesday|carsamba',
  'thursday|persembe',
  'friday|cuma',
  'saturday|cumartesi',
].map((names) => names.split('|'));

const indexOfName = (lists: readonly string[][], name = '') =>
  lists.findIndex((names) => names.includes(name));

/** In Turkish "in" and "since" are endings. */
const oneOf = (lists: readonly string[][]) => `(${lists.flat().join('|')})(?:[td][ae]n?)?`;

const MONTH = oneOf(MONTHS);
const DAY = '(\\d{1,2})';
const YEAR = '(?: (20\\d\\d))?';
const TO = 'to|through|thru|until|till';

const everywhere = (pattern: string) => new RegExp(`\\b${pattern}\\b`, 'g');

// Single periods

/** From its first day to its last. Without a year it is the last one of its name. */
function monthOf(now: Date, month: number, year?: string): DayWindow {
  const lastYear = now.getUTCFullYear() - (month > now.getUTCMonth() ? 1 : 0);
  const first = Date.UTC(Number(year ?? lastYear), month);
  const next = new Date(first);
  next.setUTCMonth(next.getUTCMonth() + 1);
  return { from: isoDay(first), to: addDays(isoDay(next), -1) };
}

const yearOf = (year: string | number): DayWindow => ({
  from: `${year}-01-01`,
  to: `${year}-12-31`,
});

const oneDay = (day: string): DayWindow => ({ from: day, to: day });

const aYearBefore = (day: string) => `${Number(day.slice(0, 4)) - 1}${day.slice(4)}`;

/** Null for a day that no month has. */
function dayOfMonth(now: Date, name?: string, day?: string, year?: string): DayWindow | null {
  const { from, to } = monthOf(now, indexOfName(MONTHS, name), year);
  const found = addDays(from, Number(day) - 1);
  if (found < from || found > to) return null;
  return oneDay(!year && found > isoDay(now) ? aYearBefore(found) : found);
}

/** Earlier ones are found first, and what they have read is gone for the others. */
const PERIODS: readonly [
  pattern: RegExp,
  read: (now: Date, ...found: string[]) => PeriodQuery | null,
][] = [
  [
    /\b(?:all time|(?:entire|full|whole) history|since launch|lifetime|not (?:for )?(?:just )?(?:one|1) month|tum zaman\w*|bastan beri|hep\w*)\b/g,
    () => ({ days: Number.POSITIVE_INFINITY }),
  ],
  [/\b(?:last|past|son) (\d{1,3}) (?:days?|gun)\b/g, (_, count) => ({ days: Number(count) })],
  [/\b(?:last|past|son) (\d{1,2}) (?:months?|ay)\b/g, (_, count) => ({ days: Number(count) * 30 })],
  [
    /\b(?:last|past|son) (\d{1,2}) (?:weeks?|hafta)\b/g,
    (_, count) => ({ days: Number(count) * 7 }),
  ],
  [/\b(20\d\d) (\d\d) (\d\d)\b/g, (_, year, month, day) => oneDay(`${year}-${month}-${day}`)],
  [/\b(?:today|bugun)\b/g, (now) => oneDay(isoDay(now))],
  [/\b(?:yesterday|dun)\b/g, (now) => oneDay(addDays(isoDay(now), -1))],
  [
    everywhere(`(?:last )?${oneOf(WEEKDAYS)}`),
    (now, name) => {
      const daysAgo = (now.getUTCDay() - indexOfName(WEEKDAYS, name) + 7) % 7 || 7;
      return oneDay(addDays(isoDay(now), -daysAgo));
    },
  ],
  [
    everywhere(`${MONTH} ${DAY}\\b${YEAR}`),
    (now, name, day, year) => dayOfMonth(now, name, day, year),
  ],
  [
    everywhere(`${DAY} ${MONTH}\\b${YEAR}`),
    (now, day, name, year) => dayOfMonth(now, name, day, year),
  ],
  [/\b(?:(?:last|past|this) week|(?:gecen|bu) hafta(?:da|dan)?)\b/g, () => ({ days: 7 })],
  [/\b(?:last month|gecen ay(?:da|dan)?)\b/g, (now) => monthOf(now, (now.getUTCMonth() + 11) % 12)],
  [/\b(?:this month|bu ay)\b/g, (now) => monthOf(now, now.getUTCMonth())],
  [
    // "May I see …" names no month.
    everywhere(`(?!may i\\b)${MONTH}\\b${YEAR}`),
    (now, name, year) => monthOf(now, indexOfName(MONTHS, name), year),
  ],
  [/\b(?:this year|bu yil)\b/g, (now) => yearOf(now.getUTCFullYear())],
  [/\b(?:last year|gecen yil)\b/g, (now) => yearOf(now.getUTCFullYear() - 1)],
  [/\b(20\d\d)\b/g, (_, year) => yearOf(year)],
];

/** Each period with its own month and year, however briefly they were told. */
function spelledOut(prompt: string, now: Date): string {
  const year = now.getUTCFullYear();
  const isSpan = (first: string, last: string) => Number(first) < Number(last);
  return (
    normalizeIntentText(prompt.replace(/\s[-–—]\s|[–—]/g, ' to '))
      .replace(/\b(\d{1,2})(?:st|nd|rd|th)\b/g, '$1')
      .replace(/\b(?:the|of) (?=\d{1,2}\b)/g, '')
      .replace(everywhere(`${DAY} of (?=${MONTH})`), '$1 ')
      .replace(
        everywhere(`(${MONTH}(?: ${DAY})?) (?:of )?(last|this) year`),
        (_, named, _month, _day, which) => `${named} ${which === 'last' ? year - 1 : year}`,
      )
      // "December 15-20", "15 to 20 December"
      .replace(
        everywhere(`${MONTH} ${DAY} (?:(${TO}|and) )?${DAY}`),
        (found, month, first, word = 'to', last) =>
          isSpan(first, last) ? `${month} ${first} ${word} ${month} ${last}` : found,
      )
      .replace(
        everywhere(`${DAY} (?:(${TO}|and) )?${DAY} ${MONTH}`),
        (found, first, word = 'to', last, month) =>
          isSpan(first, last) ? `${first} ${month} ${word} ${last} ${month}` : found,
      )
      // "November and December 2025"
      .replace(
        everywhere(
          `${MONTH}(?: ${DAY})? (?=(?:${TO}|and) (?:${DAY} )?${MONTH}(?: ${DAY})? (20\\d\\d))`,
        ),
        (found, month, _day, _otherDay, other, _lastDay, itsYear) =>
          month === other ? found : `${found}${itsYear} `,
      )
      .replace(/\b(week|month|year) before last\b(?! (?:week|month|year))/g, '$1 before last $1')
      // Beside this week, the last one isn't the newest seven days.
      .replace(/(?<=\bthis week\b.*)\blast week\b|\blast week\b(?=.*\bthis week\b)/g, BEFORE_THIS)
      .replace(
        /(?<=\bbu hafta\b.*)\bgecen hafta\w*|\bgecen hafta\w*(?=.*\bbu hafta\b)/g,
        BEFORE_THIS,
      )
  );
}

const BEFORE_THIS = 'week before this week';

// Several together

/** From the first day of one to the last day of the other; null where one has none. */
function spanFrom(now: Date, first: PeriodQuery, last: PeriodQuery): PeriodQuery | null {
  if (!first.from || !last.from || !last.to) return null;
  const isOver = last.to < isoDay(now);
  const ended = isOver && { to: last.to };
  if (first.from <= last.to) return { from: first.from, ...ended };
  // The last Friday may be later than the last Monday, and the last November than the last January.
  const aWeekBefore = addDays(first.from, -7);
  const from = aWeekBefore <= last.to ? aWeekBefore : aYearBefore(first.from);
  return from <= last.to ? { from, ...ended } : null;
}

const UNITS: readonly [names: string, days: number][] = [
  ['day|gun', 1],
  ['week|hafta', 7],
  ['month|ay', 30],
  ['year|yil', 365],
];
const UNIT = `(${UNITS.map(([names]) => names).join('|')})`;

/** The week, say, directly before another period. */
function unitBefore(unit: string, period: PeriodQuery): PeriodQuery | null {
  const [, days = 1] = UNITS.find(([names]) => names.split('|').includes(unit)) ?? [];
  if (!period.from) {
    const ago = (period.days ?? 0) + (period.ago ?? 0);
    return Number.isFinite(ago) ? { days, ago } : null;
  }
  const last = addDays(period.from, -1);
  if (days < 30) return { from: addDays(last, 1 - days), to: last };
  if (days > 30) return yearOf(Number(period.from.slice(0, 4)) - 1);
  const month = new Date(`${period.from.slice(0, 7)}-01`);
  return monthOf(new Date(month.getTime() - 1), (month.getUTCMonth() + 11) % 12);
}

/** While they are put together, a letter that no text has stands for each period. */
const FIRST_MARK = 0xe000;
const MARK = '([\\uE000-\\uE0FF])';
const MARKS = new RegExp(MARK, 'g');

const BETWEEN = new RegExp(
  `\\b(?:between ${MARK} and|from ${MARK} (?:${TO})) ${MARK}|${MARK} (?:${TO}) ${MARK}|${MARK} (?:(?:ile|ve) )?${MARK} aras\\w*`,
  'g',
);
const SINCE = new RegExp(
  `\\bsince ${MARK}|\\bfrom ${MARK} (?:on|onwards?|${TO} now)\\b|${MARK} (?:beri|bu yana)\\b`,
  'g',
);
const AFTER = new RegExp(`\\bafter ${MARK}`, 'g');
const UP_TO = new RegExp(`\\b(before|until|till|by|up to) ${MARK}`, 'g');
const BEFORE_IT = new RegExp(
  `\\b(?:the )?(?:${UNIT} before(?: ${MARK})?|(?:(?:previous|preceding|prior|bir onceki|onceki) )${UNIT})(?![^ ])`,
  'g',
);

const FEW_DAYS = 30;

type AskedPeriods = {
  /** As they stand in the question; none where it names no days. */
  periods: PeriodQuery[];
  /** What else it says, words of time among it that weren't understood. */
  rest: string;
};

/** `earlier` are the periods of the question before: "and the month before?" is reckoned from them. */
export function readAskedPeriods(
  prompt: string,
  { now = new Date(), earlier = [] }: { now?: Date; earlier?: readonly PeriodQuery[] } = {},
): AskedPeriods {
  const named: PeriodQuery[] = [];
  const markOf = (period: PeriodQuery) => String.fromCharCode(FIRST_MARK + named.push(period) - 1);
  const periodOf = (mark = '') => named[mark.charCodeAt(0) - FIRST_MARK] ?? {};
  const marksIn = (text: string) => text.match(MARKS) ?? [];

  const single = PERIODS.reduce(
    (text, [pattern, read]) =>
      text.replace(pattern, (found, ...groups) => {
        const period = read(now, ...groups);
        return period ? markOf(period) : found;
      }),
    spelledOut(prompt, now),
  );
  const text = single
    .replace(BEFORE_IT, (found, unit, mark, otherUnit, offset: number, whole: string) => {
      const others = mark ?? marksIn(whole.slice(0, offset)).at(-1) ?? marksIn(whole)[0];
      const other = others ? periodOf(others) : earlier.at(-1);
      const period = unitBefore(unit ?? otherUnit, other ?? { from: isoDay(now) });
      return period ? markOf(period) : found;
    })
    .replace(BETWEEN, (found) => {
      const [first, last] = marksIn(found).map(periodOf);
      const span = first && last && spanFrom(now, first, last);
      return span ? markOf(span) : found;
    })
    .replace(SINCE, (found) => {
      const { from } = periodOf(marksIn(found)[0]);
      return from ? markOf({ from }) : found;
    })
    .replace(AFTER, (found, mark) => {
      const { to } = periodOf(mark);
      return to ? markOf({ from: addDays(to, 1) }) : found;
    })
    // How far back is for whoever answers: these are the days next to it.
    .replace(UP_TO, (found, word, mark) => {
      const { from, to } = periodOf(mark);
      const last = word === 'before' ? from && addDays(from, -1) : to;
      return last ? `${word} ${markOf({ from: addDays(last, 1 - FEW_DAYS), to: last })}` : found;
    });
  const periods = new Map(
    marksIn(text)
      .map(periodOf)
      .map((one) => [JSON.stringify(one), one]),
  );
  return { periods: [...periods.values()], rest: text.replace(MARKS, ' ') };
}
