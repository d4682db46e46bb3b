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
  type GooglePlayDays,
  type GooglePlayFigures,
  googlePlayFigures,
} from '#common/google-play-figures.ts';
import { missingDaysIn } from '#common/missing-days.ts';
import {
  daysOf,
  daysToRead,
  knownPartOf,
  type Period,
  type PeriodQuery,
  periodOf,
  spanOf,
} from '#common/periods.ts';
import { knownDaysIn } from '#main/databases/known-days.ts';
import { columnsOf, readStore, type StoreReader } from '#main/databases/store-reader.ts';
import { readMissingDays } from '#main/datasets/missing-days.ts';
import { INSTALLS } from './rows.ts';

const SEARCH_TERMS_SHOWN = 50;

const VITALS = 'google_play_vitals_daily';

const STATISTICS = columnsOf<GooglePlayDays['statistics'][number]>({
  metric_date: 'metric_date',
  installs: INSTALLS,
  uninstalls: 'daily_device_uninstalls',
  revenue: 'estimated_revenue',
  subscription_revenue: 'subscription_revenue',
});

const LISTING = columnsOf<GooglePlayDays['listing'][number]>({
  metric_date: 'metric_date',
  visitors: 'store_listing_visitors',
  acquisitions: 'store_listing_acquisitions',
});

const VITAL_RATES = columnsOf<GooglePlayDays['vitals'][number]>({
  metric_date: 'metric_date',
  crash_rate: 'crash_rate',
  anr_rate: 'anr_rate',
  distinct_users: 'distinct_users',
});

const OF_PACKAGE = 'WHERE package_name = :packageName AND metric_date BETWEEN :from AND :to';

type PackageQuery = PeriodQuery & { packageName: string };

export function getGooglePlayAnalyticsPayload({
  packageName,
  ...query
}: PackageQuery): GooglePlayAnalyticsPayload {
  const read = readStore('google_play', (store) =>
    readFigures(store, packageName, periodOf(query)),
  );
  if (read) return read;
  const known = { installs: null, listing: null, vitals: null, sales: null };
  const none = { statistics: [], listing: [], vitals: [], missing: [] };
  return payloadOf(packageName, googlePlayFigures({ known, ...none }, 1), {
    missing: [],
    countries: [],
    trafficSources: [],
    searchTerms: [],
  });
}

function readFigures(
  store: StoreReader,
  packageName: string,
  period: Period,
): GooglePlayAnalyticsPayload {
  const known = knownPlayDays(store, packageName);
  const windows = Object.values(known);
  const days = spanOf(windows.map((window) => daysToRead(window, period)));
  const missing = readMissingDays(store, GOOGLE_PLAY_DAY_TABLES, { appId: packageName, days });
  const rows = <Row>(window: DayWindow | null, sql: string): Row[] =>
    window ? store.all<Row>(sql, { packageName, ...window }) : [];
  const figures = googlePlayFigures(
    {
      known,
      statistics: rows(days, `SELECT ${STATISTICS} FROM google_play_daily_metrics ${OF_PACKAGE}`),
      listing: rows(
        days,
        `SELECT ${LISTING} FROM google_play_store_performance_daily ${OF_PACKAGE}`,
      ),
      vitals: rows(days, `SELECT ${VITAL_RATES} FROM ${VITALS} ${OF_PACKAGE}`),
      missing,
    },
    period,
  );
  const shown = (name: keyof typeof known) => known[name] && daysOf(known[name], period);
  const breakdown = (dimension: 'traffic_source' | 'search_term', limit: number) =>
    rows<GooglePlayAnalyticsPayload['trafficSources'][number]>(
      shown('listing'),
      `SELECT ${dimension} AS label, SUM(store_listing_visitors) AS visitors,
         SUM(store_listing_acquisitions) AS acquisitions,
         COALESCE(MIN(1.0, SUM(store_listing_acquisitions) * 1.0
           / NULLIF(SUM(store_listing_visitors), 0)), 0) AS conversion_rate
       FROM google_play_store_performance_breakdowns ${OF_PACKAGE} AND ${dimension} <> ''
       GROUP BY ${dimension} ORDER BY visitors DESC LIMIT ${limit}`,
    );
  return payloadOf(packageName, figures, {
    missing: missingDaysIn(missing, spanOf([shown('installs'), shown('listing')])),
    countries: rows(
      shown('installs'),
      `SELECT country, SUM(COALESCE(installs, device_acquisitions, 0)) AS installs
       FROM google_play_country_metrics ${OF_PACKAGE} AND country <> ''
       GROUP BY country ORDER BY installs DESC`,
    ),
    trafficSources: breakdown('traffic_source', -1),
    searchTerms: breakdown('search_term', SEARCH_TERMS_SHOWN),
  });
}

function knownPlayDays(store: StoreReader, packageName: string) {
  const of = { package_name: packageName };
  return {
    installs: knownDaysIn(store, 'google_play_daily_metrics', of),
    listing: knownDaysIn(store, 'google_play_store_performance_daily', of),
    vitals: knownDaysIn(store, VITALS, of),
    // One report has the sales of all apps.
    sales: knownDaysIn(store, 'google_play_daily_metrics', {}, ['estimated_revenue']),
  };
}

const payloadOf = (
  packageName: string,
  figures: GooglePlayFigures,
  found: Pick<
    GooglePlayAnalyticsPayload,
    'missing' | 'countries' | 'trafficSources' | 'searchTerms'
  >,
): GooglePlayAnalyticsPayload => ({
  packageName,
  ...figures,
  ...found,
  source: 'connector-cache',
  cacheAvailable:
    figures.installs !== null || figures.listing_visitors !== null || figures.daily_users !== null,
});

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

export function getPlayVitalsPayload({ packageName, ...query }: PackageQuery): PlayVitalsPayload {
  const found = readStore('google_play', (store) => {
    const known = knownDaysIn(store, VITALS, { package_name: packageName });
    if (!known) return null;
    const days = knownPartOf(known, periodOf(query));
    const series = store.all<PlayVitalsPayload['series'][number]>(
      `SELECT metric_date, crash_rate, user_perceived_crash_rate, anr_rate,
         user_perceived_anr_rate, distinct_users
       FROM ${VITALS} ${OF_PACKAGE} ORDER BY metric_date`,
      { packageName, ...days },
    );
    return {
      days,
      series,
      missing: readMissingDays(store, [VITALS], { appId: packageName, days }),
    };
  });
  const { days, series, missing } = found ?? { days: null, series: [], missing: [] };
  return {
    packageName,
    days,
    totals: {
      avg_daily_users: meanOfKnown(series.map((day) => day.distinct_users)),
      latest_daily_users:
        series.findLast((day) => day.distinct_users !== null)?.distinct_users ?? null,
      avg_crash_rate: meanOfKnown(series.map((day) => day.crash_rate)),
      avg_anr_rate: meanOfKnown(series.map((day) => day.anr_rate)),
    },
    series,
    missing,
    source: 'connector-cache',
    cacheAvailable: series.length > 0,
  };
}
