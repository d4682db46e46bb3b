/**
 * App Store Connect's rows in the connector store. A sync replaces the days that it fetched, all at
 * once: a reader sees a window before or after, never half of it.
 */

import type { DatabaseSync } from 'node:sqlite';
import type { AscSubscriptionDailyRow } from '#integrations/app-store-connect/metrics-views.ts';
import {
  type AscAcquisitionDailyRow,
  type AscAnalyticsSourceRow,
  type AscCountryDailyRow,
  type AscSalesDailyRow,
  rollupAscAcquisitionAnalytics,
} from '#integrations/app-store-connect/sales-reports.ts';
import {
  type AscSubscriptionRow,
  SUBSCRIPTION_AMOUNTS,
  SUBSCRIPTION_COUNTS,
} from '#integrations/app-store-connect/subscription-reports.ts';
import {
  type AscEngagementRow,
  type AscEngagementSourceRow,
  ENGAGEMENT_MEASURES,
} from '#integrations/app-store-connect/visits.ts';
import { inTransaction } from '#main/databases/connector-store.ts';
import { type MissingDay, noteMissingDays } from '#main/datasets/missing-days.ts';
import { replaceRows } from '#main/datasets/row-writes.ts';
import { appStoreDb } from './tables.ts';

const SALES_COLUMNS = [
  'app_apple_id',
  'app_name',
  'metric_date',
  'downloads',
  'revenue',
  'subscriptions',
  'trials',
  'iap_count',
] as const;

const COUNTRY_COLUMNS = ['app_apple_id', 'metric_date', 'country', 'downloads', 'revenue'] as const;

const SUBSCRIPTION_COLUMNS = [
  'app_apple_id',
  'metric_date',
  ...SUBSCRIPTION_AMOUNTS,
  ...SUBSCRIPTION_COUNTS,
  'churn_rate',
] as const;

function readWindow<Row>(
  table: string,
  columns: readonly string[],
  from: string,
  to: string,
  appId = '',
): Row[] {
  const [filter, values] = appId ? ['AND app_apple_id = ?', [appId]] : ['', []];
  return appStoreDb()
    .prepare(
      `SELECT ${columns.join(', ')} FROM ${table}
       WHERE metric_date BETWEEN ? AND ? ${filter} ORDER BY metric_date`,
    )
    .all(from, to, ...values) as Row[];
}

export function readAscDaily(from: string, to: string, appId?: string): AscSalesDailyRow[] {
  return readWindow('asc_daily_metrics', SALES_COLUMNS, from, to, appId);
}

export function newestSalesDay(): string | null {
  const newest = appStoreDb()
    .prepare('SELECT MAX(metric_date) AS day FROM asc_daily_metrics')
    .get();
  return newest?.day ? String(newest.day) : null;
}

export function readAscCountry(from: string, to: string, appId?: string): AscCountryDailyRow[] {
  return readWindow('asc_country_metrics', COUNTRY_COLUMNS, from, to, appId);
}

export function readAscSubscriptionMetrics(
  from: string,
  to: string,
  appId?: string,
): AscSubscriptionDailyRow[] {
  return readWindow('asc_subscription_metrics_daily', SUBSCRIPTION_COLUMNS, from, to, appId);
}

export function readAscAnalyticsSource(
  from: string,
  to: string,
  appId: string,
): AscAnalyticsSourceRow[] {
  const columns = [
    'app_apple_id',
    'metric_date',
    'source',
    'impressions_unique',
    'page_views_unique',
  ];
  return readWindow('asc_analytics_source_metrics', columns, from, to, appId);
}

/** What browsing and searching the store brought each app on each day. */
export function readAscAnalyticsDaily(
  from: string,
  to: string,
  appId = '',
): AscAcquisitionDailyRow[] {
  return rollupAscAcquisitionAnalytics(readAscAnalyticsSource(from, to, appId));
}

export type SoldApp = { app_apple_id: string; app_name: string };

/** By their newest names: from one app to the next by the index, which grouping all days would take long for. */
export const SOLD_APPS = `
  WITH RECURSIVE apps(id) AS (
    SELECT MIN(app_apple_id) FROM asc_daily_metrics
    UNION ALL
    SELECT (SELECT MIN(app_apple_id) FROM asc_daily_metrics WHERE app_apple_id > id)
    FROM apps WHERE id IS NOT NULL)
  SELECT id AS app_apple_id,
    (SELECT app_name FROM asc_daily_metrics WHERE app_apple_id = id
     ORDER BY metric_date DESC LIMIT 1) AS app_name
  FROM apps WHERE id IS NOT NULL ORDER BY app_name`;

export const listAscMetricApps = (): SoldApp[] =>
  appStoreDb().prepare(SOLD_APPS).all() as SoldApp[];

export function replaceAscMetricsForDates(
  dates: readonly string[],
  daily: readonly AscSalesDailyRow[],
  country: readonly AscCountryDailyRow[],
): void {
  replaceDays(dates, ['asc_daily_metrics', 'asc_country_metrics'], null, (db) => {
    replaceRows(db, 'asc_daily_metrics', SALES_COLUMNS, daily);
    replaceRows(db, 'asc_country_metrics', COUNTRY_COLUMNS, country);
  });
}

/** `appIds` limits what is deleted to these apps: those that could not be fetched keep their rows. */
export function replaceAscAnalyticsForDates(
  dates: readonly string[],
  daily: readonly AscEngagementRow[],
  source: readonly AscEngagementSourceRow[],
  appIds: readonly string[] | null = null,
): void {
  const tables = ['asc_analytics_daily_metrics', 'asc_analytics_source_metrics'];
  const columns = ['app_apple_id', 'metric_date', ...ENGAGEMENT_MEASURES];
  replaceDays(dates, tables, appIds, (db) => {
    replaceRows(db, 'asc_analytics_daily_metrics', columns, daily);
    replaceRows(db, 'asc_analytics_source_metrics', [...columns, 'source'], source);
  });
}

export function replaceAscSubscriptionMetricsForDates(
  dates: readonly string[],
  rows: readonly AscSubscriptionRow[],
): void {
  const unpriced = rows.filter((row) => row.mrr_usd === null);
  const stored = unpriced.flatMap(({ metric_date: day, app_apple_id: appId }) =>
    readAscSubscriptionMetrics(day, day, appId),
  );
  const amountsOf = (row: AscSubscriptionRow) =>
    row.mrr_usd !== null
      ? row
      : stored.find(
          (one) => one.app_apple_id === row.app_apple_id && one.metric_date === row.metric_date,
        );
  replaceDays(dates, ['asc_subscription_metrics_daily'], null, (db) => {
    const complete = rows.map((row) => ({
      ...Object.fromEntries(SUBSCRIPTION_COUNTS.map((name) => [name, Number(row[name]) || 0])),
      app_apple_id: row.app_apple_id,
      metric_date: row.metric_date,
      mrr_usd: amountsOf(row)?.mrr_usd ?? null,
      arpu_usd: amountsOf(row)?.arpu_usd ?? null,
    }));
    replaceRows(db, 'asc_subscription_metrics_daily', SUBSCRIPTION_COLUMNS, complete);
    recomputeChurn(db);
  });
}

export function noteMissingAscDays(
  table: string,
  from: string,
  missing: Iterable<MissingDay>,
): void {
  const db = appStoreDb();
  noteMissingDays(db, { table, appColumn: 'app_apple_id' }, from, missing);
}

/**
 * Churn: who left on a day, among those who paid on the one before; unknown where that one is. No event
 * tells of all that leave, so they are those who are missing at its end though nobody has counted them out.
 */
function recomputeChurn(db: DatabaseSync): void {
  db.exec(
    `WITH days AS (
       SELECT now.app_apple_id, now.metric_date, before.paying_subscribers AS paid,
         before.paying_subscribers + now.new_subscriptions + now.trial_conversions
           + now.reactivated_subscriptions - now.paying_subscribers AS gone
       FROM asc_subscription_metrics_daily AS now
       LEFT JOIN asc_subscription_metrics_daily AS before
         ON before.app_apple_id = now.app_apple_id
         AND before.metric_date = DATE(now.metric_date, '-1 day')
     ), rates AS (
       SELECT app_apple_id, metric_date,
         CASE WHEN paid > 0 THEN MAX(MIN(gone * 1.0 / paid, 1), 0) WHEN paid = 0 THEN 0 END AS rate
       FROM days
     )
     UPDATE asc_subscription_metrics_daily AS row SET churn_rate = rates.rate
     FROM rates
     WHERE rates.app_apple_id = row.app_apple_id AND rates.metric_date = row.metric_date
       AND row.churn_rate IS NOT rates.rate`,
  );
}

function replaceDays(
  dates: readonly string[],
  tables: readonly string[],
  appIds: readonly string[] | null,
  insert: (db: DatabaseSync) => void,
): void {
  if (dates.length === 0) return;
  const db = appStoreDb();
  const ofApps = appIds ? 'AND app_apple_id IN (SELECT value FROM json_each(?))' : '';
  const apps = appIds ? [JSON.stringify(appIds)] : [];
  inTransaction(db, () => {
    for (const table of tables) {
      const remove = db.prepare(`DELETE FROM ${table} WHERE metric_date = ? ${ofApps}`);
      for (const day of dates) remove.run(day, ...apps);
    }
    insert(db);
  });
}
