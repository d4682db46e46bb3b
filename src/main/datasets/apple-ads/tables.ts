/** Apple Ads' tables in the connector store. Days are `YYYY-MM-DD`, compared as text; ids of the stores are text. */

import type { DatabaseSync } from 'node:sqlite';
import { INSTALL_COLUMNS } from '#integrations/apple-ads/install-counts.ts';
import { makeTables } from '#main/databases/columns.ts';
import { getDb } from '#main/databases/connector-store.ts';

const ADS_MEASURES = `
  impressions INTEGER NOT NULL DEFAULT 0,
  taps INTEGER NOT NULL DEFAULT 0,
  installs INTEGER NOT NULL DEFAULT 0,
  spend REAL NOT NULL DEFAULT 0,
  currency TEXT NOT NULL DEFAULT 'USD',
  ${INSTALL_COLUMNS.map((column) => `${column} INTEGER NOT NULL DEFAULT 0`).join(',\n  ')},
  avg_cpm REAL,
  conversion_rate_tap_through REAL`;

const TABLES = `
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

CREATE TABLE IF NOT EXISTS apple_ads_ad_group_daily_metrics (
  metric_date TEXT NOT NULL,
  campaign_id TEXT NOT NULL,
  campaign_name TEXT NOT NULL DEFAULT '',
  ad_group_id TEXT NOT NULL,
  ad_group_name TEXT NOT NULL DEFAULT '',
  status TEXT,
  ${ADS_MEASURES},
  PRIMARY KEY (metric_date, campaign_id, ad_group_id)
);

CREATE TABLE IF NOT EXISTS apple_ads_country_daily_metrics (
  metric_date TEXT NOT NULL,
  campaign_id TEXT NOT NULL,
  campaign_name TEXT NOT NULL DEFAULT '',
  country_or_region TEXT NOT NULL,
  ${ADS_MEASURES},
  PRIMARY KEY (metric_date, campaign_id, country_or_region)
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
);`;

export const appleAdsDb = () => getDb('monetization', createTables);

const createTables = (db: DatabaseSync) => makeTables(db, TABLES);
