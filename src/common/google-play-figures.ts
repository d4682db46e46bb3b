/** What an app did on Google Play over a period, from the rows of whichever database has them. */

import type { DayWindow } from './days.ts';
import { meanOfKnown } from './figures.ts';
import type { MissingDays } from './missing-days.ts';
import {
  type DailyFigure,
  dailyFigureOf,
  daysOf,
  type Period,
  rateOf,
  readingOf,
} from './periods.ts';

/** Reports say installs in different columns, by their kind and age; the first that is there counts. */
export const PLAY_INSTALLS = [
  'installs',
  'daily_device_installs',
  'device_acquisitions',
  'daily_user_installs',
  'user_acquisitions',
] as const;

/** As days that lack them are noted: one report has the sales of all apps. */
export const PLAY_SALES = 'google_play_sales';

/** Whose missing days matter. */
export const GOOGLE_PLAY_DAY_TABLES = [
  'google_play_daily_metrics',
  'google_play_store_performance_daily',
  'google_play_vitals_daily',
  PLAY_SALES,
] as const;

export type GooglePlayDays = {
  /** Each report comes at a time of its own. */
  known: Record<'installs' | 'listing' | 'vitals' | 'sales', DayWindow | null>;
  statistics: readonly ({ metric_date: string } & Record<
    'installs' | 'uninstalls' | 'revenue' | 'subscription_revenue',
    number | null
  >)[];
  listing: readonly ({ metric_date: string } & Record<
    'visitors' | 'acquisitions',
    number | null
  >)[];
  vitals: readonly ({ metric_date: string } & Record<Vital, number | null>)[];
  missing: readonly MissingDays[];
};

type Vital = 'crash_rate' | 'anr_rate' | 'distinct_users';

export type GooglePlayFigures = Record<
  | 'installs'
  | 'uninstalls'
  | 'listing_visitors'
  | 'listing_acquisitions'
  | 'revenue'
  | 'subscription_revenue',
  DailyFigure | null
> & {
  revenue_per_install: number | null;
  /** Of those who saw the listing; at most 1. */
  conversion_rate: number | null;
  /** A day's average, as the rates below. */
  daily_users: number | null;
  crash_rate: number | null;
  anr_rate: number | null;
};

export function googlePlayFigures(
  { known, statistics, listing, vitals, missing }: GooglePlayDays,
  period: Period,
): GooglePlayFigures {
  const unread = (table: (typeof GOOGLE_PLAY_DAY_TABLES)[number]) =>
    missing.find((one) => one.table === table)?.days;
  const counted = (name: 'installs' | 'uninstalls') =>
    readingOf(known.installs, statistics, (row) => row[name], unread('google_play_daily_metrics'));
  const seen = (name: 'visitors' | 'acquisitions') =>
    readingOf(
      known.listing,
      listing,
      (row) => row[name],
      unread('google_play_store_performance_daily'),
    );
  const paid = (name: 'revenue' | 'subscription_revenue') =>
    readingOf(known.sales, statistics, (row) => row[name], unread(PLAY_SALES));
  const [visitors, acquisitions] = [seen('visitors'), seen('acquisitions')];
  const measured = known.vitals && daysOf(known.vitals, period);
  // A day without a rate isn't one without a crash.
  const average = (name: Vital) =>
    meanOfKnown(
      vitals
        .filter(
          (day) => measured && day.metric_date >= measured.from && day.metric_date <= measured.to,
        )
        .map((day) => day[name]),
    );
  const conversion = rateOf(acquisitions, visitors, period);
  return {
    installs: dailyFigureOf(counted('installs'), period),
    uninstalls: dailyFigureOf(counted('uninstalls'), period),
    listing_visitors: dailyFigureOf(visitors, period),
    listing_acquisitions: dailyFigureOf(acquisitions, period),
    revenue: dailyFigureOf(paid('revenue'), period),
    subscription_revenue: dailyFigureOf(paid('subscription_revenue'), period),
    revenue_per_install: rateOf(paid('revenue'), counted('installs'), period),
    conversion_rate: conversion && Math.min(conversion, 1),
    daily_users: average('distinct_users'),
    crash_rate: average('crash_rate'),
    anr_rate: average('anr_rate'),
  };
}
