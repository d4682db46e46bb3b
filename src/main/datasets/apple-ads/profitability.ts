/** How profitable the user's Apple Ads are, from what the syncs have stored on this machine. */

import type { AdsTotals } from '#common/ads-payloads.ts';
import { type OrUnknown, unknownOf } from '#common/figures.ts';
import { coverageInWords } from '#common/periods.ts';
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

const NOT_SYNCED =
  'No Apple Ads figures of these days have been synced, so they are unknown (not zero).';

type LocalProfitability = Omit<AppleAdsProfitabilityResult, 'totals'> & {
  /** All null while none of the days was synced. */
  totals: OrUnknown<AdsTotals>;
};

export function computeLocalProfitability(query: ProfitabilityQuery): LocalProfitability {
  const { level = 'keyword', minSpend = DEFAULT_MIN_SPEND, includeInsights = true } = query;
  const { days = DEFAULT_WINDOW_DAYS, from, to } = query;
  const store = readerOf(appleAdsDb());
  const earnings = readAdsEarnings(store, level, { days, from, to, isBrief: true });
  const rows = earnings.rows.map(({ trend: _, ...row }) => row);
  const isCountry = level === 'country';
  const coverage = coverageInWords(earnings);
  const gap = earnings.days > 0 ? coverage && `The figures cover ${coverage}.` : NOT_SYNCED;
  const campaigns = new Map(
    rows.filter((row) => row.campaignId).map((row) => [row.campaignId, row.campaignName]),
  );
  return {
    level,
    dateRange: earnings.window,
    currency: rows[0]?.currency ?? 'USD',
    campaigns: isCountry ? [] : [...campaigns].map(([id, name]) => ({ id, name })),
    rows,
    totals: earnings.days > 0 ? totalsFor(rows) : unknownOf(totalsFor([])),
    ...(includeInsights && { insights: buildProfitabilityInsights(rows, minSpend) }),
    meta: {
      source: 'live',
      appleReport: APPLE_REPORTS[level],
      revenueSource: 'revenuecat_charts',
      revenueSegmentId: isCountry ? 'attribution_campaign' : null,
      revenueAttributionAvailable: rows.some((row) => row.revenue !== null),
      warnings: [
        'Served by Orvanta Local connector from on-device data.',
        ...(gap ? [gap] : []),
        ...earnings.warnings,
      ],
    },
  };
}
