/** How the store overviews work out and write their figures. */

import type { StoreAnalyticsPayload } from '#bridge/local-data.ts';
import { type DayWindow, daysBetween, isoDay } from '#common/days.ts';
import type { KpiDelta } from '#renderer/ui/card-primitives.tsx';

type Day<Key extends string> = { metric_date: string } & Record<Key, unknown>;

/** Null is what no report has told, or not yet. */
export type DailyFigures<Key extends string> = { metric_date: string } & Record<Key, number | null>;

/** Figures that come together, and those that are there before them. */
type LateReport<Key extends string> = { figures: readonly Key[]; after: readonly Key[] };

/**
 * A row for every day from the first to the last. The stores leave out days on which nothing happened.
 * Their reports come at different times: what one lacks on the newest days, while an earlier one tells of
 * customers, isn't nought but unknown.
 */
export function dailyFigures<Key extends string>(
  series: readonly Day<Key>[],
  keys: readonly Key[],
  lateReports: readonly LateReport<Key>[],
): DailyFigures<Key>[] {
  const [first, last] = [series[0], series.at(-1)];
  if (!first || !last) return [];
  const rows = new Map(series.map((day) => [day.metric_date, day]));
  const days = daysBetween(first.metric_date, last.metric_date).map((metric_date) => {
    const row = rows.get(metric_date);
    const figures = keys.map((key) => [key, row?.[key] === null ? null : Number(row?.[key]) || 0]);
    return { metric_date, ...Object.fromEntries(figures) } as DailyFigures<Key>;
  });
  for (const { figures, after } of lateReports) {
    const isThere = (day: DailyFigures<Key>) =>
      figures.some((key) => day[key]) || !after.some((key) => day[key]);
    for (const day of days.slice(days.findLastIndex(isThere) + 1)) {
      Object.assign(day, Object.fromEntries(figures.map((key) => [key, null])));
    }
  }
  return days;
}

/** The channels add up to more visits than are shown as a whole. */
export const sourceNote = (key: string) =>
  key === 'impressions' || key === 'page_views' ? ' from search and browse' : '';

/** Also where figures of other apps or days are there. */
export const hasNoFigures = (data: { cacheAvailable: boolean; series: readonly unknown[] }) =>
  !data.cacheAvailable || data.series.length === 0;

const SALES = ['downloads', 'proceeds'] as const;
const VISITS = ['impressions', 'page_views'] as const;
const STORE_KEYS = [...SALES, ...VISITS] as const;

/** Visits are reported a day or two after sales. */
const LATE_VISITS = [{ figures: VISITS, after: SALES }] as const;

export const storeDays = (series: StoreAnalyticsPayload['series']) =>
  dailyFigures(series, STORE_KEYS, LATE_VISITS);

/** What a day brings on average, of those that are known; null without any. */
function dayAverage<Key extends string>(days: readonly Day<Key>[], key: Key): number | null {
  const known = days.filter((day) => day[key] !== null);
  const sum = known.reduce((total, day) => total + (Number(day[key]) || 0), 0);
  return known.length > 0 ? sum / known.length : null;
}

/**
 * In per cent; null when there is nothing to compare with. The newest days come late, so it is a day's
 * average that counts.
 */
function changeOf<Key extends string>(
  before: readonly Day<Key>[],
  after: readonly Day<Key>[],
  key: Key,
): number | null {
  const [old, now] = [dayAverage(before, key), dayAverage(after, key)];
  return old && now !== null ? (now / old - 1) * 100 : null;
}

/** Stands wherever such a change is shown. */
export const HALVES_COMPARED = 'The arrow compares the second half of the period with the first.';

/** From the first to the second half of the window. */
export function calcSumChange<Key extends string>(
  days: readonly Day<Key>[],
  key: Key,
  { from, to }: DayWindow,
): number | null {
  const split = isoDay((Date.parse(from) + Date.parse(to)) / 2);
  const { before = [], after = [] } = Object.groupBy(days, ({ metric_date }) =>
    metric_date < split ? 'before' : 'after',
  );
  return changeOf(before, after, key);
}

type StorePeriod = Pick<StoreAnalyticsPayload, 'from' | 'series' | 'known_from'>;
type StoreKey = (typeof SALES)[number] | (typeof VISITS)[number];

/** From the period's own first day: an app that wasn't out yet had nothing. */
const wholePeriod = ({ from, series }: StorePeriod) =>
  dailyFigures(
    [{ metric_date: from, downloads: 0, proceeds: 0, impressions: 0, page_views: 0 }, ...series],
    STORE_KEYS,
    LATE_VISITS,
  );

/** From the whole period before, which must have been synced from its first day on. */
export function periodChange(
  period: StorePeriod,
  before: StorePeriod | undefined,
  key: StoreKey,
): number | null {
  if (!before?.known_from || before.known_from > before.from) return null;
  return changeOf(wholePeriod(before), wholePeriod(period), key);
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

const monthAndDay = new Intl.DateTimeFormat('en-US', { month: 'short', day: 'numeric' });

/** "Mar 4" for a day of the store. */
export const shortDay = (day: string): string => monthAndDay.format(new Date(`${day}T00:00:00`));
