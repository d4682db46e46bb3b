/**
 * Apple Ads' rows in the connector store, and the revenue that RevenueCat attributes to them. A sync
 * replaces the days that it read, all at once.
 */

import type { SQLInputValue } from 'node:sqlite';
import type { LooseRecord } from '#common/loose-values.ts';
import type { SegmentRevenue } from '#integrations/apple-ads/level-revenue.ts';
import {
  appleAdsInstallBreakdownDbFields,
  countryCodes,
  EMPTY_APPLE_ADS_INSTALL_BREAKDOWN,
  type InstallMetricsColumns,
  type MetricLevel,
} from '#integrations/apple-ads/report-rows.ts';
import {
  isProfitabilityAttributionRevenueSegment,
  type RevenueDay,
} from '#integrations/apple-ads/revenue-join.ts';
import { replaceRows } from './row-writes.ts';
import { getDb, inTransaction } from './store.ts';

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
  keywordRows: 'apple_ads_keyword_daily_metrics',
  searchTermRows: 'apple_ads_search_term_daily_metrics',
} as const;

export type AdsCache = {
  campaignRows: readonly AdsCampaignRow[];
  keywordRows: readonly AdsKeywordRow[];
  searchTermRows: readonly AdsSearchTermRow[];
  /** Null when the revenue could not be read: what is stored stays. */
  revenueRows: readonly RevenueDay[] | null;
};

/** What a sync has read: days, both included, of all campaigns unless some are named. */
export type AdsScope = { from: string; to: string; campaignIds?: readonly string[] };

/** Replaces what is stored within the scope. Revenue of whole projects belongs to another sync. */
export function replaceProfitabilityCache(scope: AdsScope, cache: AdsCache): void {
  const { from, to, campaignIds } = scope;
  const db = getDb('monetization');
  db.function('is_attributed', { deterministic: true }, (segmentId: SQLInputValue) =>
    Number(isProfitabilityAttributionRevenueSegment(String(segmentId))),
  );
  const inScope = campaignIds ? 'AND campaign_id IN (SELECT value FROM json_each(?))' : '';
  const campaigns = campaignIds ? [JSON.stringify(campaignIds)] : [];
  inTransaction(db, () => {
    for (const member of ['campaignRows', 'keywordRows', 'searchTermRows'] as const) {
      const table = TABLES[member];
      const rows = cache[member];
      db.prepare(`DELETE FROM ${table} WHERE metric_date BETWEEN ? AND ? ${inScope}`).run(
        from,
        to,
        ...campaigns,
      );
      if (rows[0]) replaceRows(db, table, Object.keys(rows[0]), rows);
    }
    if (!cache.revenueRows) return;
    db.prepare(
      `DELETE FROM revenuecat_revenue_daily
       WHERE metric_date BETWEEN ? AND ? AND is_attributed(segment_id)`,
    ).run(from, to);
    const columns = ['metric_date', 'segment_id', 'segment_name', 'revenue', 'currency'];
    replaceRows(db, 'revenuecat_revenue_daily', columns, cache.revenueRows);
  });
}

// Reading: added up by the database, because a window can hold 200,000 rows

const CAMPAIGN = 'campaign_id AS campaignId, campaign_name AS campaignName';
const AD_GROUP = `${CAMPAIGN}, ad_group_id AS adGroupId, ad_group_name AS adGroupName`;

/** Where each level's figures lie, what tells its rows apart, and what describes them. */
const LEVELS: Readonly<Record<MetricLevel, { table: string; key: string; columns: string }>> = {
  campaign: {
    table: TABLES.campaignRows,
    key: 'campaign_id',
    columns: `${CAMPAIGN}, status, display_status AS displayStatus,
      serving_status AS servingStatus, daily_budget AS dailyBudget,
      campaign_start_date AS campaignStartDate, campaign_end_date AS campaignEndDate,
      bidding_strategy AS biddingStrategy, target_cpa AS targetCpa`,
  },
  adgroup: { table: TABLES.keywordRows, key: 'campaign_id, ad_group_id', columns: AD_GROUP },
  keyword: {
    table: TABLES.keywordRows,
    key: 'campaign_id, keyword_id',
    columns: `${AD_GROUP}, keyword_id AS keywordId, keyword, match_type AS matchType, status,
      default_bid AS bidAmount`,
  },
  search_term: {
    table: TABLES.searchTermRows,
    key: 'campaign_id, search_term',
    columns: `${CAMPAIGN}, search_term AS searchTerm`,
  },
  country: {
    table: TABLES.searchTermRows,
    key: 'country_or_region',
    columns: 'country_or_region AS countryOrRegion',
  },
};

/** Sums over the days, described as on the newest of them, under the names that reports use. */
export type AdsTotal = LooseRecord & { currency: string; sourceRows: number };

export function readAdsTotals(level: MetricLevel, from: string, to: string): AdsTotal[] {
  const { table, key, columns } = LEVELS[level];
  return getDb('monetization')
    .prepare(
      `SELECT MAX(metric_date) AS newest, ${columns}, currency,
         SUM(impressions) AS impressions, SUM(taps) AS taps, SUM(installs) AS installs,
         SUM(spend) AS spend, COUNT(*) AS sourceRows
       FROM ${table} WHERE metric_date BETWEEN ? AND ? GROUP BY ${key}`,
    )
    .all(from, to) as AdsTotal[];
}

/** The countries that each campaign targets, as on its newest day. */
export function readCampaignCountries(from: string, to: string): Map<string, string[]> {
  const campaigns = getDb('monetization')
    .prepare(
      `SELECT MAX(metric_date), campaign_id, countries_or_regions
       FROM apple_ads_campaign_daily_metrics
       WHERE metric_date BETWEEN ? AND ? AND countries_or_regions IS NOT NULL GROUP BY campaign_id`,
    )
    .all(from, to);
  return new Map(
    campaigns.map((row) => [
      String(row.campaign_id),
      countryCodes(String(row.countries_or_regions).split(',')),
    ]),
  );
}

/** What RevenueCat attributes to Apple Ads, added up for each segment. */
export function readAttributedRevenue(from: string, to: string): SegmentRevenue[] {
  const segments = getDb('monetization')
    .prepare(
      `SELECT segment_id, segment_name, currency, SUM(revenue) AS revenue
       FROM revenuecat_revenue_daily WHERE metric_date BETWEEN ? AND ?
       GROUP BY segment_id, segment_name, currency`,
    )
    .all(from, to) as SegmentRevenue[];
  return segments.filter((one) => isProfitabilityAttributionRevenueSegment(one.segment_id));
}
