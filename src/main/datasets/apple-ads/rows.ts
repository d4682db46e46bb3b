/**
 * Apple Ads' rows in the connector store, and the revenue that RevenueCat attributes to them. A sync
 * replaces the days that it read, all at once.
 */

import { daysBetween } from '#common/days.ts';
import type { AdsHistory } from '#integrations/apple-ads/history.ts';
import type { RevenueDay } from '#integrations/apple-ads/revenue-chart.ts';
import { inTransaction } from '#main/databases/connector-store.ts';
import { writeDays } from '#main/databases/written-days.ts';
import { writeAttribution } from '#main/datasets/revenuecat/attribution.ts';
import { revenueCatDb } from '#main/datasets/revenuecat/tables.ts';
import { replaceRows } from '#main/datasets/row-writes.ts';
import { appleAdsDb } from './tables.ts';

const TABLES = {
  campaignRows: 'apple_ads_campaign_daily_metrics',
  adGroupRows: 'apple_ads_ad_group_daily_metrics',
  countryRows: 'apple_ads_country_daily_metrics',
  keywordRows: 'apple_ads_keyword_daily_metrics',
  searchTermRows: 'apple_ads_search_term_daily_metrics',
} as const;

type AdsCache = Omit<AdsHistory, 'from'> & {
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
    writeDays(db, Object.values(TABLES), scope, () => {
      for (const [member, table] of Object.entries(TABLES) as [keyof typeof TABLES, string][]) {
        const rows = cache[member];
        const remove = db.prepare(`DELETE FROM ${table} WHERE metric_date = ? ${inScope}`);
        for (const day of daysBetween(from, to)) remove.run(day, ...campaigns);
        if (rows[0]) replaceRows(db, table, Object.keys(rows[0]), rows);
      }
    });
    for (const [projectId, { rows }] of cache.revenue) writeAttribution(db, projectId, scope, rows);
  });
}
