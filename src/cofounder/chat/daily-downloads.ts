/** An app's downloads and store traffic day by day, from two reports that don't reach equally far. */

import { appStoreFigures } from '#common/app-store-figures.ts';
import { type MissingDays, missingDaysIn, missingDaysInWords } from '#common/missing-days.ts';
import { type DayRow, dailyRows, type Period, spanOf } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';
import { type AppOfUser, readAppStoreDays } from '../figures/app-store-days.ts';
import { toldFigure } from './tool-figures.ts';

type Name = 'downloads' | 'impressions' | 'pageViews';

export type DailyDownloadsReport = {
  appId: string;
  sources: Record<Name, string>;
  totals: Record<Name, ReturnType<typeof toldFigure>> & {
    /** That of all visitors, wherever they came from. */
    conversionPct: number | null;
  };
  /** Newest first. */
  series: DayRow<Name>[];
  note?: string;
};

const SOURCES = {
  downloads: 'App Store Connect Sales reports: first-time downloads from all sources',
  impressions: 'App Store Connect Analytics: unique impressions from search and browse',
  pageViews: 'App Store Connect Analytics: unique product page views from search and browse',
};

export async function readDailyDownloads(
  app: AppOfUser,
  period: Period,
): Promise<DailyDownloadsReport> {
  const days = await readAppStoreDays(app, period);
  const figures = appStoreFigures(days, period);
  const { downloads, impressions, page_views: pageViews, conversion_rate: conversion } = figures;
  const note = [
    downloads
      ? ''
      : 'No Sales reports of these days are here, so downloads are unknown (not zero).',
    impressions
      ? ''
      : 'No Analytics reports of these days are here, so impressions and page views are unknown.',
    downloads && impressions && downloads.to !== impressions.to
      ? `Sales data runs to ${downloads.to}, Analytics to ${impressions.to}; a day that one of them lacks is null, not zero.`
      : '',
    noteOnMissingDays(missingDaysIn(days.missing, spanOf([downloads, impressions]))),
  ]
    .filter(Boolean)
    .join(' ');
  return {
    appId: app.appId,
    sources: SOURCES,
    totals: {
      downloads: toldFigure(downloads),
      impressions: toldFigure(impressions),
      pageViews: toldFigure(pageViews),
      conversionPct: conversion && rounded(conversion * 100, 2),
    },
    series: dailyRows({ downloads, impressions, pageViews }).reverse(),
    ...(note && { note }),
  };
}

/** Empty when nothing is missing. */
export function noteOnMissingDays(missing: readonly MissingDays[]): string {
  if (missing.length === 0) return '';
  return `${missingDaysInWords(missing)} by the last sync. The totals are without these days: say so wherever you give them.`;
}
