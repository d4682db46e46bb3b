/** How profitable the user's Apple Ads are, from what the syncs have stored on this machine. */

import { joinRevenue } from '#integrations/apple-ads/level-revenue.ts';
import {
  APPLE_REPORTS,
  type AppleAdsProfitabilityResult,
  buildProfitabilityInsights,
  DEFAULT_MIN_SPEND,
  type ProfitabilityQuery,
  totalsFor,
} from '#integrations/apple-ads/profitability-result.ts';
import type { MetricLevel } from '#integrations/apple-ads/report-rows.ts';
import { resolveWindow } from '#integrations/apple-ads/report-windows.ts';
import { readerOf } from '#main/databases/store-reader.ts';
import { readSegmentRevenue } from '#main/datasets/revenuecat/attribution.ts';
import { knownAdsDays, readAdsCampaigns, readAdsEntities } from './entities.ts';
import { appleAdsDb } from './tables.ts';

export function computeLocalProfitability(query: ProfitabilityQuery): AppleAdsProfitabilityResult {
  const { level = 'keyword', minSpend = DEFAULT_MIN_SPEND, includeInsights = true } = query;
  const store = readerOf(appleAdsDb());
  const window = knownAdsDays(store, resolveWindow(query));
  const campaignsById = readAdsCampaigns(store, window);
  const read = (wanted: MetricLevel) =>
    readAdsEntities(store, wanted, { window, campaigns: campaignsById, isBrief: true }).map(
      ({ trend: _, ...row }) => row,
    );
  const joined = joinRevenue(level, read(level), {
    campaigns: campaignsById,
    segments: (wanted) => readSegmentRevenue(store, wanted, window),
    keywords: () => read('keyword'),
  });
  const rows = joined.rows.sort((one, other) => other.spend - one.spend);
  const isCountry = level === 'country';
  const campaigns = new Map(
    rows.filter((row) => row.campaignId).map((row) => [row.campaignId, row.campaignName]),
  );
  return {
    level,
    dateRange: window,
    currency: rows[0]?.currency ?? 'USD',
    campaigns: isCountry ? [] : [...campaigns].map(([id, name]) => ({ id, name })),
    rows,
    totals: totalsFor(rows),
    ...(includeInsights && { insights: buildProfitabilityInsights(rows, minSpend) }),
    meta: {
      source: 'live',
      appleReport: APPLE_REPORTS[level],
      revenueSource: 'revenuecat_charts',
      revenueSegmentId: isCountry ? 'attribution_keyword' : null,
      revenueAttributionAvailable: rows.some((row) => row.revenue !== null),
      warnings: [
        isCountry
          ? 'Served by Orvanta Local connector from on-device search-term and keyword cache.'
          : 'Served by Orvanta Local connector from on-device data.',
        ...joined.warnings,
      ],
    },
  };
}
