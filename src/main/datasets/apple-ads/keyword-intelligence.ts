/** What Apple Ads cost and earned, for the ads screens: by keyword, campaign, country and so on. */

import type { KeywordIntelligencePayload, KeywordIntelligenceQuery } from '#bridge/revenue.ts';
import type { AdsPerformanceRow, AdsTotals, ProfitabilityInsight } from '#common/ads-payloads.ts';
import type { DayWindow } from '#common/days.ts';
import { joinRevenue } from '#integrations/apple-ads/level-revenue.ts';
import {
  buildProfitabilityInsights,
  DEFAULT_MIN_SPEND,
  totalsFor,
} from '#integrations/apple-ads/profitability-result.ts';
import type { MetricLevel } from '#integrations/apple-ads/report-rows.ts';
import {
  APPLE_ADS_MAX_HISTORY_DAYS,
  resolveWindow,
} from '#integrations/apple-ads/report-windows.ts';
import { readStore, type StoreReader } from '#main/databases/store-reader.ts';
import { readSegmentRevenue } from '#main/datasets/revenuecat/attribution.ts';
import {
  ADS_TABLES,
  type AdsCampaign,
  knownAdsDays,
  readAdsCampaigns,
  readAdsEntities,
} from './entities.ts';

const DEFAULT_DAYS = 14;

// Windows

type WindowQuery = Pick<KeywordIntelligenceQuery, 'from' | 'to' | 'days'>;

function daysOf({ days = 0 }: WindowQuery): number {
  if (!Number.isFinite(days) || days <= 0) return DEFAULT_DAYS;
  return Math.min(Math.max(Math.trunc(days), 1), APPLE_ADS_MAX_HISTORY_DAYS);
}

/** Unlike the store's, these windows count today as one of their days. */
function resolveAdsQueryWindow(query: WindowQuery): DayWindow {
  return resolveWindow({ ...query, days: daysOf(query) });
}

/** The first and the last day of which anything is stored. */
function getAdsAnalyticsCacheRange(): DayWindow | null {
  return readStore('monetization', (store) => {
    const ranges = ADS_TABLES.filter(store.has).map((table) =>
      store.get<{ first: string | null; last: string | null }>(
        `SELECT MIN(metric_date) AS first, MAX(metric_date) AS last FROM ${table}`,
      ),
    );
    const days = ranges.flatMap((range) => [range?.first ?? [], range?.last ?? []].flat()).sort();
    const [from, to] = [days[0], days.at(-1)];
    return from && to ? { from, to } : null;
  });
}

export type AnalyticsWindow = DayWindow & { label: string };

export function resolveAdsAnalyticsWindow(
  query: WindowQuery & { allTime?: boolean },
): AnalyticsWindow {
  const window = resolveAdsQueryWindow(query);
  if (query.from && query.to) return { ...window, label: 'custom range' };
  const range = query.allTime ? getAdsAnalyticsCacheRange() : null;
  if (range) return { ...range, label: 'all cached data' };
  return { ...window, label: `last ${daysOf(query)} days` };
}

// The payload

const LEVELS: readonly string[] = ['campaign', 'adgroup', 'search_term', 'country'];

type Payload = KeywordIntelligencePayload & { level: MetricLevel };

function emptyKeywordIntelligencePayload(query: KeywordIntelligenceQuery): Payload {
  const { appId, level = '' } = query;
  return {
    ...resolveAdsQueryWindow(query),
    appId: appId?.trim() || null,
    level: LEVELS.includes(level) ? (level as MetricLevel) : 'keyword',
    currency: 'USD',
    totals: totalsForKeywords([]),
    rows: [],
    insights: [],
    source: 'connector-cache',
    cacheAvailable: false,
    warnings: [],
  };
}

export function getKeywordIntelligencePayload(
  query: KeywordIntelligenceQuery = {},
): KeywordIntelligencePayload {
  const empty = emptyKeywordIntelligencePayload(query);
  const read = (store: StoreReader) => payloadOf(store, empty, query.minSpend ?? DEFAULT_MIN_SPEND);
  return readStore('monetization', read) ?? empty;
}

function payloadOf(store: StoreReader, empty: Payload, minSpend: number): Payload {
  const { from, to, appId, level } = empty;
  const isCountry = level === 'country';
  if (!ADS_TABLES.every(store.has)) {
    const warning = 'Apple Ads search term cache is required for country rollups.';
    return { ...empty, warnings: isCountry ? [warning] : [] };
  }
  const window = knownAdsDays(store, { from, to });
  const cacheAvailable = ADS_TABLES.some((table) =>
    store.get(`SELECT 1 FROM ${table} WHERE metric_date BETWEEN :from AND :to LIMIT 1`, window),
  );
  const campaigns = readAdsCampaigns(store, window);
  const others = new Set(
    appId ? [...campaigns.values()].filter(isOfAnotherApp(appId)).map((one) => one.campaignId) : [],
  );
  const wanted = { window, campaigns, others };
  const entities = readAdsEntities(store, level, wanted);
  if (entities.length === 0 && (isCountry || !cacheAvailable)) {
    const warning = `Apple Ads cache has no ${isCountry ? 'country ' : ''}rows between ${from} and ${to}.`;
    return { ...empty, cacheAvailable, warnings: [warning] };
  }

  const joined = joinRevenue(level, entities, {
    campaigns,
    segments: (wantedLevel) => readSegmentRevenue(store, wantedLevel, window),
    keywords: () => readAdsEntities(store, 'keyword', { ...wanted, isBrief: true }),
  });
  const rows = joined.rows.sort((one, other) => other.spend - one.spend);
  const hasRevenue = rows.some((row) => row.revenue !== null);
  return {
    ...empty,
    ...window,
    currency: rows[0]?.currency ?? 'USD',
    totals: totalsForKeywords(rows),
    rows: isCountry ? rows.map((row) => ({ ...row, revenueMatched: Boolean(row.revenue) })) : rows,
    insights: buildKeywordInsights(rows, minSpend),
    cacheAvailable,
    warnings: [...(isCountry ? countryWarnings(hasRevenue) : []), ...joined.warnings],
  };
}

/** A campaign whose app Apple didn't name counts for every app. */
const isOfAnotherApp =
  (appId: string) =>
  ({ appAdamId }: AdsCampaign): boolean =>
    appAdamId !== null && appAdamId !== appId;

const countryWarnings = (hasRevenue: boolean): string[] => [
  'Country spend and installs are rolled up from local Apple Search Ads search-term cache by countryOrRegion.',
  'Country revenue is derived from keyword-level RevenueCat attribution and campaign targeting countries.',
  ...(hasRevenue ? [] : ['RevenueCat keyword revenue is not available in the local cache yet.']),
];

/** Where there are no rows, nothing is known of revenue either. */
function totalsForKeywords(rows: readonly AdsPerformanceRow[]): AdsTotals {
  const totals = totalsFor(rows);
  return rows.length > 0 ? totals : { ...totals, revenue: null, profit: null };
}

const INSIGHT_DETAILS: Readonly<
  Record<ProfitabilityInsight['type'], (minSpend: number) => string>
> = {
  scale: (minSpend) => `ROAS >= 1.5 with at least ${minSpend} spend.`,
  wasting_spend: (minSpend) => `Spend >= ${minSpend} with weak ROAS or zero installs.`,
  profitable: () => 'Highest profit after subtracting Apple Ads spend from RevenueCat revenue.',
  no_revenue_attribution: () =>
    'RevenueCat did not expose a matching Apple Search Ads keyword segment.',
  needs_more_data: () => 'No strong winners or losers crossed the current spend threshold.',
};

function buildKeywordInsights(
  rows: readonly AdsPerformanceRow[],
  minSpend: number,
): ProfitabilityInsight[] {
  return buildProfitabilityInsights(rows, minSpend).map((insight) => ({
    ...insight,
    detail: INSIGHT_DETAILS[insight.type](minSpend),
  }));
}
