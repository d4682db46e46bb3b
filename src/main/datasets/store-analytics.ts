/** One app's store figures for a window of days, whichever store it is in. */

import type { StoreAnalyticsPayload } from '#bridge/local-data.ts';
import { type DayWindow, isoDaysAgo } from '#common/days.ts';
import { rateOfKnownDays, storeConversion } from '#common/known-days.ts';
import type { MissingDays } from '#common/missing-days.ts';
import { ASC_ACQUISITION_SOURCES } from '#integrations/app-store-connect/sales-reports.ts';
import { readStore, type StoreReader, windowOf } from '#main/databases/store-reader.ts';
import { INSTALLS } from './google-play/rows.ts';
import { readMissingDays } from './missing-days.ts';

/** Browsing and searching are how new customers come; other sources would count them twice. */
const ACQUISITION_SOURCES = ASC_ACQUISITION_SOURCES.map((source) => `'${source}'`).join(', ');

type StoreDayPoint = StoreAnalyticsPayload['series'][number];
type Measure = Exclude<keyof StoreDayPoint, 'metric_date'>;
type Query = { appId?: string; from?: string; to?: string };
type AppWindow = DayWindow & { appId: string };

/** What a day adds to, and what there is of something on a day. */
const FLOWS = ['impressions', 'page_views', 'downloads', 'proceeds', 'iap_count'] as const;
const LEVELS = ['subscriptions', 'trials'] as const;

type Sales = Record<'downloads' | 'proceeds' | 'iap_count' | (typeof LEVELS)[number], number> & {
  metric_date: string;
};

type Visits = {
  metric_date: string;
  impressions: number;
  page_views: number;
  /** Of every source, as downloads and proceeds are. */
  all_impressions: number;
  all_page_views: number;
};

/** What each table tells of a day. */
const APP_STORE_TABLES = {
  asc_daily_metrics: ['downloads', 'proceeds', 'iap_count', ...LEVELS],
  asc_analytics_daily_metrics: ['impressions', 'page_views'],
} as const;
const GOOGLE_PLAY_TABLES = {
  google_play_daily_metrics: ['downloads'],
  google_play_store_performance_daily: ['impressions', 'page_views'],
} as const;

export function getStoreAnalyticsPayload(query: Query): StoreAnalyticsPayload {
  const window = { appId: query.appId ?? '', ...windowOf(query) };
  const empty = payloadOf(window, new DayPoints(), {});
  if (!window.appId) return empty;
  return (
    readStore('app_store_connect', (store) => readAscStoreAnalyticsPayload(store, window)) ??
    readStore('google_play', (store) => readGooglePlayStoreAnalyticsPayload(store, window)) ??
    empty
  );
}

/** Null for an app that the App Store tables have never seen, on any day. */
function readAscStoreAnalyticsPayload(
  store: StoreReader,
  { appId, from, to }: AppWindow,
): StoreAnalyticsPayload | null {
  const window = { appId, from, to };
  const isKnown = Object.keys(APP_STORE_TABLES).some(
    (table) =>
      store.has(table) && store.get(`SELECT 1 FROM ${table} WHERE app_apple_id = ?`, appId),
  );
  if (!isKnown) return null;
  const inWindow = 'WHERE app_apple_id = :appId AND metric_date BETWEEN :from AND :to';
  const days = new DayPoints();
  const sales = store.has('asc_daily_metrics')
    ? store.all<Sales>(
        `SELECT metric_date, downloads, revenue AS proceeds, subscriptions, trials, iap_count
         FROM asc_daily_metrics ${inWindow}`,
        window,
      )
    : [];
  days.addAll(sales);
  const salesOn = new Map(sales.map((day) => [day.metric_date, day]));
  const hasSources = store.has('asc_analytics_source_metrics');
  const isOwn = hasSources ? `(source IN (${ACQUISITION_SOURCES}))` : '1';
  const visits = store.has('asc_analytics_daily_metrics')
    ? store.all<Visits>(
        `SELECT metric_date, SUM(impressions_unique * ${isOwn}) AS impressions,
           SUM(page_views_unique * ${isOwn}) AS page_views,
           SUM(impressions_unique) AS all_impressions, SUM(page_views_unique) AS all_page_views
         FROM asc_analytics_${hasSources ? 'source' : 'daily'}_metrics ${inWindow}
         GROUP BY metric_date`,
        window,
      )
    : [];
  for (const { metric_date, impressions, page_views } of visits) {
    days.add(metric_date, { impressions, page_views });
  }
  days.forget(readMissingDays(store, Object.keys(APP_STORE_TABLES), window), APP_STORE_TABLES);
  const countries = store.has('asc_country_metrics')
    ? store.all<StoreAnalyticsPayload['countries'][number]>(
        `SELECT country, SUM(downloads) AS downloads, SUM(revenue) AS proceeds
         FROM asc_country_metrics ${inWindow} GROUP BY country ORDER BY downloads DESC`,
        window,
      )
    : [];
  const sources = hasSources
    ? store.all<StoreAnalyticsPayload['sources'][number]>(
        `SELECT COALESCE(NULLIF(source, ''), 'Unavailable') AS source,
           SUM(impressions_unique) AS impressions, SUM(page_views_unique) AS page_views,
           COALESCE(MIN(1.0, SUM(page_views_unique) * 1.0 / NULLIF(SUM(impressions_unique), 0)), 0)
             AS conversion_rate
         FROM asc_analytics_source_metrics ${inWindow} GROUP BY 1 ORDER BY impressions DESC`,
        window,
      )
    : [];
  return payloadOf(window, days, {
    countries,
    sources,
    known_from: firstDayIn(store, 'asc_daily_metrics'),
    conversion: storeConversion(
      visits.map((day) => [salesOn.get(day.metric_date)?.downloads ?? null, day.all_page_views]),
    ),
    proceedsPerImpression: rateOfKnownDays(
      visits.map((day) => [salesOn.get(day.metric_date)?.proceeds ?? null, day.all_impressions]),
    ),
  });
}

function readGooglePlayStoreAnalyticsPayload(
  store: StoreReader,
  { appId, from, to }: AppWindow,
): StoreAnalyticsPayload {
  const window = { appId, from, to };
  const inWindow = 'WHERE package_name = :appId AND metric_date BETWEEN :from AND :to';
  const days = new DayPoints();
  if (store.has('google_play_daily_metrics')) {
    days.addAll(
      store.all(
        `SELECT metric_date, COALESCE(${INSTALLS}, 0) AS downloads FROM google_play_daily_metrics ${inWindow}`,
        window,
      ),
    );
  }
  const listing = store.has('google_play_store_performance_daily')
    ? store.all<{ metric_date: string; visitors: number; acquisitions: number }>(
        `SELECT metric_date, store_listing_visitors AS visitors,
           store_listing_acquisitions AS acquisitions
         FROM google_play_store_performance_daily ${inWindow}`,
        window,
      )
    : [];
  for (const { metric_date, visitors, acquisitions } of listing) {
    const downloads = days.at(metric_date).downloads === 0 ? acquisitions : 0;
    days.add(metric_date, { impressions: visitors, page_views: visitors, downloads });
  }
  days.forget(readMissingDays(store, Object.keys(GOOGLE_PLAY_TABLES), window), GOOGLE_PLAY_TABLES);
  const countries = store.has('google_play_country_metrics')
    ? store.all<StoreAnalyticsPayload['countries'][number]>(
        `SELECT country, SUM(COALESCE(installs, device_acquisitions, 0)) AS downloads, 0 AS proceeds
         FROM google_play_country_metrics ${inWindow} AND country <> ''
         GROUP BY country ORDER BY downloads DESC`,
        window,
      )
    : [];
  return payloadOf(window, days, {
    countries,
    known_from: firstDayIn(store, 'google_play_daily_metrics'),
    conversion: storeConversion(listing.map((day) => [day.acquisitions, day.visitors])),
  });
}

function firstDayIn(store: StoreReader, table: string): string | null {
  if (!store.has(table)) return null;
  return (
    store.get<{ day: string | null }>(`SELECT MIN(metric_date) AS day FROM ${table}`)?.day ?? null
  );
}

/** One point a day that has any row, with every counter from 0. */
class DayPoints {
  #days = new Map<string, StoreDayPoint>();
  missing: readonly MissingDays[] = [];

  at(day: string): StoreDayPoint {
    return this.#days.getOrInsertComputed(day, (metric_date) => ({ metric_date, ...NO_FIGURES }));
  }

  add(day: string, measures: Partial<Record<Measure, number>>): void {
    const point = this.at(day);
    for (const name of Object.keys(measures) as Measure[]) {
      point[name] = (point[name] ?? 0) + (Number(measures[name]) || 0);
    }
  }

  addAll(rows: (Partial<Record<Measure, number>> & { metric_date: string })[]): void {
    for (const { metric_date, ...measures } of rows) this.add(metric_date, measures);
  }

  /** What a table could not tell of a day is unknown, unless another one did. */
  forget(
    missing: readonly MissingDays[],
    told: Readonly<Record<string, readonly Measure[]>>,
  ): void {
    this.missing = missing;
    for (const { table, days } of missing) {
      for (const point of days.map((day) => this.at(day))) {
        for (const name of told[table] ?? []) point[name] ||= null;
      }
    }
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

type Found = Partial<Pick<StoreAnalyticsPayload, 'countries' | 'sources' | 'known_from'>> & {
  conversion?: number | null;
  proceedsPerImpression?: number | null;
};

function payloadOf(window: AppWindow, days: DayPoints, found: Found): StoreAnalyticsPayload {
  const { countries = [], sources = [], known_from = null } = found;
  const { conversion = null, proceedsPerImpression = null } = found;
  const series = days.series();
  const totals = { ...NO_FIGURES };
  for (const point of series) for (const name of FLOWS) totals[name] += point[name] ?? 0;
  for (const name of LEVELS) totals[name] = series.findLast((point) => point[name])?.[name] ?? 0;
  return {
    ...window,
    totals: {
      ...totals,
      conversion_rate: conversion,
      proceeds_per_impression: proceedsPerImpression,
    },
    series,
    missing: days.missing,
    known_from,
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
