/** What Apple Ads cost and earned, for the ads screens: by keyword, campaign, country and so on. */

import type { KeywordIntelligencePayload, KeywordIntelligenceQuery } from '#bridge/revenue.ts';
import type { AdsPerformanceRow, AdsTotals } from '#common/ads-payloads.ts';
import { type DayWindow, daysBetween } from '#common/days.ts';
import { type Figure, isOfNewestDays, type PeriodQuery } from '#common/periods.ts';
import {
  buildProfitabilityInsights,
  DEFAULT_MIN_SPEND,
  totalsFor,
} from '#integrations/apple-ads/profitability-result.ts';
import type { MetricLevel } from '#integrations/apple-ads/report-rows.ts';
import { APPLE_ADS_MAX_HISTORY_DAYS } from '#integrations/apple-ads/report-windows.ts';
import { readStore, type StoreReader } from '#main/databases/store-reader.ts';
import { readAdsEarnings } from './earnings.ts';
import { ADS_TABLES, adsWindow } from './entities.ts';

const DEFAULT_DAYS = 14;

// Windows

type WindowQuery = Pick<KeywordIntelligenceQuery, 'from' | 'to' | 'days'> &
  Pick<PeriodQuery, 'ago'>;

function daysOf({ days = 0 }: WindowQuery): number {
  if (!Number.isFinite(days) || days <= 0) return DEFAULT_DAYS;
  return Math.min(Math.max(Math.trunc(days), 1), APPLE_ADS_MAX_HISTORY_DAYS);
}

const NOTHING_STORED: StoreReader = { has: () => false, all: () => [], get: () => undefined };

/** How many of the days that were asked for are known. */
type Covered = DayWindow & Pick<Figure, 'days' | 'asked'>;

function resolveAdsQueryWindow(query: WindowQuery): Covered {
  const read = (store: StoreReader): Covered => {
    const { window, days, asked } = adsWindow(store, { ...query, days: daysOf(query) });
    return { ...window, days, asked };
  };
  return readStore('monetization', read) ?? read(NOTHING_STORED);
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

export type AnalyticsWindow = Covered & { label: string };

export function resolveAdsAnalyticsWindow(
  query: WindowQuery & { allTime?: boolean },
): AnalyticsWindow {
  const window = resolveAdsQueryWindow(query);
  if (!isOfNewestDays(query)) return { ...window, label: 'custom range' };
  const range = query.allTime ? getAdsAnalyticsCacheRange() : null;
  if (range) {
    const days = daysBetween(range.from, range.to).length;
    return { ...range, days, asked: days, label: 'all cached data' };
  }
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
  if (!ADS_TABLES.every(store.has)) return empty;
  const earnings = readAdsEarnings(store, level, { from, to, days: DEFAULT_DAYS, appId });
  const { window, rows, warnings } = earnings;
  const cacheAvailable = ADS_TABLES.some((table) =>
    store.get(`SELECT 1 FROM ${table} WHERE metric_date BETWEEN :from AND :to LIMIT 1`, window),
  );
  if (rows.length === 0 && (level === 'country' || !cacheAvailable)) {
    const kind = level === 'country' ? 'country ' : '';
    const warning = `Apple Ads cache has no ${kind}rows between ${from} and ${to}.`;
    return { ...empty, cacheAvailable, warnings: [warning] };
  }
  return {
    ...empty,
    ...window,
    currency: rows[0]?.currency ?? 'USD',
    totals: totalsForKeywords(rows),
    rows,
    insights: buildProfitabilityInsights(rows, minSpend),
    cacheAvailable,
    warnings,
  };
}

/** Where there are no rows, nothing is known of revenue either. */
export function totalsForKeywords(rows: readonly AdsPerformanceRow[]): AdsTotals {
  const totals = totalsFor(rows);
  return rows.length > 0 ? totals : { ...totals, revenue: null, profit: null };
}
