/**
 * Google Play's rows in the connector store, and the ledger of report files that were imported.
 *
 * Each kind of report knows only some columns of a package's day, so those rows are merged: what a
 * report doesn't know stays as stored.
 */

import type { DatabaseSync } from 'node:sqlite';
import { PLAY_INSTALLS } from '#common/google-play-figures.ts';
import { inTransaction } from '#main/databases/connector-store.ts';
import { type MissingDay, noteMissingDays } from '#main/datasets/missing-days.ts';
import { mergeRows, type Row, replaceRows } from '#main/datasets/row-writes.ts';
import { googlePlayDb } from './tables.ts';

/** Null on a day whose statistics aren't there. */
export const INSTALLS = `COALESCE(${PLAY_INSTALLS.join(', ')})`;

type PlayKey = { package_name: string; metric_date: string };

const VITALS_MEASURES = [
  'crash_rate',
  'user_perceived_crash_rate',
  'anr_rate',
  'user_perceived_anr_rate',
  'distinct_users',
] as const;

export type GooglePlayVitalsRow = PlayKey & Record<(typeof VITALS_MEASURES)[number], number | null>;

const DAILY_TEXTS = ['app_name', 'source_object'] as const;
const DAILY_FIGURES = [
  'device_acquisitions',
  'user_acquisitions',
  'installs',
  'install_base',
  'current_device_installs',
  'current_user_installs',
  'daily_device_installs',
  'daily_user_installs',
  'daily_device_uninstalls',
  'daily_user_uninstalls',
  'first_opens',
  'mau',
  'crashes',
  'anrs',
  'crash_rate',
  'anr_rate',
  'ratings_count',
  'average_rating',
  'estimated_revenue',
  'subscription_revenue',
  'sales_orders',
] as const;

type GooglePlayDailyRow = PlayKey & {
  [Column in (typeof DAILY_TEXTS)[number]]?: string | null;
} & { [Column in (typeof DAILY_FIGURES)[number]]?: number | null };

const COUNTRY_FIGURES = [
  'device_acquisitions',
  'installs',
  'store_listing_acquisitions',
  'store_listing_visitors',
  'ratings_count',
  'average_rating',
] as const;

type GooglePlayCountryRow = PlayKey & {
  country: string;
  source_object?: string | null;
} & { [Column in (typeof COUNTRY_FIGURES)[number]]?: number | null };

const LISTING_MEASURES = [
  'store_listing_acquisitions',
  'store_listing_visitors',
  'store_listing_conversion_rate',
] as const;

type ListingMeasures = Record<(typeof LISTING_MEASURES)[number], number>;

type GooglePlayStorePerformanceRow = PlayKey & ListingMeasures;

/** A dimension that the breakdown doesn't use holds the empty text. */
type GooglePlayBreakdownRow = PlayKey &
  ListingMeasures & {
    breakdown: string;
    country: string;
    traffic_source: string;
    search_term: string;
    utm_source: string;
    utm_campaign: string;
  };

const REVIEW_COLUMNS = [
  'package_name',
  'review_id',
  'author_name',
  'reviewer_language',
  'star_rating',
  'review_title',
  'review_text',
  'review_last_modified_at',
  'app_version_name',
  'app_version_code',
  'device',
  'developer_reply_text',
  'developer_reply_last_modified_at',
  'source_object',
] as const;

export type GooglePlayReviewRow = { package_name: string; review_id: string } & {
  [Column in Exclude<(typeof REVIEW_COLUMNS)[number], 'package_name' | 'review_id'>]?:
    | string
    | number
    | null;
};

const VITALS_COLUMNS = ['package_name', 'metric_date', ...VITALS_MEASURES] as const;

export function readGooglePlayVitals(
  from: string,
  to: string,
  packageName = '',
): GooglePlayVitalsRow[] {
  return googlePlayDb()
    .prepare(
      `SELECT ${VITALS_COLUMNS.join(', ')} FROM google_play_vitals_daily
       WHERE metric_date BETWEEN ? AND ? AND (? = '' OR package_name = ?)
       ORDER BY metric_date`,
    )
    .all(from, to, packageName, packageName) as GooglePlayVitalsRow[];
}

export function replaceGooglePlayVitals(rows: readonly GooglePlayVitalsRow[]): void {
  write(rows, (db) => replaceRows(db, 'google_play_vitals_daily', VITALS_COLUMNS, rows));
}

export function upsertGooglePlayDailyMetrics(rows: readonly GooglePlayDailyRow[]): number {
  return write(rows, (db) => {
    const keys = ['package_name', 'metric_date'];
    mergeFile(
      db,
      'google_play_daily_metrics',
      { keys, texts: DAILY_TEXTS, figures: DAILY_FIGURES },
      rows,
    );
  });
}

/** By package. The reports themselves name no app. */
export function nameGooglePlayApps(names: ReadonlyMap<string, string>): void {
  const db = googlePlayDb();
  const rename = db.prepare(
    `UPDATE google_play_daily_metrics SET app_name = :name
     WHERE package_name = :packageName AND app_name IS NOT :name`,
  );
  inTransaction(db, () => {
    for (const [packageName, name] of names) rename.run({ packageName, name });
  });
}

export function upsertGooglePlayCountryMetrics(rows: readonly GooglePlayCountryRow[]): number {
  return write(rows, (db) => {
    const keys = ['package_name', 'metric_date', 'country'];
    mergeFile(
      db,
      'google_play_country_metrics',
      { keys, texts: ['source_object'], figures: COUNTRY_FIGURES },
      rows,
    );
  });
}

type Columns = Record<'keys' | 'texts' | 'figures', readonly string[]>;

/**
 * A file tells whole months. A corrected one may lack rows that it had: what was told of its figures
 * goes before.
 */
function mergeFile(
  db: DatabaseSync,
  table: string,
  { keys, texts, figures }: Columns,
  rows: readonly (PlayKey & Row)[],
): void {
  const told = figures.filter((name) => rows.some((row) => (row[name] ?? null) !== null));
  const months = monthsOf(rows);
  if (told.length > 0) {
    const forgotten = told.map((name) => `${name} = NULL`).join(', ');
    const forget = db.prepare(`UPDATE ${table} SET ${forgotten} WHERE ${OF_MONTH}`);
    for (const month of months) forget.run(month);
  }
  mergeRows(db, table, keys, [...texts, ...figures], rows);
  const clear = db.prepare(
    `DELETE FROM ${table} WHERE ${OF_MONTH} AND COALESCE(${figures.join(', ')}) IS NULL`,
  );
  for (const month of months) clear.run(month);
}

const OF_MONTH =
  "package_name = :packageName AND metric_date BETWEEN :month || '-01' AND :month || '-31'";

function monthsOf(rows: readonly PlayKey[]): { packageName: string; month: string }[] {
  const packages = Map.groupBy(rows, (row) => row.package_name);
  return [...packages].flatMap(([packageName, days]) =>
    [...new Set(days.map((row) => row.metric_date.slice(0, 7)))].map((month) => ({
      packageName,
      month,
    })),
  );
}

export function upsertGooglePlayStorePerformanceDaily(
  rows: readonly GooglePlayStorePerformanceRow[],
): number {
  const columns = ['package_name', 'metric_date', ...LISTING_MEASURES];
  return write(rows, (db) => replaceRows(db, 'google_play_store_performance_daily', columns, rows));
}

export function upsertGooglePlayStorePerformanceBreakdowns(
  rows: readonly GooglePlayBreakdownRow[],
): number {
  const columns = [
    'package_name',
    'metric_date',
    'breakdown',
    'country',
    'traffic_source',
    'search_term',
    'utm_source',
    'utm_campaign',
    ...LISTING_MEASURES,
  ];
  return write(rows, (db) => {
    const clear = db.prepare(
      `DELETE FROM google_play_store_performance_breakdowns
       WHERE ${OF_MONTH} AND breakdown = :breakdown`,
    );
    for (const [breakdown, ofKind] of Map.groupBy(rows, (row) => row.breakdown)) {
      for (const month of monthsOf(ofKind)) clear.run({ ...month, breakdown });
    }
    replaceRows(db, 'google_play_store_performance_breakdowns', columns, rows);
  });
}

/** The listing figures by country also belong beside the installs of that country. */
export function mergeStorePerformanceCountryMetrics(
  breakdowns: readonly GooglePlayBreakdownRow[],
): number {
  const countries = breakdowns.filter((row) => row.breakdown === 'country' && row.country !== '');
  return upsertGooglePlayCountryMetrics(
    countries.map((row) => ({
      package_name: row.package_name,
      metric_date: row.metric_date,
      country: row.country,
      store_listing_acquisitions: row.store_listing_acquisitions,
      store_listing_visitors: row.store_listing_visitors,
    })),
  );
}

/** An edited review stands in the files of several months, which come in any order: the newest counts. */
export function upsertGooglePlayReviews(rows: readonly GooglePlayReviewRow[]): number {
  return write(rows, (db) => {
    const newer = db.prepare(
      `SELECT 1 FROM google_play_reviews
       WHERE package_name = ? AND review_id = ? AND review_last_modified_at > ?`,
    );
    const current = rows.filter(
      (row) => !newer.get(row.package_name, row.review_id, row.review_last_modified_at ?? null),
    );
    replaceRows(db, 'google_play_reviews', REVIEW_COLUMNS, current);
  });
}

export function noteMissingPlayDays(
  figures: { table: string; name?: string; measure?: string },
  from: string,
  missing: Iterable<MissingDay>,
): void {
  noteMissingDays(googlePlayDb(), { ...figures, appColumn: 'package_name' }, from, missing);
}

type ReportImport = {
  bucket: string;
  object_name: string;
  /** Changes when the store corrects the file, which is then imported again. */
  object_generation: string;
  report_type: string;
  status: 'imported' | 'skipped' | 'failed';
  daily_rows: number;
  country_rows: number;
  breakdown_rows: number;
  error?: string | null;
};

export function isGooglePlayReportImported(
  bucket: string,
  objectName: string,
  objectGeneration: string,
): boolean {
  const row = googlePlayDb()
    .prepare(
      `SELECT 1 FROM google_play_report_imports
       WHERE bucket = ? AND object_name = ? AND object_generation = ? AND status = 'imported'`,
    )
    .get(bucket, objectName, objectGeneration);
  return row !== undefined;
}

export function recordGooglePlayReportImport(row: ReportImport): void {
  const columns = [
    'bucket',
    'object_name',
    'object_generation',
    'report_type',
    'status',
    'daily_rows',
    'country_rows',
    'breakdown_rows',
    'error',
  ];
  write([row], (db) => replaceRows(db, 'google_play_report_imports', columns, [row]));
}

function write(rows: readonly Row[], insert: (db: DatabaseSync) => void): number {
  if (rows.length === 0) return 0;
  const db = googlePlayDb();
  inTransaction(db, () => insert(db));
  return rows.length;
}
