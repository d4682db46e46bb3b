/** How profitable the user's Apple Ads are, from what the syncs have stored on this machine. */

import {
  type AppleAdsMetricRow,
  aggregateRows,
  type MetricLevel,
  normalizeKey,
  reportRowToMetric,
  resolveWindow,
} from '#integrations/apple-ads/report-rows.ts';
import {
  type AppleAdsProfitabilityResult,
  aggregateRevenueByCountryFromKeywordRows,
  allocateRevenue,
  buildProfitabilityInsights,
  joinProfitabilityRows,
  reportCurrencyFor,
  revenueMapToSegmentLookup,
  totalsFor,
} from '#integrations/apple-ads/revenue-join.ts';
import {
  readAdsTotals,
  readAttributedRevenue,
  readCampaignCountries,
  type SegmentRevenue,
} from './apple-ads-rows.ts';

export type ProfitabilityQuery = {
  level?: MetricLevel | undefined;
  from?: string | undefined;
  to?: string | undefined;
  days?: number | undefined;
  minSpend?: number | undefined;
  includeInsights?: boolean | undefined;
};

const DEFAULT_MIN_SPEND = 20;

const APPLE_REPORTS = {
  campaign: 'campaigns',
  adgroup: 'keywords',
  keyword: 'keywords',
  search_term: 'searchterms',
  country: 'countries',
} as const;

export function computeLocalProfitability(query: ProfitabilityQuery): AppleAdsProfitabilityResult {
  const { level = 'keyword', minSpend = DEFAULT_MIN_SPEND, includeInsights = true } = query;
  const { from, to } = resolveWindow(query);
  const entities = metricRows(level, from, to);
  const currency = reportCurrencyFor(entities, 'USD');
  const revenue = revenueOf(level, from, to, currency);
  const rows = joinProfitabilityRows(entities, revenue.byKey, revenue.currency).sort(
    (one, other) => other.spend - one.spend,
  );
  const isCountry = level === 'country';
  const campaigns = new Map(
    rows.filter((row) => row.campaignId).map((row) => [row.campaignId, row.campaignName]),
  );
  return {
    level,
    dateRange: { from, to },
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
      revenueAttributionAvailable: revenue.byKey.size > 0,
      warnings: [
        isCountry
          ? 'Served by Orvanta Local connector from on-device search-term and keyword cache.'
          : 'Served by Orvanta Local connector from on-device data.',
        ...revenue.warnings,
      ],
    },
  };
}

function metricRows(level: MetricLevel, from: string, to: string): AppleAdsMetricRow[] {
  const rows = readAdsTotals(level, from, to).flatMap((total) => {
    const row = reportRowToMetric(total, level, '');
    return row ? { ...row, currency: total.currency, sourceRows: total.sourceRows } : [];
  });
  return aggregateRows(rows, level);
}

type LevelRevenue = { byKey: Map<string, number>; currency: string; warnings: string[] };

/** RevenueCat names keywords only: what lies above them gets the sum of its keywords. */
function revenueOf(
  level: MetricLevel,
  from: string,
  to: string,
  adsCurrency: string,
): LevelRevenue {
  const segments = readAttributedRevenue(from, to);
  // Until the next sync, some days may still be in the currency of another source.
  const currency = segments.some((segment) => segment.currency === adsCurrency)
    ? adsCurrency
    : (segments[0]?.currency ?? adsCurrency);
  const known = segments.filter((segment) => segment.currency === currency);
  const warnings =
    known.length < segments.length
      ? [`Revenue in other currencies than ${currency} is left out until the next sync.`]
      : [];
  const byKeyword = revenueByKey(known);
  if (level === 'keyword' || byKeyword.size === 0) return { byKey: byKeyword, currency, warnings };
  if (level === 'search_term') {
    const warning =
      'RevenueCat does not expose stable search-term revenue attribution; revenue is returned as null for search_term rows.';
    return { byKey: new Map(), currency, warnings: [warning] };
  }

  const keywords = metricRows('keyword', from, to);
  const earned = allocateRevenue(keywords, byKeyword).map((share) => share.revenue ?? 0);
  if (level === 'country') {
    const countries = readCampaignCountries(from, to);
    const byCountry = aggregateRevenueByCountryFromKeywordRows(
      keywords.map((row, place) => ({
        revenue: earned[place] ?? 0,
        countryOrRegion: null,
        countriesOrRegions: countries.get(row.campaignId) ?? [],
      })),
    );
    return { byKey: revenueMapToSegmentLookup(byCountry), currency, warnings };
  }
  const byKey = new Map<string, number>();
  for (const [place, row] of keywords.entries()) {
    const key = normalizeKey((level === 'campaign' ? row.campaignId : row.adGroupId) ?? '');
    byKey.set(key, (byKey.get(key) ?? 0) + (earned[place] ?? 0));
  }
  return { byKey, currency, warnings };
}

/** A segment is found by its id and by its name, which are often the same text. */
function revenueByKey(segments: readonly SegmentRevenue[]): Map<string, number> {
  const revenue = new Map<string, number>();
  for (const segment of segments) {
    const keys = new Set([segment.segment_name, segment.segment_id].map(normalizeKey));
    for (const key of keys) {
      if (key) revenue.set(key, (revenue.get(key) ?? 0) + segment.revenue);
    }
  }
  return revenue;
}
