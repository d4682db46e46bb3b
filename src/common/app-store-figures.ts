/** What an App Store app did over a period, from the rows of whichever database has them. */

import type { DayWindow } from './days.ts';
import type { MissingDays } from './missing-days.ts';
import { type DailyFigure, dailyFigureOf, type Period, rateOf, readingOf } from './periods.ts';

export const APP_STORE_DAY_TABLES = ['asc_daily_metrics', 'asc_analytics_daily_metrics'] as const;

export type AppStoreDays = {
  /** Visits are told days later than sales. */
  known: Record<'sales' | 'visits', DayWindow | null>;
  /** Proceeds: what Apple pays of each sale. */
  sales: readonly { metric_date: string; downloads: number | null; revenue: number | null }[];
  visits: readonly ({ metric_date: string } & Record<
    /** From search and browse alone, as new customers come, and from everywhere, as downloads do. */
    'impressions' | 'page_views' | 'all_impressions' | 'all_page_views',
    number | null
  >)[];
  missing: readonly MissingDays[];
};

export type AppStoreFigures = Record<
  'downloads' | 'proceeds' | 'impressions' | 'page_views',
  DailyFigure | null
> & {
  /** Downloads for each view of the product page, at most 1. */
  conversion_rate: number | null;
  proceeds_per_impression: number | null;
};

export function appStoreFigures(
  { known, sales, visits, missing }: AppStoreDays,
  period: Period,
): AppStoreFigures {
  const unread = (table: string) => missing.find((one) => one.table === table)?.days;
  const sold = (name: 'downloads' | 'revenue') =>
    readingOf(known.sales, sales, (row) => row[name], unread('asc_daily_metrics'));
  const seen = (name: Exclude<keyof (typeof visits)[number], 'metric_date'>) =>
    readingOf(known.visits, visits, (row) => row[name], unread('asc_analytics_daily_metrics'));
  const [downloads, proceeds] = [sold('downloads'), sold('revenue')];
  const conversion = rateOf(downloads, seen('all_page_views'), period);
  return {
    downloads: dailyFigureOf(downloads, period),
    proceeds: dailyFigureOf(proceeds, period),
    impressions: dailyFigureOf(seen('impressions'), period),
    page_views: dailyFigureOf(seen('page_views'), period),
    conversion_rate: conversion && Math.min(conversion, 1),
    proceeds_per_impression: rateOf(proceeds, seen('all_impressions'), period),
  };
}
