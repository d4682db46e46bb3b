/** An app's downloads and store traffic day by day, from two reports that don't reach equally far. */

import { rounded } from '#common/rounded.ts';

export type SalesDay = { metric_date: string; downloads: number | null };
export type AnalyticsDay = {
  metric_date: string;
  impressions_total: number | null;
  page_views_total: number | null;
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
  totals: DayFigures & { conversionPct: number | null };
  /** Newest first. */
  series: ({ date: string } & DayFigures)[];
  note?: string;
};

const SOURCES = {
  downloads: 'App Store Connect Sales reports: first-time downloads from all sources',
  impressions: 'App Store Connect Analytics: impressions',
  pageViews: 'App Store Connect Analytics: product page views',
};

export function buildDailyDownloadsReport({
  appId,
  days,
  sales,
  analytics,
}: {
  appId: string;
  days: number;
  sales: readonly SalesDay[];
  analytics: readonly AnalyticsDay[];
}): DailyDownloadsReport {
  const downloads = sumsByDay(sales.map((row) => [row.metric_date, row.downloads]));
  const impressions = sumsByDay(analytics.map((row) => [row.metric_date, row.impressions_total]));
  const pageViews = sumsByDay(analytics.map((row) => [row.metric_date, row.page_views_total]));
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
  const note = noteOn(
    series.find((day) => day.downloads !== null)?.date,
    series.find((day) => day.impressions !== null || day.pageViews !== null)?.date,
  );
  return {
    appId,
    window: `${days}d`,
    sources: SOURCES,
    totals: {
      downloads: total(downloads.values()),
      impressions: total(impressions.values()),
      pageViews: total(pageViews.values()),
      conversionPct: conversionOf(series),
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

function total(values: Iterable<number>): number | null {
  const list = [...values];
  return list.length > 0 ? list.reduce((sum, value) => sum + value, 0) : null;
}

/** Only days that both reports know: a day without downloads would look like one that sold nothing. */
function conversionOf(series: readonly DayFigures[]): number | null {
  const known = series.filter((day) => day.downloads !== null && day.pageViews !== null);
  const downloads = known.reduce((sum, day) => sum + (day.downloads ?? 0), 0);
  const pageViews = known.reduce((sum, day) => sum + (day.pageViews ?? 0), 0);
  return pageViews > 0 ? rounded((downloads / pageViews) * 100, 2) : null;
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
