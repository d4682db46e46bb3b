/**
 * Which days a figure covers, and what it is compared with. Screens, syncs, connector, chats and
 * briefings all reckon here, so that the same question has the same answer everywhere.
 */

import { addDays, type DayWindow, daysBetween } from './days.ts';

/**
 * So many of the newest days that are known, `Infinity` for all of them; as many that ended some days ago; or
 * those from one day on, up to another or the newest.
 */
export type Period = number | { days: number; ago: number } | { from: string; to?: string };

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

export type DailyFigure = Figure & {
  /** Every day that it covers; null is one that could not be read. */
  series: { date: string; value: number | null }[];
};

/**
 * How tools, routes and pages ask for a period; the last day alone goes with so many days, and so does how many
 * days before the newest one it is.
 */
export type PeriodQuery = { days?: number | undefined; ago?: number | undefined } & {
  [End in keyof DayWindow]?: string | undefined;
};

/** Of whichever days were told of last, not of certain ones. */
export const isOfNewestDays = ({ from, to, ago }: PeriodQuery): boolean => !from && !to && !ago;

/** A source that is further behind the newest one would hold back all the others. */
export const MAX_DAYS_BEHIND = 3;

/** One that is further behind has stopped: its days aren't those of the others. */
export const keepsUp = (to: string, newest: string): boolean =>
  addDays(to, MAX_DAYS_BEHIND) >= newest;

const earlier = (one: string, other: string) => (one < other ? one : other);
const later = (one: string, other: string) => (one > other ? one : other);

export const newestDays = ({ to }: DayWindow, days: number): DayWindow => ({
  from: addDays(to, 1 - days),
  to,
});

/** A period as far as it is known, or whole where nothing of it is. */
export function knownPartOf(known: DayWindow, period: Period): DayWindow {
  const asked = daysOf(known, period);
  return overlapOf(known, asked) ?? asked;
}

/** As many, directly before. */
export function daysBefore({ from, to }: DayWindow): DayWindow {
  const days = daysBetween(from, to).length;
  return { from: addDays(from, -days), to: addDays(from, -1) };
}

export function daysOf(known: DayWindow, period: Period): DayWindow {
  if (period === Infinity) return known;
  if (typeof period === 'number') return newestDays(known, period);
  if ('ago' in period)
    return newestDays({ ...known, to: addDays(known.to, -period.ago) }, period.days);
  return { from: period.from, to: period.to ?? later(period.from, known.to) };
}

export function periodOf({ days, ago, from, to }: PeriodQuery, otherwise = 30): Period {
  const asked = Math.max(Math.trunc(days ?? otherwise) || otherwise, 1);
  if (from) return { from, ...(to && { to }) };
  if (to) return newestDays({ from: to, to }, asked);
  return ago ? { days: asked, ago } : asked;
}

/** What has to be read for a figure and its change; null when there is nothing. */
export function daysToRead(known: DayWindow | null, period: Period): DayWindow | null {
  if (!known) return null;
  const window = daysOf(known, period);
  return overlapOf(known, { from: daysBefore(window).from, to: window.to });
}

/** From the first to the last of them all; null for none. */
export function spanOf(windows: readonly (DayWindow | null)[]): DayWindow | null {
  const [first, ...others] = windows.filter((window) => window !== null);
  if (!first) return null;
  return others.reduce(
    (span, { from, to }) => ({ from: earlier(span.from, from), to: later(span.to, to) }),
    first,
  );
}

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
 * left out, and whoever shows the figure names them. Of a period that ended earlier, `until` is the last day: what
 * has stopped since then knows it whole.
 */
export function commonDays<Name extends string>(
  sources: Readonly<Record<Name, DayWindow | null>>,
  until?: string,
): { known: DayWindow | null; leftOut: Name[] } {
  const all = (Object.entries(sources) as [Name, DayWindow | null][]).map(
    ([name, known]) =>
      [name, known && until ? overlapOf(known, { from: known.from, to: until }) : known] as const,
  );
  const newest = all.map(([, known]) => known?.to ?? '').reduce(later, '');
  const isCurrent = (known: DayWindow | null): known is DayWindow =>
    known !== null && keepsUp(known.to, newest);
  const [first = null, ...others] = all.map(([, known]) => known).filter(isCurrent);
  return {
    known: others.reduce((shared, known) => shared && overlapOf(shared, known), first),
    leftOut: all.filter(([, known]) => !isCurrent(known)).map(([name]) => name),
  };
}

/** Rows of one day add up; `unread` are days of which nobody has told. */
export function readingOf<Row extends { metric_date: string }>(
  known: DayWindow | null,
  rows: readonly Row[],
  valueIn: (row: Row) => number | null,
  unread: Iterable<string> = [],
): Reading {
  const days = new Map<string, number | null>();
  for (const day of unread) days.set(day, null);
  for (const row of rows) {
    const value = valueIn(row);
    if (value !== null) days.set(row.metric_date, (days.get(row.metric_date) ?? 0) + value);
  }
  return { known, days };
}

/**
 * What several sources tell together of the days that all of them know. A day that one of them could not tell
 * is unread: the others' share of it would look like a fall.
 */
export function addedUp(known: DayWindow | null, figures: readonly DailyFigure[]): Reading {
  const days = new Map<string, number | null>();
  for (const { date, value } of figures.flatMap(({ series }) => series)) {
    const others = days.get(date);
    days.set(date, others === null || value === null ? null : (others ?? 0) + value);
  }
  return { known, days };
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

export function dailyFigureOf(reading: Reading, period: Period): DailyFigure | null {
  const figure = figureOf(reading, period);
  return (
    figure && {
      ...figure,
      series: daysBetween(figure.from, figure.to).map((date) => {
        const value = reading.days.get(date);
        return { date, value: value === undefined ? 0 : value };
      }),
    }
  );
}

/** One day's values; null is what nobody has told, or not yet. */
export type DayRow<Name extends string> = { date: string } & Record<Name, number | null>;

/** Figures with days of their own, as one row a day from the first of them to the last. */
export function dailyRows<Name extends string>(
  figures: Readonly<Record<Name, DailyFigure | null>>,
): DayRow<Name>[] {
  const all = Object.entries(figures) as [Name, DailyFigure | null][];
  const span = spanOf(all.map(([, figure]) => figure));
  const rows = new Map(
    (span ? daysBetween(span.from, span.to) : []).map((date) => [
      date,
      { date, ...Object.fromEntries(all.map(([name]) => [name, null])) } as DayRow<Name>,
    ]),
  );
  for (const [name, figure] of all) {
    for (const { date, value } of figure?.series ?? []) {
      Object.assign(rows.get(date) ?? {}, { [name]: value });
    }
  }
  return [...rows.values()];
}

/** How much of one for each of another, over the newest days that both know; null without any. */
export function rateOf(part: Reading, whole: Reading, period: Period): number | null {
  const [one, other] = [readableDays(part), readableDays(whole)];
  const known = one && other && overlapOf(one, other);
  const window = known && overlapOf(known, daysOf(known, period));
  let [parts, wholes] = [0, 0];
  for (const day of window ? daysBetween(window.from, window.to) : []) {
    const [some, all] = [part.days.get(day), whole.days.get(day)];
    if (some === null || all === null) continue;
    parts += some ?? 0;
    wholes += all ?? 0;
  }
  return wholes > 0 ? parts / wholes : null;
}

const readingOfFigure = (figure: DailyFigure | null): Reading => ({
  known: figure,
  days: new Map(figure?.series.map(({ date, value }) => [date, value])),
});

/** The same of two figures, over the days that both cover. */
export const rateOfFigures = (part: DailyFigure | null, whole: DailyFigure | null) =>
  rateOf(readingOfFigure(part), readingOfFigure(whole), Infinity);

/** "5 of 7 days"; null for a figure that covers all that was asked for. */
export const coverageInWords = ({ days, asked }: Pick<Figure, 'days' | 'asked'>): string | null =>
  days < asked ? `${days} of ${asked} days` : null;
