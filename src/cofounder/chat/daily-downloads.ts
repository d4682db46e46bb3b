/** An app's downloads and store traffic day by day, from two reports that don't reach equally far. */

import { allRows } from '#common/all-rows.ts';
import { appStoreFigures } from '#common/app-store-figures.ts';
import { type MissingDays, missingDaysIn, missingDaysInWords } from '#common/missing-days.ts';
import { type DayRow, dailyRows, daysToRead, type Period, spanOf } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import { supabase } from '#server/database/client.ts';
import { knownDaysIn } from '#server/known-days.ts';
import { readMissingDays } from '#server/missing-days.ts';
import { loadAppsOfUser } from '#server/owner-apps.ts';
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

/** Each App Store app in a line, the largest first: dozens of reports by day would be too much to read. */
export async function readDownloadsByApp(
  { userId, appIds }: { userId: string; appIds?: readonly string[] | null | undefined },
  period: Period,
) {
  const table = 'asc_daily_metrics';
  const known = await knownDaysIn(table, { user_id: userId });
  const days = daysToRead(known, period);
  if (!days) return { apps: [], note: 'No Sales reports are here, so downloads are unknown.' };
  const [rows, missing, owned] = await Promise.all([
    allRows((from, to) =>
      supabase
        .from(table)
        .select('app_apple_id, metric_date, downloads, revenue')
        .eq('user_id', userId)
        .gte('metric_date', days.from)
        .lte('metric_date', days.to)
        .order('metric_date')
        .order('app_apple_id')
        .range(from, to),
    ),
    readMissingDays({ userId, appId: '', tables: [table], ...days }),
    loadAppsOfUser(userId),
  ]);
  const figuresOf = (sales: typeof rows) =>
    appStoreFigures({ known: { sales: known, visits: null }, sales, visits: [], missing }, period);
  const inStore = owned.filter(
    (app) => parseStorePlatform(app.platform) === 'apple' && (appIds?.includes(app.app_id) ?? true),
  );
  const apps = inStore.flatMap((app) => {
    const appId = app.store_app_id ?? app.app_id;
    const sales = rows.filter((row) => row.app_apple_id === appId);
    if (sales.length === 0) return [];
    const { downloads, proceeds } = figuresOf(sales);
    return {
      appId,
      appName: app.app_name,
      downloads: downloads?.value ?? null,
      downloadsChangePct: roundedOrNull(downloads?.change),
      proceedsUsd: roundedOrNull(proceeds?.value, 2),
      proceedsChangePct: roundedOrNull(proceeds?.change),
    };
  });
  const told = new Set(apps.map(({ appId }) => appId));
  const { downloads, proceeds } = figuresOf(rows.filter((row) => told.has(row.app_apple_id)));
  const note = noteOnMissingDays(missingDaysIn(missing, downloads));
  return {
    sources: 'App Store Connect Sales reports: first-time downloads, and what Apple pays',
    totals: { downloads: toldFigure(downloads), proceedsUsd: toldFigure(proceeds, 2) },
    apps: apps.sort((one, other) => (other.downloads ?? 0) - (one.downloads ?? 0)),
    ...(note && { note }),
  };
}

const roundedOrNull = (value: number | null | undefined, decimals = 1) =>
  value == null ? null : rounded(value, decimals);

/** Empty when nothing is missing. */
export function noteOnMissingDays(missing: readonly MissingDays[]): string {
  if (missing.length === 0) return '';
  return `${missingDaysInWords(missing)} by the last sync. The totals are without these days: say so wherever you give them.`;
}
