/**
 * The days of a Google Play app. Three reports know different figures of a day and come at different
 * times; screens and the co-founder put them together in the same way.
 */

import { meanOfKnown } from './figures.ts';
import type { MissingDays } from './missing-days.ts';

/** Null is what could not be read; of rates and users also what nobody measured. */
export type GooglePlayDay = {
  metric_date: string;
  installs: number | null;
  listing_visitors: number | null;
  listing_acquisitions: number | null;
  uninstalls: number | null;
  mau: number | null;
  crash_rate: number | null;
  anr_rate: number | null;
  distinct_users: number | null;
};

export type GooglePlayTotals = {
  installs: number;
  listing_visitors: number;
  listing_acquisitions: number;
  conversion_rate: number;
  uninstalls: number;
  mau: number | null;
  avg_daily_users: number;
  avg_crash_rate: number | null;
  avg_anr_rate: number | null;
};

type OfDay<Figures> = Figures & { metric_date: string };

type Reports = {
  statistics: readonly OfDay<
    Pick<GooglePlayDay, 'installs' | 'uninstalls' | 'mau' | 'crash_rate' | 'anr_rate'>
  >[];
  listing: readonly OfDay<{ visitors: number | null; acquisitions: number | null }>[];
  vitals: readonly OfDay<Pick<GooglePlayDay, 'crash_rate' | 'anr_rate' | 'distinct_users'>>[];
  missing: readonly MissingDays[];
};

/** Of what each table tells, what is a count: rates that nobody knows are null anyway. */
const COUNTS_OF = {
  google_play_daily_metrics: ['installs', 'uninstalls'],
  google_play_store_performance_daily: ['listing_visitors', 'listing_acquisitions'],
} as const;

/** Reports say installs in different columns, by their kind and age; the first that is there counts. */
export const PLAY_INSTALLS = [
  'installs',
  'daily_device_installs',
  'device_acquisitions',
  'daily_user_installs',
  'user_acquisitions',
] as const;

/** Whose missing days matter. */
export const GOOGLE_PLAY_DAY_TABLES = [...Object.keys(COUNTS_OF), 'google_play_vitals_daily'];

const EMPTY_DAY: GooglePlayDay = {
  metric_date: '',
  installs: 0,
  listing_visitors: 0,
  listing_acquisitions: 0,
  uninstalls: 0,
  mau: null,
  crash_rate: null,
  anr_rate: null,
  distinct_users: null,
};

/** Oldest first. */
export function googlePlayDays({ statistics, listing, vitals, missing }: Reports): GooglePlayDay[] {
  const days = new Map<string, GooglePlayDay>();
  const at = (day: string) =>
    days.getOrInsertComputed(day, () => ({ ...EMPTY_DAY, metric_date: day }));

  for (const row of statistics) Object.assign(at(row.metric_date), row);
  for (const row of listing) {
    const day = at(row.metric_date);
    day.listing_visitors = row.visitors;
    day.listing_acquisitions = row.acquisitions;
    // Installs come days later.
    if (day.installs === 0) day.installs = row.acquisitions;
  }
  // The reporting interface measures rates better than the report files do.
  for (const row of vitals) {
    const day = at(row.metric_date);
    day.crash_rate = row.crash_rate ?? day.crash_rate;
    day.anr_rate = row.anr_rate ?? day.anr_rate;
    day.distinct_users = row.distinct_users ?? day.distinct_users;
  }
  for (const [table, names] of Object.entries(COUNTS_OF)) {
    for (const unread of missing.find((one) => one.table === table)?.days ?? []) {
      const day = at(unread);
      for (const name of names) day[name] ||= null;
    }
  }
  return [...days.values()].sort((a, b) => (a.metric_date < b.metric_date ? -1 : 1));
}

export function googlePlayTotals(days: readonly GooglePlayDay[]): GooglePlayTotals {
  const sum = (name: 'installs' | 'listing_visitors' | 'listing_acquisitions' | 'uninstalls') =>
    days.reduce((total, day) => total + (day[name] ?? 0), 0);
  const visitors = sum('listing_visitors');
  const acquisitions = sum('listing_acquisitions');
  return {
    installs: sum('installs') || acquisitions,
    listing_visitors: visitors,
    listing_acquisitions: acquisitions,
    conversion_rate: visitors > 0 ? Math.min(acquisitions / visitors, 1) : 0,
    uninstalls: sum('uninstalls'),
    mau: days.findLast((day) => day.mau !== null)?.mau ?? null,
    avg_daily_users: Math.round(meanOfKnown(days.map((day) => day.distinct_users)) ?? 0),
    avg_crash_rate: meanOfKnown(days.map((day) => day.crash_rate)),
    avg_anr_rate: meanOfKnown(days.map((day) => day.anr_rate)),
  };
}
