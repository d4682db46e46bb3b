/** Google Play's tables in the connector store. Days are `YYYY-MM-DD`, compared as text; ids of the stores are text. */

import type { DatabaseSync } from 'node:sqlite';
import { storedDay } from '#common/datasets.ts';
import { makeTables } from '#main/databases/columns.ts';
import { getDb } from '#main/databases/connector-store.ts';

/** An app's days lie side by side, as in the App Store's tables. */
const TABLES = `
CREATE TABLE IF NOT EXISTS google_play_vitals_daily (
  package_name TEXT NOT NULL,
  metric_date TEXT NOT NULL,
  crash_rate REAL,
  user_perceived_crash_rate REAL,
  anr_rate REAL,
  user_perceived_anr_rate REAL,
  distinct_users INTEGER,
  PRIMARY KEY (package_name, metric_date)
) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS google_play_daily_metrics (
  package_name TEXT NOT NULL,
  app_name TEXT,
  metric_date TEXT NOT NULL,
  device_acquisitions INTEGER,
  user_acquisitions INTEGER,
  installs INTEGER,
  install_base INTEGER,
  current_device_installs INTEGER,
  current_user_installs INTEGER,
  daily_device_installs INTEGER,
  daily_user_installs INTEGER,
  daily_device_uninstalls INTEGER,
  daily_user_uninstalls INTEGER,
  first_opens INTEGER,
  mau INTEGER,
  crashes INTEGER,
  anrs INTEGER,
  crash_rate REAL,
  anr_rate REAL,
  ratings_count INTEGER,
  average_rating REAL,
  estimated_revenue REAL,
  subscription_revenue REAL,
  sales_orders REAL,
  source_object TEXT,
  PRIMARY KEY (package_name, metric_date)
) WITHOUT ROWID;
-- From which day to which the sales of all apps reach.
CREATE INDEX IF NOT EXISTS google_play_days_of_sales ON google_play_daily_metrics (metric_date)
  WHERE estimated_revenue IS NOT NULL;

CREATE TABLE IF NOT EXISTS google_play_country_metrics (
  package_name TEXT NOT NULL,
  metric_date TEXT NOT NULL,
  country TEXT NOT NULL DEFAULT '',
  device_acquisitions INTEGER,
  installs INTEGER,
  store_listing_acquisitions INTEGER,
  store_listing_visitors INTEGER,
  ratings_count INTEGER,
  average_rating REAL,
  source_object TEXT,
  PRIMARY KEY (package_name, metric_date, country)
) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS google_play_store_performance_daily (
  package_name TEXT NOT NULL,
  metric_date TEXT NOT NULL,
  store_listing_acquisitions INTEGER NOT NULL DEFAULT 0,
  store_listing_visitors INTEGER NOT NULL DEFAULT 0,
  store_listing_conversion_rate REAL NOT NULL DEFAULT 0,
  PRIMARY KEY (package_name, metric_date)
) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS google_play_store_performance_breakdowns (
  package_name TEXT NOT NULL,
  metric_date TEXT NOT NULL,
  breakdown TEXT NOT NULL DEFAULT '',
  country TEXT NOT NULL DEFAULT '',
  traffic_source TEXT NOT NULL DEFAULT '',
  search_term TEXT NOT NULL DEFAULT '',
  utm_source TEXT NOT NULL DEFAULT '',
  utm_campaign TEXT NOT NULL DEFAULT '',
  store_listing_acquisitions INTEGER NOT NULL DEFAULT 0,
  store_listing_visitors INTEGER NOT NULL DEFAULT 0,
  store_listing_conversion_rate REAL NOT NULL DEFAULT 0,
  PRIMARY KEY (
    package_name, metric_date, breakdown, country, traffic_source, search_term, utm_source,
    utm_campaign
  )
) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS google_play_report_imports (
  bucket TEXT NOT NULL,
  object_name TEXT NOT NULL,
  object_generation TEXT NOT NULL DEFAULT '',
  report_type TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'imported',
  daily_rows INTEGER NOT NULL DEFAULT 0,
  country_rows INTEGER NOT NULL DEFAULT 0,
  breakdown_rows INTEGER NOT NULL DEFAULT 0,
  imported_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  error TEXT,
  PRIMARY KEY (bucket, object_name, object_generation)
);

CREATE TABLE IF NOT EXISTS google_play_reviews (
  package_name TEXT NOT NULL,
  review_id TEXT NOT NULL,
  author_name TEXT,
  reviewer_language TEXT,
  star_rating INTEGER,
  review_title TEXT,
  review_text TEXT,
  review_last_modified_at TEXT,
  app_version_name TEXT,
  app_version_code INTEGER,
  device TEXT,
  developer_reply_text TEXT,
  developer_reply_last_modified_at TEXT,
  source_object TEXT,
  PRIMARY KEY (package_name, review_id)
);

CREATE INDEX IF NOT EXISTS idx_google_play_reviews_package_modified
  ON google_play_reviews (package_name, review_last_modified_at DESC, review_id DESC);

-- The co-founder's copy asks for the days that are new.
CREATE INDEX IF NOT EXISTS google_play_country_metrics_by_day
  ON google_play_country_metrics (metric_date);
CREATE INDEX IF NOT EXISTS google_play_breakdowns_by_day
  ON google_play_store_performance_breakdowns (metric_date);
CREATE INDEX IF NOT EXISTS google_play_reviews_by_day
  ON google_play_reviews (${storedDay(['review_last_modified_at'])});`;

export const googlePlayDb = () => getDb('google_play', createTables);

const createTables = (db: DatabaseSync) => makeTables(db, TABLES);
