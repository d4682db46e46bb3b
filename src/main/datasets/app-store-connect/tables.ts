/** App Store Connect's tables in the connector store. Days are `YYYY-MM-DD`, compared as text; ids of the stores are text. */

import type { DatabaseSync } from 'node:sqlite';
import { makeTables } from '#main/databases/columns.ts';
import { getDb } from '#main/databases/connector-store.ts';

/** An app's days lie side by side: among those of all apps a year of them takes five times as long to read. */
const TABLES = `
CREATE TABLE IF NOT EXISTS asc_daily_metrics (
  app_apple_id TEXT NOT NULL,
  app_name TEXT NOT NULL DEFAULT '',
  metric_date TEXT NOT NULL,
  downloads REAL NOT NULL DEFAULT 0,
  revenue REAL NOT NULL DEFAULT 0,
  subscriptions REAL NOT NULL DEFAULT 0,
  trials REAL NOT NULL DEFAULT 0,
  iap_count REAL NOT NULL DEFAULT 0,
  PRIMARY KEY (app_apple_id, metric_date)
) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS asc_country_metrics (
  app_apple_id TEXT NOT NULL,
  metric_date TEXT NOT NULL,
  country TEXT NOT NULL,
  downloads REAL NOT NULL DEFAULT 0,
  revenue REAL NOT NULL DEFAULT 0,
  PRIMARY KEY (app_apple_id, metric_date, country)
) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS asc_subscription_metrics_daily (
  app_apple_id TEXT NOT NULL,
  metric_date TEXT NOT NULL,
  mrr_usd REAL,
  arpu_usd REAL,
  paying_subscribers INTEGER NOT NULL DEFAULT 0,
  new_subscriptions INTEGER NOT NULL DEFAULT 0,
  canceled_subscriptions INTEGER NOT NULL DEFAULT 0,
  refunded_subscriptions INTEGER NOT NULL DEFAULT 0,
  reactivated_subscriptions INTEGER NOT NULL DEFAULT 0,
  trial_starts INTEGER NOT NULL DEFAULT 0,
  trial_conversions INTEGER NOT NULL DEFAULT 0,
  expired_subscriptions INTEGER NOT NULL DEFAULT 0,
  billing_retries INTEGER NOT NULL DEFAULT 0,
  churn_rate REAL,
  PRIMARY KEY (app_apple_id, metric_date)
) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS asc_analytics_daily_metrics (
  app_apple_id TEXT NOT NULL,
  metric_date TEXT NOT NULL,
  impressions_total INTEGER NOT NULL DEFAULT 0,
  impressions_unique INTEGER NOT NULL DEFAULT 0,
  page_views_total INTEGER NOT NULL DEFAULT 0,
  page_views_unique INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (app_apple_id, metric_date)
) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS asc_analytics_source_metrics (
  app_apple_id TEXT NOT NULL,
  metric_date TEXT NOT NULL,
  source TEXT NOT NULL DEFAULT '',
  impressions_total INTEGER NOT NULL DEFAULT 0,
  impressions_unique INTEGER NOT NULL DEFAULT 0,
  page_views_total INTEGER NOT NULL DEFAULT 0,
  page_views_unique INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (app_apple_id, metric_date, source)
) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS read_reports (
  report TEXT NOT NULL,
  day TEXT NOT NULL,
  PRIMARY KEY (report, day)
) WITHOUT ROWID;`;

/** Syncs replace whole days over all apps; the primary keys lead with the app. */
const TABLES_BY_DAY = [
  'asc_daily_metrics',
  'asc_country_metrics',
  'asc_subscription_metrics_daily',
  'asc_analytics_daily_metrics',
  'asc_analytics_source_metrics',
];

export const appStoreDb = () => getDb('app_store_connect', createTables);

function createTables(db: DatabaseSync): void {
  makeTables(db, TABLES);
  for (const table of TABLES_BY_DAY) {
    db.exec(`CREATE INDEX IF NOT EXISTS idx_${table}_metric_date ON ${table} (metric_date)`);
  }
}
