/** An app's downloads and store traffic day by day, from two reports that don't reach equally far. */

import { sumOfKnown } from '#common/figures.ts';
import { storeConversion } from '#common/known-days.ts';
import { type MissingDays, missingDaysInWords } from '#common/missing-days.ts';
import { rounded } from '#common/rounded.ts';
import { isAscAcquisitionSource } from '#integrations/app-store-connect/sales-reports.ts';

type SalesDay = { metric_date: string; downloads: number | null };
type AnalyticsDay = {
  metric_date: string;
  source: string;
  impressions_unique: number | null;
  page_views_unique: number | null;
};

/** A figure that its report lacks is null, never 0. */
type DayFigures = {
  downloads: number | null;
  impressions: number | null;
  pageViews: number | null;
};

export type DailyDownloadsReport = {
  appId: string;
  window: string;
  sources: Record<keyof DayFigures, string>;
  /** The conversion is that of all visitors, wherever they came from. */
  totals: DayFigures & { conversionPct: number | null };
  /** Newest first. */
  series: ({ date: string } & DayFigures)[];
  note?: string;
};

const SOURCES = {
  downloads: 'App Store Connect Sales reports: first-time downloads from all sources',
  impressions: 'App Store Connect Analytics: unique impressions from search and browse',
  pageViews: 'App Store Connect Analytics: unique product page views from search and browse',
};

export function buildDailyDownloadsReport({
  appId,
  days,
  sales,
  analytics,
  missing,
}: {
  appId: string;
  days: number;
  sales: readonly SalesDay[];
  /** One a day and source. */
  analytics: readonly AnalyticsDay[];
  missing: readonly MissingDays[];
}): DailyDownloadsReport {
  const downloads = sumsByDay(sales.map((row) => [row.metric_date, row.downloads]));
  const own = analytics.filter(({ source }) => isAscAcquisitionSource(source));
  const impressions = sumsByDay(own.map((row) => [row.metric_date, row.impressions_unique]));
  const pageViews = sumsByDay(own.map((row) => [row.metric_date, row.page_views_unique]));
  const allPageViews = sumsByDay(analytics.map((row) => [row.metric_date, row.page_views_unique]));
  const dates = new Set([...downloads.keys(), ...impressions.keys(), ...pageViews.keys()]);
  const series = [...dates]
    .sort()
    .reverse()
    .map((date) => ({
      date,
      downloads: downloads.get(date) ?? null,
      impressions: impressions.get(date) ?? null,
      pageViews: pageViews.get(date) ?? null,
    }));
  const conversion = storeConversion(
    series.map(({ date, downloads }) => [downloads, allPageViews.get(date) ?? null]),
  );
  const note = [
    noteOn(
      series.find((day) => day.downloads !== null)?.date,
      series.find((day) => day.impressions !== null || day.pageViews !== null)?.date,
    ),
    noteOnMissingDays(missing),
  ]
    .filter(Boolean)
    .join(' ');
  return {
    appId,
    window: `${days}d`,
    sources: SOURCES,
    totals: {
      downloads: sumOfKnown([...downloads.values()]),
      impressions: sumOfKnown([...impressions.values()]),
      pageViews: sumOfKnown([...pageViews.values()]),
      conversionPct: conversion && rounded(conversion * 100, 2),
    },
    series,
    ...(note && { note }),
  };
}

function sumsByDay(rows: readonly [day: string, value: number | null][]): Map<string, number> {
  const sums = new Map<string, number>();
  for (const [day, value] of rows) {
    if (value !== null) sums.set(day, (sums.get(day) ?? 0) + value);
  }
  return sums;
}

function noteOn(lastSales: string | undefined, lastTraffic: string | undefined): string {
  if (lastSales && lastTraffic) {
    return lastSales === lastTraffic
      ? ''
      : `Sales data runs to ${lastSales}, Analytics to ${lastTraffic}; a day missing from one source is null, not zero.`;
  }
  return [
    lastSales ? '' : 'No Sales download rows in this window, so downloads are unknown (not zero).',
    lastTraffic
      ? ''
      : 'No Analytics traffic rows in this window, so impressions and page views are unknown.',
  ]
    .filter(Boolean)
    .join(' ');
}

/** Empty when nothing is missing. */
export function noteOnMissingDays(missing: readonly MissingDays[]): string {
  if (missing.length === 0) return '';
  return `${missingDaysInWords(missing)} by the last sync. The totals are without these days: say so wherever you give them.`;
}
