/** One app's store figures for a window of days, whichever store it is in. */

import type { DayWindow, StoreAnalyticsPayload } from '#bridge/local-data.ts';
import { isoDaysAgo } from '#common/days.ts';
import { ASC_ACQUISITION_SOURCES } from '#integrations/app-store-connect/sales-reports.ts';
import { readStore, type StoreReader, windowOf } from './store-reader.ts';

/** Browsing and searching are how new customers come; other sources would count them twice. */
const ACQUISITION_SOURCES = ASC_ACQUISITION_SOURCES.map((source) => `'${source}'`).join(', ');

/** Play reports say installs in different columns, by kind of report and age. */
export const PLAY_INSTALLS = 'COALESCE(installs, daily_device_installs, device_acquisitions, 0)';

type StoreDayPoint = StoreAnalyticsPayload['series'][number];
type Measures = Partial<Omit<StoreDayPoint, 'metric_date'>>;
type Query = { appId?: string; from?: string; to?: string };

export function getStoreAnalyticsPayload(query: Query): StoreAnalyticsPayload {
  const appId = query.appId ?? '';
  const window = windowOf(query);
  const empty = payloadOf({ appId, ...window }, [], [], []);
  if (!appId) return empty;
  const range = { appId, ...window };
  return (
    readStore('app_store_connect', (store) => readAscStoreAnalyticsPayload(store, range)) ??
    readStore('google_play', (store) => readGooglePlayStoreAnalyticsPayload(store, range)) ??
    empty
  );
}

/** Null for an app that the App Store tables have never seen, on any day. */
function readAscStoreAnalyticsPayload(
  store: StoreReader,
  query: DayWindow & { appId: string },
): StoreAnalyticsPayload | null {
  const { appId, from, to } = query;
  const isKnown = ['asc_daily_metrics', 'asc_analytics_daily_metrics'].some(
    (table) =>
      store.has(table) && store.get(`SELECT 1 FROM ${table} WHERE app_apple_id = ?`, appId),
  );
  if (!isKnown) return null;
  const inWindow = 'WHERE app_apple_id = ? AND metric_date BETWEEN ? AND ?';
  const days = new DayPoints();
  if (store.has('asc_daily_metrics')) {
    days.addAll(
      store.all(
        `SELECT metric_date, downloads, revenue AS proceeds, subscriptions, trials, iap_count
         FROM asc_daily_metrics ${inWindow}`,
        appId,
        from,
        to,
      ),
    );
  }
  const hasSources = store.has('asc_analytics_source_metrics');
  if (store.has('asc_analytics_daily_metrics')) {
    const table = hasSources
      ? `asc_analytics_source_metrics ${inWindow} AND source IN (${ACQUISITION_SOURCES})`
      : `asc_analytics_daily_metrics ${inWindow}`;
    days.addAll(
      store.all(
        `SELECT metric_date, impressions_unique AS impressions, page_views_unique AS page_views
         FROM ${table}`,
        appId,
        from,
        to,
      ),
    );
  }
  const countries = store.has('asc_country_metrics')
    ? store.all<StoreAnalyticsPayload['countries'][number]>(
        `SELECT country, SUM(downloads) AS downloads, SUM(revenue) AS proceeds
         FROM asc_country_metrics ${inWindow} GROUP BY country ORDER BY downloads DESC`,
        appId,
        from,
        to,
      )
    : [];
  const sources = hasSources
    ? store.all<StoreAnalyticsPayload['sources'][number]>(
        `SELECT COALESCE(NULLIF(source, ''), 'Unavailable') AS source,
           SUM(impressions_unique) AS impressions, SUM(page_views_unique) AS page_views,
           COALESCE(MIN(1.0, SUM(page_views_unique) * 1.0 / NULLIF(SUM(impressions_unique), 0)), 0)
             AS conversion_rate
         FROM asc_analytics_source_metrics ${inWindow} GROUP BY 1 ORDER BY impressions DESC`,
        appId,
        from,
        to,
      )
    : [];
  return payloadOf(query, days.series(), countries, sources);
}

function readGooglePlayStoreAnalyticsPayload(
  store: StoreReader,
  query: DayWindow & { appId: string },
): StoreAnalyticsPayload {
  const values = [query.appId, query.from, query.to];
  const inWindow = 'WHERE package_name = ? AND metric_date BETWEEN ? AND ?';
  const days = new DayPoints();
  if (store.has('google_play_daily_metrics')) {
    days.addAll(
      store.all(
        `SELECT metric_date, ${PLAY_INSTALLS} AS downloads FROM google_play_daily_metrics ${inWindow}`,
        ...values,
      ),
    );
  }
  if (store.has('google_play_store_performance_daily')) {
    type Listing = { metric_date: string; visitors: number; acquisitions: number };
    const listings = store.all<Listing>(
      `SELECT metric_date, store_listing_visitors AS visitors,
         store_listing_acquisitions AS acquisitions
       FROM google_play_store_performance_daily ${inWindow}`,
      ...values,
    );
    for (const { metric_date, visitors, acquisitions } of listings) {
      const downloads = days.at(metric_date).downloads === 0 ? acquisitions : 0;
      days.add(metric_date, { impressions: visitors, page_views: visitors, downloads });
    }
  }
  const countries = store.has('google_play_country_metrics')
    ? store.all<StoreAnalyticsPayload['countries'][number]>(
        `SELECT country, SUM(COALESCE(installs, device_acquisitions, 0)) AS downloads, 0 AS proceeds
         FROM google_play_country_metrics ${inWindow} AND country <> ''
         GROUP BY country ORDER BY downloads DESC`,
        ...values,
      )
    : [];
  return payloadOf(query, days.series(), countries, []);
}

/** One point a day that has any row, with every counter from 0. */
class DayPoints {
  #days = new Map<string, StoreDayPoint>();

  at(day: string): StoreDayPoint {
    let point = this.#days.get(day);
    if (!point) {
      point = { metric_date: day, ...NO_FIGURES };
      this.#days.set(day, point);
    }
    return point;
  }

  add(day: string, measures: Measures): void {
    const point = this.at(day);
    for (const name of Object.keys(measures) as (keyof Measures)[]) {
      point[name] += Number(measures[name]) || 0;
    }
  }

  addAll(rows: (Measures & { metric_date: string })[]): void {
    for (const { metric_date, ...measures } of rows) this.add(metric_date, measures);
  }

  series(): StoreDayPoint[] {
    return [...this.#days.values()].sort((a, b) => (a.metric_date < b.metric_date ? -1 : 1));
  }
}

const NO_FIGURES = {
  impressions: 0,
  page_views: 0,
  downloads: 0,
  proceeds: 0,
  iap_count: 0,
  subscriptions: 0,
  trials: 0,
};

function payloadOf(
  query: DayWindow & { appId: string },
  series: StoreAnalyticsPayload['series'],
  countries: StoreAnalyticsPayload['countries'],
  sources: StoreAnalyticsPayload['sources'],
): StoreAnalyticsPayload {
  const totals = { ...NO_FIGURES };
  for (const point of series) {
    for (const name of Object.keys(totals) as (keyof typeof totals)[]) totals[name] += point[name];
  }
  const seen = totals.impressions || totals.page_views;
  return {
    from: query.from,
    to: query.to,
    appId: query.appId,
    totals: { ...totals, conversion_rate: seen > 0 ? totals.downloads / seen : 0 },
    series,
    countries,
    sources,
    source: 'connector-cache',
    cacheAvailable: series.length + countries.length + sources.length > 0,
  };
}

export type AnalyticsWindow = DayWindow & { label: string };

type CacheRange = DayWindow & { platform: 'app_store_connect' | 'google_play' };

/** The first and last day that the store holds of an app. */
export function getStoreAnalyticsCacheRange(appId: string): CacheRange | null {
  if (!appId) return null;
  const rangeIn = (platform: CacheRange['platform'], idColumn: string, tables: string[]) =>
    readStore(platform, (store) => {
      const ranges = tables
        .filter((table) => store.has(table))
        .map((table) =>
          store.get<{ first: string | null; last: string | null }>(
            `SELECT MIN(metric_date) AS first, MAX(metric_date) AS last
             FROM ${table} WHERE ${idColumn} = ?`,
            appId,
          ),
        );
      const from = ranges.flatMap((range) => range?.first ?? []).sort()[0];
      const to = ranges
        .flatMap((range) => range?.last ?? [])
        .sort()
        .at(-1);
      return from && to ? { from, to, platform } : null;
    });
  return (
    rangeIn('app_store_connect', 'app_apple_id', [
      'asc_daily_metrics',
      'asc_analytics_daily_metrics',
      'asc_country_metrics',
    ]) ??
    rangeIn('google_play', 'package_name', [
      'google_play_daily_metrics',
      'google_play_store_performance_daily',
      'google_play_vitals_daily',
    ])
  );
}

export function resolveStoreAnalyticsWindow(
  appId: string,
  query: { from?: string; to?: string; allTime?: boolean; days?: number },
): AnalyticsWindow {
  if (query.from && query.to) return { from: query.from, to: query.to, label: 'custom range' };
  const range = query.allTime ? getStoreAnalyticsCacheRange(appId) : null;
  if (range) return { from: range.from, to: range.to, label: 'all cached data' };
  const asked = query.days ?? 0;
  const days = Number.isFinite(asked) && asked > 0 ? Math.trunc(asked) : 30;
  return { from: isoDaysAgo(days), to: isoDaysAgo(0), label: `last ${days} days` };
}
