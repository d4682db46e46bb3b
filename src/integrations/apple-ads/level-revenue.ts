/**
 * Joins rows of any level with what RevenueCat attributes to Apple Ads. An app's campaigns get the revenue
 * of its own project alone, each level from its own segments: the same keyword can lead to several apps.
 */

import type { AdsPerformanceRow } from '#common/ads-payloads.ts';
import { reportCurrencyFor } from './profitability-result.ts';
import { type MetricLevel, normalizeKey } from './report-rows.ts';
import {
  aggregateRevenueByCountryFromKeywordRows,
  type EarningRow,
  hasMultiCountryAttributedRevenue,
  joinProfitabilityRows,
  revenueMapToSegmentLookup,
} from './revenue-join.ts';

/** Those by which RevenueCat splits revenue. */
export type AttributionLevel = 'campaign' | 'adgroup' | 'keyword';

export type SegmentRevenue = {
  projectId: string;
  id: string;
  name: string;
  revenue: number;
  currency: string;
};

/** What is stored of a window. */
type Stored = {
  /** By id. Without a project nothing is known of a campaign's revenue. */
  campaigns: ReadonlyMap<string, { projectId: string | null; countries: readonly string[] }>;
  segments: (level: AttributionLevel) => readonly SegmentRevenue[];
  /** Those of the same campaigns. */
  keywords: () => readonly EarningRow[];
};

type Joined = {
  rows: AdsPerformanceRow[];
  currency: string;
  warnings: string[];
  /** How sure the revenue of countries is. */
  countryWarnings?: string[];
};

export function joinRevenue(
  level: MetricLevel,
  rows: readonly EarningRow[],
  stored: Stored,
): Joined {
  if (level === 'country') return joinCountries(rows, stored);
  if (level !== 'search_term') return joinProjects(level, rows, stored);
  const warning =
    'RevenueCat does not expose stable search-term revenue attribution; revenue is returned as null for search_term rows.';
  const currency = reportCurrencyFor(rows, 'USD');
  return { rows: joinProfitabilityRows(rows, new Map()), currency, warnings: [warning] };
}

function joinProjects(
  level: AttributionLevel,
  rows: readonly EarningRow[],
  { campaigns, segments }: Stored,
): Joined {
  const adsCurrency = reportCurrencyFor(rows, 'USD');
  const all = segments(level);
  // Until the next sync, some days may still be in the currency of another ad account.
  const currency = all.some((segment) => segment.currency === adsCurrency)
    ? adsCurrency
    : (all[0]?.currency ?? adsCurrency);
  const known = all.filter((segment) => segment.currency === currency);
  const revenue = Map.groupBy(known, (segment) => segment.projectId);
  const projectOf = ({ campaignId }: EarningRow) => campaigns.get(campaignId)?.projectId ?? '';
  return {
    rows: [...Map.groupBy(rows, projectOf)].flatMap(([projectId, own]) =>
      joinProfitabilityRows(own, revenueByKey(revenue.get(projectId) ?? []), currency),
    ),
    currency,
    warnings: [
      ...(known.length < all.length
        ? [`Revenue in other currencies than ${currency} is left out until the next sync.`]
        : []),
      ...(all.length > 0 ? foreignWarning(rows.filter((row) => !projectOf(row))) : []),
    ],
  };
}

function foreignWarning(rows: readonly EarningRow[]): string[] {
  const names = new Set(rows.map((row) => row.appName || row.campaignName || row.campaignId));
  if (names.size === 0) return [];
  return [
    `Revenue is unknown for ${[...names].join(', ')}: no RevenueCat project that could be read has the app.`,
  ];
}

const SPLIT_BY_INSTALLS =
  "Revenue by country is estimated for campaigns that target several countries: RevenueCat attributes revenue per keyword, so it is split by each country's Apple Ads installs. Campaign ROAS is exact.";
const NO_COUNTRY =
  'RevenueCat keyword attribution did not map to any country. Enable Apple AdServices in RevenueCat and confirm campaigns target a single country per row.';

/** RevenueCat knows no countries of ads: they share what the keywords of their campaigns brought. */
function joinCountries(rows: readonly EarningRow[], stored: Stored): Joined {
  const { rows: keywords, currency, warnings } = joinProjects('keyword', stored.keywords(), stored);
  const targeted = keywords.map(({ campaignId, revenue }) => ({
    revenue,
    countryOrRegion: null,
    countriesOrRegions: [...(stored.campaigns.get(campaignId)?.countries ?? [])],
  }));
  // An equal share would make the country that costs most look worst.
  const installs = new Map(rows.map((row) => [row.id, row.installs]));
  const byCountry = revenueMapToSegmentLookup(
    aggregateRevenueByCountryFromKeywordRows(targeted, installs),
  );
  const isUnmapped = byCountry.size === 0;
  // Part of what such a country brought is unknown, so its sum would be too small.
  const unknown = new Set(
    targeted.flatMap((row) => (row.revenue === null ? row.countriesOrRegions : [])),
  );
  const isKnown = (row: EarningRow) => keywords.length > 0 && !unknown.has(row.id);
  for (const row of rows.filter(isKnown)) byCountry.getOrInsert(normalizeKey(row.id), 0);
  return {
    rows: rows.flatMap((row) =>
      joinProfitabilityRows([row], isKnown(row) ? byCountry : new Map(), currency),
    ),
    currency,
    warnings,
    countryWarnings: [
      ...(hasMultiCountryAttributedRevenue(targeted) ? [SPLIT_BY_INSTALLS] : []),
      ...(targeted.some((row) => row.revenue) && isUnmapped ? [NO_COUNTRY] : []),
    ],
  };
}

/** A segment is found by its id and by its name, which are often the same text. */
function revenueByKey(segments: readonly SegmentRevenue[]): Map<string, number> {
  const revenue = new Map<string, number>();
  for (const segment of segments) {
    for (const key of new Set([segment.name, segment.id].map(normalizeKey))) {
      if (key) revenue.set(key, (revenue.get(key) ?? 0) + segment.revenue);
    }
  }
  return revenue;
}
