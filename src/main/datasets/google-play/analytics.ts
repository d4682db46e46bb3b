/** Google Play figures of one package: installs, the store listing, and how the app behaves. */

import type {
  GooglePlayAnalyticsPayload,
  GooglePlayPackageSummary,
  PlayVitalsPayload,
} from '#bridge/local-data.ts';
import type { DayWindow } from '#common/days.ts';
import { meanOfKnown } from '#common/figures.ts';
import {
  GOOGLE_PLAY_DAY_TABLES,
  type GooglePlayDay,
  googlePlayDays,
  googlePlayTotals,
} from '#common/google-play-days.ts';
import { readStore, type StoreReader, windowOf } from '#main/databases/store-reader.ts';
import { readMissingDays } from '#main/datasets/missing-days.ts';
import { INSTALLS } from './rows.ts';

const SEARCH_TERMS_SHOWN = 50;

const IN_WINDOW = 'WHERE package_name = ? AND metric_date BETWEEN ? AND ?';

type Query = { packageName?: string; from?: string; to?: string };
type PackageWindow = DayWindow & { packageName: string };

const packageWindowOf = (query: Query): PackageWindow => ({
  ...windowOf(query),
  packageName: query.packageName ?? '',
});

export function getGooglePlayAnalyticsPayload(query: Query): GooglePlayAnalyticsPayload {
  const window = packageWindowOf(query);
  const read = window.packageName
    ? readStore('google_play', (store) => {
        const missing = readMissing(store, GOOGLE_PLAY_DAY_TABLES, window);
        return analyticsOf(window, readSeries(store, window, missing), {
          missing,
          countries: readCountries(store, window),
          trafficSources: readBreakdown(store, window, 'traffic_source', -1),
          searchTerms: readBreakdown(store, window, 'search_term', SEARCH_TERMS_SHOWN),
        });
      })
    : null;
  const none = { missing: [], countries: [], trafficSources: [], searchTerms: [] };
  return read ?? analyticsOf(window, [], none);
}

const VITALS = 'google_play_vitals_daily';

const readMissing = (store: StoreReader, tables: readonly string[], window: PackageWindow) =>
  readMissingDays(store, tables, { ...window, appId: window.packageName });

function readSeries(
  store: StoreReader,
  { packageName, from, to }: PackageWindow,
  missing: ReturnType<typeof readMissing>,
): GooglePlayDay[] {
  const rows = <Row>(table: string, columns: string): (Row & { metric_date: string })[] =>
    store.has(table)
      ? store.all(
          `SELECT metric_date, ${columns} FROM ${table} ${IN_WINDOW}`,
          packageName,
          from,
          to,
        )
      : [];
  return googlePlayDays({
    statistics: rows(
      'google_play_daily_metrics',
      `COALESCE(${INSTALLS}, 0) AS installs, COALESCE(daily_device_uninstalls, 0) AS uninstalls,
       mau, crash_rate, anr_rate`,
    ),
    listing: rows(
      'google_play_store_performance_daily',
      'store_listing_visitors AS visitors, store_listing_acquisitions AS acquisitions',
    ),
    vitals: rows(VITALS, 'crash_rate, anr_rate, distinct_users'),
    missing,
  });
}

function readCountries(
  store: StoreReader,
  { packageName, from, to }: PackageWindow,
): GooglePlayAnalyticsPayload['countries'] {
  if (!store.has('google_play_country_metrics')) return [];
  return store.all(
    `SELECT country, SUM(COALESCE(installs, device_acquisitions, 0)) AS installs,
       SUM(COALESCE(store_listing_visitors, 0)) AS visitors,
       SUM(COALESCE(store_listing_acquisitions, 0)) AS acquisitions
     FROM google_play_country_metrics ${IN_WINDOW} AND country <> ''
     GROUP BY country ORDER BY installs DESC`,
    packageName,
    from,
    to,
  );
}

function readBreakdown(
  store: StoreReader,
  { packageName, from, to }: PackageWindow,
  dimension: 'traffic_source' | 'search_term',
  limit: number,
): GooglePlayAnalyticsPayload['trafficSources'] {
  if (!store.has('google_play_store_performance_breakdowns')) return [];
  return store.all(
    `SELECT ${dimension} AS label, SUM(store_listing_visitors) AS visitors,
       SUM(store_listing_acquisitions) AS acquisitions,
       COALESCE(MIN(1.0, SUM(store_listing_acquisitions) * 1.0
         / NULLIF(SUM(store_listing_visitors), 0)), 0) AS conversion_rate
     FROM google_play_store_performance_breakdowns ${IN_WINDOW} AND ${dimension} <> ''
     GROUP BY ${dimension} ORDER BY visitors DESC LIMIT ?`,
    packageName,
    from,
    to,
    limit,
  );
}

function analyticsOf(
  window: PackageWindow,
  series: GooglePlayDay[],
  found: Pick<
    GooglePlayAnalyticsPayload,
    'missing' | 'countries' | 'trafficSources' | 'searchTerms'
  >,
): GooglePlayAnalyticsPayload {
  return {
    ...window,
    totals: googlePlayTotals(series),
    series,
    ...found,
    source: 'connector-cache',
    cacheAvailable:
      series.length +
        found.countries.length +
        found.trafficSources.length +
        found.searchTerms.length >
      0,
  };
}

/** Every package that has data, the one with the newest first. */
export function listGooglePlayPackages(): GooglePlayPackageSummary[] {
  const packages = readStore('google_play', (store) => {
    const parts = [
      'google_play_vitals_daily',
      'google_play_daily_metrics',
      'google_play_country_metrics',
      'google_play_store_performance_daily',
    ]
      .filter((table) => store.has(table))
      .map((table) => {
        const installs =
          table === 'google_play_daily_metrics' ? `SUM(COALESCE(${INSTALLS}, 0))` : '0';
        return `SELECT package_name, COUNT(*) AS rows, MAX(metric_date) AS latest,
                  ${installs} AS installs FROM ${table} GROUP BY package_name`;
      });
    if (parts.length === 0) return [];
    return store.all<GooglePlayPackageSummary>(
      `SELECT package_name AS packageName, SUM(rows) AS rows, SUM(installs) AS totalInstalls,
         MAX(latest) AS latestDate
       FROM (${parts.join(' UNION ALL ')}) GROUP BY package_name
       ORDER BY latestDate DESC, packageName`,
    );
  });
  return packages ?? [];
}

export function getPlayVitalsPayload(query: Query): PlayVitalsPayload {
  const window = packageWindowOf(query);
  const found = readStore('google_play', (store) => {
    if (!window.packageName || !store.has(VITALS)) return null;
    const series = store.all<PlayVitalsPayload['series'][number]>(
      `SELECT metric_date, crash_rate, user_perceived_crash_rate, anr_rate,
         user_perceived_anr_rate, distinct_users
       FROM ${VITALS} ${IN_WINDOW} ORDER BY metric_date`,
      window.packageName,
      window.from,
      window.to,
    );
    return { series, missing: readMissing(store, [VITALS], window) };
  });
  const { series, missing } = found ?? { series: [], missing: [] };
  return {
    ...window,
    totals: {
      avg_daily_users: Math.round(meanOfKnown(series.map((day) => day.distinct_users)) ?? 0),
      latest_daily_users:
        series.findLast((day) => day.distinct_users !== null)?.distinct_users ?? 0,
      avg_crash_rate: meanOfKnown(series.map((day) => day.crash_rate)),
      avg_anr_rate: meanOfKnown(series.map((day) => day.anr_rate)),
    },
    series,
    missing,
    source: 'connector-cache',
    cacheAvailable: series.length > 0,
  };
}
