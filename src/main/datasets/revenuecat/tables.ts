/** The tables of the local RevenueCat data, in the file that it shares with Apple Ads. */

import type { DatabaseSync } from 'node:sqlite';
import { makeTables } from '#main/databases/columns.ts';
import { getDb } from '#main/databases/connector-store.ts';

const TABLES = `
CREATE TABLE IF NOT EXISTS revenuecat_key_projects (
  key_id TEXT NOT NULL,
  project_id TEXT NOT NULL DEFAULT '',
  project_name TEXT,
  icon_url TEXT,
  error TEXT,
  checked_at TEXT,
  PRIMARY KEY (key_id, project_id)
);

CREATE TABLE IF NOT EXISTS revenuecat_projects (
  project_id TEXT PRIMARY KEY,
  project_name TEXT NOT NULL,
  icon_url TEXT,
  -- In which what ads earned was read at the same time; null where it wasn't.
  ads_currency TEXT,
  last_synced_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS revenuecat_overview_metrics (
  project_id TEXT NOT NULL,
  metric_id TEXT NOT NULL,
  name TEXT NOT NULL,
  description TEXT,
  unit TEXT,
  period TEXT,
  value REAL NOT NULL DEFAULT 0,
  last_updated_at INTEGER,
  last_updated_at_iso8601 TEXT,
  last_synced_at TEXT NOT NULL,
  PRIMARY KEY (project_id, metric_id)
);

CREATE TABLE IF NOT EXISTS revenuecat_chart_points (
  project_id TEXT NOT NULL,
  chart_name TEXT NOT NULL,
  metric_date TEXT NOT NULL,
  value REAL NOT NULL DEFAULT 0,
  display_name TEXT,
  description TEXT,
  raw_json TEXT NOT NULL DEFAULT '{}',
  last_synced_at TEXT NOT NULL,
  PRIMARY KEY (project_id, chart_name, metric_date)
);
-- The co-founder's copy asks for the days that are new.
CREATE INDEX IF NOT EXISTS revenuecat_chart_points_by_day ON revenuecat_chart_points (metric_date);

CREATE TABLE IF NOT EXISTS revenuecat_revenue_daily (
  metric_date TEXT NOT NULL,
  segment_id TEXT NOT NULL,
  segment_name TEXT NOT NULL,
  revenue REAL NOT NULL DEFAULT 0,
  currency TEXT NOT NULL DEFAULT 'USD',
  project_id TEXT NOT NULL DEFAULT 'default',
  PRIMARY KEY (metric_date, segment_id)
);
-- Each look at ads asks which days every project has told: one row in a dozen says so.
CREATE INDEX IF NOT EXISTS revenuecat_revenue_daily_told
  ON revenuecat_revenue_daily (project_id, metric_date) WHERE segment_id GLOB 'total:revenue:*';

CREATE TABLE IF NOT EXISTS revenuecat_customers (
  project_id TEXT NOT NULL,
  customer_id TEXT NOT NULL,
  first_seen_at INTEGER,
  last_seen_at INTEGER,
  country TEXT,
  platform TEXT,
  platform_version TEXT,
  app_version TEXT,
  last_synced_at TEXT NOT NULL,
  PRIMARY KEY (project_id, customer_id)
);

CREATE TABLE IF NOT EXISTS revenuecat_transactions (
  project_id TEXT NOT NULL,
  transaction_id TEXT NOT NULL,
  customer_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  type TEXT NOT NULL,
  store TEXT,
  product_id TEXT,
  product_name TEXT,
  country TEXT,
  status TEXT,
  purchased_at INTEGER,
  expires_at INTEGER,
  revenue REAL NOT NULL DEFAULT 0,
  period_revenue REAL,
  currency TEXT,
  environment TEXT,
  last_synced_at TEXT NOT NULL,
  PRIMARY KEY (project_id, transaction_id)
);`;

const createTables = (db: DatabaseSync) => makeTables(db, TABLES);

export const revenueCatDb = () => getDb('monetization', createTables);
