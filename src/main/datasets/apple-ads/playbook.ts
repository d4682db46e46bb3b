/** The Apple Ads playbook: what is missing to know what ads earn, and what follows once it is known. */

import type {
  KeywordIntelligencePayload,
  RoasWorkflowPayload,
  RoasWorkflowQuery,
} from '#bridge/revenue.ts';
import {
  playbookStatusOf,
  type ReviewCountryGate,
  recommendationsOf,
} from '#common/ads-playbook.ts';
import { countryCodes } from '#integrations/apple-ads/report-rows.ts';
import { reviewCountryGate } from '#integrations/apple-ads/review-gate.ts';
import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import { readStore, type StoreReader } from '#main/databases/store-reader.ts';
import { hasAppleAdsRevenueSegments } from '#main/datasets/revenuecat/attribution.ts';
import { ADS_TABLES } from './entities.ts';
import { getKeywordIntelligencePayload } from './keyword-intelligence.ts';

type RoasFigures = Pick<KeywordIntelligencePayload, 'insights' | 'level' | 'currency'> & {
  hasAppleAdsCache: boolean;
  hasAttribution: boolean;
  /** Of the chosen app. */
  campaigns: StoredCampaign[] | null;
  /** What its ads earn in each country. */
  profits: [country: string, profit: number | null][];
  attribution: RoasWorkflowPayload['attribution'];
};

const NOTHING_STORED = { hasAppleAdsCache: false, hasAttribution: false, campaigns: null };

/** All that the playbook reads of the store. */
export function readRoasFigures(query: RoasWorkflowQuery): RoasFigures {
  const appId = query.appId?.trim();
  const stored = readStore('monetization', (store) => ({
    hasAppleAdsCache: ADS_TABLES.some(
      (table) => store.has(table) && store.get(`SELECT 1 FROM ${table} LIMIT 1`),
    ),
    hasAttribution: hasAppleAdsRevenueSegments(store),
    campaigns: appId ? readAppCampaigns(store, appId) : null,
  }));
  const { rows, insights, level, currency } = getKeywordIntelligencePayload(query);
  const keywords =
    level === 'keyword' ? rows : getKeywordIntelligencePayload({ ...query, level: 'keyword' }).rows;
  const countries = appId ? getKeywordIntelligencePayload({ ...query, level: 'country' }).rows : [];
  return {
    profits: countries.map(({ id, profit }) => [id, profit]),
    ...(stored ?? NOTHING_STORED),
    ...{ insights, level, currency },
    attribution: attributionOf(keywords, currency),
  };
}

export async function getRoasWorkflowPayload(
  database: Pick<DesktopDatabase, 'hasConnectedCredential'>,
  query: RoasWorkflowQuery = {},
  read: (query: RoasWorkflowQuery) => RoasFigures | Promise<RoasFigures> = readRoasFigures,
): Promise<RoasWorkflowPayload> {
  const appleSearchAdsConnected = database.hasConnectedCredential('apple_search_ads');
  const revenueCatConnected = database.hasConnectedCredential('revenuecat');
  const { hasAppleAdsCache, hasAttribution, ...figures } = await read(query);
  const playbook = playbookStatusOf({
    appleSearchAdsConnected,
    revenueCatConnected,
    hasAttribution,
    isSynced: hasAppleAdsCache,
  });

  const { insights, level, currency, campaigns, profits, attribution } = figures;
  const appId = query.appId?.trim();
  const reviewGate =
    appId && campaigns && appleSearchAdsConnected
      ? await gateOf({ appId, campaigns, profits, minRating: query.minRating })
      : null;
  return {
    playbook,
    recommendations: recommendationsOf({
      steps: playbook.steps,
      insights,
      level,
      currency,
      reviewGate,
    }),
    reviewGate,
    attribution,
    source: 'local',
  };
}

const SAMPLED_KEYWORDS = 10;

/** The keywords that earned most, on the same days and for the same apps as all that stands beside them. */
function attributionOf(
  keywords: KeywordIntelligencePayload['rows'],
  currency: string,
): RoasWorkflowPayload['attribution'] {
  const sums = new Map<string, number>();
  for (const { name, revenue } of keywords) {
    if (revenue) sums.set(name, (sums.get(name) ?? 0) + revenue);
  }
  const rows = [...sums]
    .sort(([, one], [, other]) => other - one)
    .slice(0, SAMPLED_KEYWORDS)
    .map(([keyword, totalRevenue]) => ({
      mediaSource: 'Apple Search Ads',
      campaign: null,
      adGroup: null,
      keyword,
      country: null,
      customerCount: 0,
      totalRevenue,
    }));
  if (rows.length === 0) return null;
  return {
    sampleSize: rows.length,
    customersWithAttribution: rows.length,
    appleSearchAdsAttributed: rows.length,
    attributionEnabled: true,
    currency,
    rows,
  };
}

type StoredCampaign = {
  name: string;
  status: string | null;
  displayStatus: string | null;
  countries: string | null;
};

function gateOf({
  appId,
  campaigns,
  profits,
  minRating,
}: Pick<RoasFigures, 'profits'> & {
  appId: string;
  campaigns: readonly StoredCampaign[];
  minRating: number | undefined;
}): Promise<ReviewCountryGate> {
  const targeted = campaigns.map((campaign) => ({
    ...campaign,
    // Files of earlier versions hold a JSON list.
    countries: countryCodes(campaign.countries?.split(/[^a-z]+/i)),
  }));
  const advice = 'Consider pausing or removing this country from campaigns.';
  return reviewCountryGate({
    appId,
    campaigns: targeted,
    profits: new Map(profits),
    advice,
    minRating,
  });
}

/** As on their newest day. */
function readAppCampaigns(store: StoreReader, appId: string): StoredCampaign[] | null {
  const [table] = ADS_TABLES;
  if (!store.has(table)) return null;
  return store.all(
    `SELECT MAX(metric_date), campaign_name AS name, status, display_status AS displayStatus,
       countries_or_regions AS countries
     FROM ${table} WHERE app_adam_id = ? GROUP BY campaign_id`,
    appId,
  );
}
