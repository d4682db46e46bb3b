/** The tables that syncs fill. Days are `YYYY-MM-DD`, compared as text; ids of the stores are text. */

import type { DatabaseSync } from 'node:sqlite';
import { INSTALL_COLUMNS } from '#integrations/apple-ads/report-rows.ts';
import type { DbDomain } from './store.ts';

const ADS_MEASURES = `
  impressions INTEGER NOT NULL DEFAULT 0,
  taps INTEGER NOT NULL DEFAULT 0,
  installs INTEGER NOT NULL DEFAULT 0,
  spend REAL NOT NULL DEFAULT 0,
  currency TEXT NOT NULL DEFAULT 'USD',
  ${INSTALL_COLUMNS.map((column) => `${column} INTEGER NOT NULL DEFAULT 0`).join(',\n  ')},
  avg_cpm REAL,
  conversion_rate_tap_through REAL`;

const MONETIZATION = `
CREATE TABLE IF NOT EXISTS local_meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);

CREATE TABLE IF NOT EXISTS apple_ads_keyword_daily_metrics (
  metric_date TEXT NOT NULL,
  campaign_id TEXT NOT NULL,
  campaign_name TEXT NOT NULL DEFAULT '',
  ad_group_id TEXT,
  ad_group_name TEXT,
  keyword_id TEXT NOT NULL,
  keyword TEXT NOT NULL,
  match_type TEXT,
  status TEXT,
  default_bid REAL,
  ${ADS_MEASURES},
  PRIMARY KEY (metric_date, campaign_id, keyword_id)
);

CREATE TABLE IF NOT EXISTS apple_ads_campaign_daily_metrics (
  metric_date TEXT NOT NULL,
  campaign_id TEXT NOT NULL,
  campaign_name TEXT NOT NULL DEFAULT '',
  app_name TEXT,
  app_adam_id TEXT,
  status TEXT,
  display_status TEXT,
  serving_status TEXT,
  supply_sources TEXT,
  countries_or_regions TEXT,
  daily_budget REAL,
  campaign_start_date TEXT,
  campaign_end_date TEXT,
  bidding_strategy TEXT,
  target_cpa REAL,
  ${ADS_MEASURES},
  PRIMARY KEY (metric_date, campaign_id)
);

CREATE TABLE IF NOT EXISTS apple_ads_search_term_daily_metrics (
  metric_date TEXT NOT NULL,
  campaign_id TEXT NOT NULL,
  campaign_name TEXT NOT NULL DEFAULT '',
  ad_group_id TEXT,
  ad_group_name TEXT,
  search_term TEXT NOT NULL,
  match_source TEXT NOT NULL DEFAULT '',
  keyword_id TEXT,
  keyword TEXT,
  country_or_region TEXT NOT NULL DEFAULT '',
  default_bid REAL,
  ${ADS_MEASURES},
  PRIMARY KEY (metric_date, campaign_id, search_term, match_source, country_or_region)
);

CREATE TABLE IF NOT EXISTS revenuecat_revenue_daily (
  metric_date TEXT NOT NULL,
  segment_id TEXT NOT NULL,
  segment_name TEXT NOT NULL,
  revenue REAL NOT NULL DEFAULT 0,
  currency TEXT NOT NULL DEFAULT 'USD',
  PRIMARY KEY (metric_date, segment_id)
);`;

const APP_STORE_CONNECT = `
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
);

CREATE TABLE IF NOT EXISTS asc_country_metrics (
  app_apple_id TEXT NOT NULL,
  metric_date TEXT NOT NULL,
  country TEXT NOT NULL,
  downloads REAL NOT NULL DEFAULT 0,
  revenue REAL NOT NULL DEFAULT 0,
  PRIMARY KEY (app_apple_id, metric_date, country)
);

CREATE TABLE IF NOT EXISTS asc_subscription_metrics_daily (
  app_apple_id TEXT NOT NULL,
  metric_date TEXT NOT NULL,
  mrr_usd REAL NOT NULL DEFAULT 0,
  arpu_usd REAL NOT NULL DEFAULT 0,
  paying_subscribers INTEGER NOT NULL DEFAULT 0,
  new_subscriptions INTEGER NOT NULL DEFAULT 0,
  canceled_subscriptions INTEGER NOT NULL DEFAULT 0,
  refunded_subscriptions INTEGER NOT NULL DEFAULT 0,
  reactivated_subscriptions INTEGER NOT NULL DEFAULT 0,
  trial_starts INTEGER NOT NULL DEFAULT 0,
  trial_conversions INTEGER NOT NULL DEFAULT 0,
  expired_subscriptions INTEGER NOT NULL DEFAULT 0,
  billing_retries INTEGER NOT NULL DEFAULT 0,
  churn_rate REAL NOT NULL DEFAULT 0,
  PRIMARY KEY (app_apple_id, metric_date)
);

CREATE TABLE IF NOT EXISTS asc_analytics_daily_metrics (
  app_apple_id TEXT NOT NULL,
  metric_date TEXT NOT NULL,
  impressions_total INTEGER NOT NULL DEFAULT 0,
  impressions_unique INTEGER NOT NULL DEFAULT 0,
  page_views_total INTEGER NOT NULL DEFAULT 0,
  page_views_unique INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (app_apple_id, metric_date)
);

CREATE TABLE IF NOT EXISTS asc_analytics_source_metrics (
  app_apple_id TEXT NOT NULL,
  metric_date TEXT NOT NULL,
  source TEXT NOT NULL DEFAULT '',
  impressions_total INTEGER NOT NULL DEFAULT 0,
  impressions_unique INTEGER NOT NULL DEFAULT 0,
  page_views_total INTEGER NOT NULL DEFAULT 0,
  page_views_unique INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (app_apple_id, metric_date, source)
);`;

const GOOGLE_PLAY = `
CREATE TABLE IF NOT EXISTS google_play_vitals_daily (
  package_name TEXT NOT NULL,
  metric_date TEXT NOT NULL,
  crash_rate REAL,
  user_perceived_crash_rate REAL,
  anr_rate REAL,
  user_perceived_anr_rate REAL,
  distinct_users INTEGER,
  PRIMARY KEY (package_name, metric_date)
);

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
  source_object TEXT,
  PRIMARY KEY (package_name, metric_date)
);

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
);

CREATE TABLE IF NOT EXISTS google_play_store_performance_daily (
  package_name TEXT NOT NULL,
  metric_date TEXT NOT NULL,
  store_listing_acquisitions INTEGER NOT NULL DEFAULT 0,
  store_listing_visitors INTEGER NOT NULL DEFAULT 0,
  store_listing_conversion_rate REAL NOT NULL DEFAULT 0,
  PRIMARY KEY (package_name, metric_date)
);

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
);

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
  ON google_play_reviews (package_name, review_last_modified_at DESC, review_id DESC);`;

/** Syncs replace whole days over all apps; the primary keys lead with the app. */
const DAY_INDEXES: Partial<Record<DbDomain, readonly string[]>> = {
  app_store_connect: [
    'asc_daily_metrics',
    'asc_country_metrics',
    'asc_subscription_metrics_daily',
    'asc_analytics_daily_metrics',
    'asc_analytics_source_metrics',
  ],
};

export function migrateDomain(db: DatabaseSync, domain: DbDomain): void {
  if (domain === 'monetization') {
    db.exec(MONETIZATION);
    addLaterAdsColumns(db);
  }
  if (domain === 'app_store_connect') db.exec(APP_STORE_CONNECT);
  if (domain === 'google_play') db.exec(GOOGLE_PLAY);
  for (const table of DAY_INDEXES[domain] ?? []) {
    db.exec(`CREATE INDEX IF NOT EXISTS idx_${table}_metric_date ON ${table} (metric_date)`);
  }
}

/** Files of earlier versions lack these. */
function addLaterAdsColumns(db: DatabaseSync): void {
  const keywords = 'apple_ads_keyword_daily_metrics';
  const campaigns = 'apple_ads_campaign_daily_metrics';
  for (const column of ['ad_group_id', 'ad_group_name', 'match_type', 'status']) {
    ensureColumn(db, keywords, column, 'TEXT');
  }
  ensureColumn(db, keywords, 'default_bid', 'REAL');
  for (const table of [campaigns, keywords, 'apple_ads_search_term_daily_metrics']) {
    for (const column of INSTALL_COLUMNS) {
      ensureColumn(db, table, column, 'INTEGER NOT NULL DEFAULT 0');
    }
    ensureColumn(db, table, 'avg_cpm', 'REAL');
    ensureColumn(db, table, 'conversion_rate_tap_through', 'REAL');
  }
  for (const column of ['campaign_start_date', 'campaign_end_date', 'bidding_strategy']) {
    ensureColumn(db, campaigns, column, 'TEXT');
  }
  ensureColumn(db, campaigns, 'target_cpa', 'REAL');
}

export function ensureColumn(
  db: DatabaseSync,
  table: string,
  column: string,
  definition: string,
): void {
  if (tableColumns(db, table).includes(column)) return;
  db.exec(`ALTER TABLE ${quoted(table)} ADD COLUMN ${quoted(column)} ${definition}`);
}

export function tableColumns(db: DatabaseSync, table: string, schema = 'main'): string[] {
  const columns = db.prepare(`PRAGMA ${schema}.table_info(${quoted(table)})`).all();
  return columns.map((column) => String(column.name));
}

export const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`;
