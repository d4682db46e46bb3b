/** How profitable the user's Apple Ads are, from what the syncs have stored on this machine. */

import {
  APPLE_REPORTS,
  type AppleAdsProfitabilityResult,
  buildProfitabilityInsights,
  DEFAULT_MIN_SPEND,
  type ProfitabilityQuery,
  totalsFor,
} from '#integrations/apple-ads/profitability-result.ts';
import { DEFAULT_WINDOW_DAYS } from '#integrations/apple-ads/report-windows.ts';
import { readerOf } from '#main/databases/store-reader.ts';
import { readAdsEarnings } from './earnings.ts';
import { appleAdsDb } from './tables.ts';

export function computeLocalProfitability(query: ProfitabilityQuery): AppleAdsProfitabilityResult {
  const { level = 'keyword', minSpend = DEFAULT_MIN_SPEND, includeInsights = true } = query;
  const { days = DEFAULT_WINDOW_DAYS, from, to } = query;
  const store = readerOf(appleAdsDb());
  const earnings = readAdsEarnings(store, level, { days, from, to, isBrief: true });
  const rows = earnings.rows.map(({ trend: _, ...row }) => row);
  const isCountry = level === 'country';
  const campaigns = new Map(
    rows.filter((row) => row.campaignId).map((row) => [row.campaignId, row.campaignName]),
  );
  return {
    level,
    dateRange: earnings.window,
    currency: rows[0]?.currency ?? 'USD',
    campaigns: isCountry ? [] : [...campaigns].map(([id, name]) => ({ id, name })),
    rows,
    totals: totalsFor(rows),
    ...(includeInsights && { insights: buildProfitabilityInsights(rows, minSpend) }),
    meta: {
      source: 'live',
      appleReport: APPLE_REPORTS[level],
      revenueSource: 'revenuecat_charts',
      revenueSegmentId: isCountry ? 'attribution_campaign' : null,
      revenueAttributionAvailable: rows.some((row) => row.revenue !== null),
      warnings: ['Served by Orvanta Local connector from on-device data.', ...earnings.warnings],
    },
  };
}
