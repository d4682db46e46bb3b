/**
 * Apple Ads' rows in the connector store, and the revenue that RevenueCat attributes to them. A sync
 * replaces the days that it read, all at once.
 */

import { daysBetween } from '#common/days.ts';
import {
  appleAdsInstallBreakdownDbFields,
  EMPTY_APPLE_ADS_INSTALL_BREAKDOWN,
  type InstallMetricsColumns,
} from '#integrations/apple-ads/install-counts.ts';
import type { RevenueDay } from '#integrations/apple-ads/revenue-chart.ts';
import { inTransaction } from '#main/databases/connector-store.ts';
import { writeAttribution } from '#main/datasets/revenuecat/attribution.ts';
import { revenueCatDb } from '#main/datasets/revenuecat/tables.ts';
import { replaceRows } from '#main/datasets/row-writes.ts';
import { appleAdsDb } from './tables.ts';

type CampaignDay = InstallMetricsColumns & {
  metric_date: string;
  campaign_id: string;
  campaign_name: string;
  impressions: number;
  taps: number;
  installs: number;
  spend: number;
  currency: string;
};

export type AdsCampaignRow = CampaignDay & {
  app_name: string | null;
  app_adam_id: string | null;
  status: string | null;
  display_status: string | null;
  serving_status: string | null;
  /** Codes joined by commas, like the countries. */
  supply_sources: string | null;
  countries_or_regions: string | null;
  daily_budget: number | null;
  campaign_start_date: string | null;
  campaign_end_date: string | null;
  bidding_strategy: string | null;
  target_cpa: number | null;
};

export type AdsAdGroupRow = CampaignDay & {
  ad_group_id: string;
  ad_group_name: string;
  status: string | null;
};

export type AdsCountryRow = CampaignDay & { country_or_region: string };

export type AdsKeywordRow = CampaignDay & {
  ad_group_id: string | null;
  ad_group_name: string | null;
  keyword_id: string;
  keyword: string;
  match_type: string | null;
  status: string | null;
  default_bid: number | null;
};

export type AdsSearchTermRow = CampaignDay & {
  ad_group_id: string | null;
  ad_group_name: string | null;
  search_term: string;
  match_source: string;
  keyword_id: string | null;
  keyword: string | null;
  /** Empty when Apple named none. */
  country_or_region: string;
  default_bid: number | null;
};

export const defaultInstallMetricsRow = (): InstallMetricsColumns =>
  appleAdsInstallBreakdownDbFields(EMPTY_APPLE_ADS_INSTALL_BREAKDOWN);

const TABLES = {
  campaignRows: 'apple_ads_campaign_daily_metrics',
  adGroupRows: 'apple_ads_ad_group_daily_metrics',
  countryRows: 'apple_ads_country_daily_metrics',
  keywordRows: 'apple_ads_keyword_daily_metrics',
  searchTermRows: 'apple_ads_search_term_daily_metrics',
} as const;

type AdsCache = {
  campaignRows: readonly AdsCampaignRow[];
  adGroupRows: readonly AdsAdGroupRow[];
  countryRows: readonly AdsCountryRow[];
  keywordRows: readonly AdsKeywordRow[];
  searchTermRows: readonly AdsSearchTermRow[];
  /** By project. What is stored of those that could not be read stays. */
  revenue: ReadonlyMap<string, { rows: readonly RevenueDay[] }>;
};

/** What a sync has read: days, both included, of all campaigns unless some are named. */
type AdsScope = { from: string; to: string; campaignIds?: readonly string[] };

/** Replaces what is stored within the scope. Revenue of whole projects belongs to another sync. */
export function replaceProfitabilityCache(scope: AdsScope, cache: AdsCache): void {
  const { from, to, campaignIds } = scope;
  const db = appleAdsDb();
  revenueCatDb();
  const inScope = campaignIds ? 'AND campaign_id IN (SELECT value FROM json_each(?))' : '';
  const campaigns = campaignIds ? [JSON.stringify(campaignIds)] : [];
  inTransaction(db, () => {
    for (const [member, table] of Object.entries(TABLES) as [keyof typeof TABLES, string][]) {
      const rows = cache[member];
      const remove = db.prepare(`DELETE FROM ${table} WHERE metric_date = ? ${inScope}`);
      for (const day of daysBetween(from, to)) remove.run(day, ...campaigns);
      if (rows[0]) replaceRows(db, table, Object.keys(rows[0]), rows);
    }
    for (const [projectId, { rows }] of cache.revenue) writeAttribution(db, projectId, scope, rows);
  });
}
