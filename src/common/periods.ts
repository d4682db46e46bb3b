/**
 * Which days a figure covers, and what it is compared with. Screens, syncs, connector, chats and
 * briefings all reckon here, so that the same question has the same answer everywhere.
 */

import { addDays, type DayWindow, daysBetween } from './days.ts';

/** So many of the newest days that are known, or those of a window. */
export type Period = number | DayWindow;

/** What one source tells of one figure. */
export type Reading = {
  /** From the first day that the source has told of to its newest complete one; null before any sync. */
  known: DayWindow | null;
  /** Null is a day that could not be read; on one that isn't here nothing happened. */
  days: ReadonlyMap<string, number | null>;
};

/** Its days are those that it covers, gaps among them. */
export type Figure = DayWindow & {
  /** Null when none of its days is known. */
  value: number | null;
  /** How many days it adds up, of how many that were asked for. */
  days: number;
  asked: number;
  /** In per cent, against as many days directly before. Null unless both periods are known whole. */
  change: number | null;
};

/** A source that is further behind the newest one would hold back all the others. */
const MAX_DAYS_BEHIND = 3;

const earlier = (one: string, other: string) => (one < other ? one : other);
const later = (one: string, other: string) => (one > other ? one : other);

export const newestDays = ({ to }: DayWindow, days: number): DayWindow => ({
  from: addDays(to, 1 - days),
  to,
});

/** As many, directly before. */
export function daysBefore({ from, to }: DayWindow): DayWindow {
  const days = daysBetween(from, to).length;
  return { from: addDays(from, -days), to: addDays(from, -1) };
}

export const daysOf = (known: DayWindow, period: Period): DayWindow =>
  typeof period === 'number' ? newestDays(known, period) : period;

/** Null when they have no day in common. */
export function overlapOf(one: DayWindow, other: DayWindow): DayWindow | null {
  const shared = { from: later(one.from, other.from), to: earlier(one.to, other.to) };
  return shared.from <= shared.to ? shared : null;
}

/** In per cent; null where there is nothing to compare with. */
export const changeOf = (before: number | null, now: number | null): number | null =>
  before !== null && before > 0 && now !== null ? (now / before - 1) * 100 : null;

/**
 * The days that all sources know, for what adds them up or divides them. Those that lag too far behind are
 * left out, and whoever shows the figure names them.
 */
export function commonDays<Name extends string>(
  sources: Readonly<Record<Name, DayWindow | null>>,
): { known: DayWindow | null; leftOut: Name[] } {
  const all = Object.entries(sources) as [Name, DayWindow | null][];
  const newest = all.map(([, known]) => known?.to ?? '').reduce(later, '');
  const isCurrent = (known: DayWindow | null): known is DayWindow =>
    known !== null && addDays(known.to, MAX_DAYS_BEHIND) >= newest;
  const [first = null, ...others] = all.map(([, known]) => known).filter(isCurrent);
  return {
    known: others.reduce((shared, known) => shared && overlapOf(shared, known), first),
    leftOut: all.filter(([, known]) => !isCurrent(known)).map(([name]) => name),
  };
}

/** A newest day that could not be read is none: periods end before it. */
function readableDays({ known, days }: Reading): DayWindow | null {
  if (!known) return null;
  let { to } = known;
  while (to >= known.from && days.get(to) === null) to = addDays(to, -1);
  return to >= known.from ? { from: known.from, to } : null;
}

function sumIn(days: Reading['days'], window: DayWindow): { value: number | null; days: number } {
  const told = daysBetween(window.from, window.to).flatMap((day) => {
    const value = days.get(day);
    return value === null ? [] : [value ?? 0];
  });
  const value = told.reduce((sum, one) => sum + one, 0);
  return { value: told.length > 0 ? value : null, days: told.length };
}

/** The sum of a period. Null when its source has told nothing, or nothing of these days. */
export function figureOf(reading: Reading, period: Period): Figure | null {
  const known = readableDays(reading);
  if (!known) return null;
  const wanted = daysOf(known, period);
  const covered = overlapOf(known, wanted);
  if (!covered) return null;
  const asked = daysBetween(wanted.from, wanted.to).length;
  const now = sumIn(reading.days, covered);
  const before = daysBefore(wanted);
  const isWhole = now.days === asked && before.from >= known.from;
  const past = isWhole ? sumIn(reading.days, before) : null;
  return {
    ...covered,
    ...now,
    asked,
    change: past?.days === asked ? changeOf(past.value, now.value) : null,
  };
}

/** "5 of 7 days"; null for a figure that covers all that was asked for. */
export const coverageInWords = ({ days, asked }: Pick<Figure, 'days' | 'asked'>): string | null =>
  days < asked ? `${days} of ${asked} days` : null;
