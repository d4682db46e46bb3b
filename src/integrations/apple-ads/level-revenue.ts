/** What RevenueCat attributes to Apple Ads, for rows of any level: it names keywords only. */

import { type AppleAdsMetricRow, type MetricLevel, normalizeKey } from './report-rows.ts';
import {
  aggregateRevenueByCountryFromKeywordRows,
  allocateRevenue,
  type RevenueDay,
  revenueMapToSegmentLookup,
} from './revenue-join.ts';

export type SegmentRevenue = Omit<RevenueDay, 'metric_date'>;

export type LevelRevenue = { byKey: Map<string, number>; currency: string; warnings: string[] };

/** The stored figures of a window; the functions are called only for levels that need them. */
type Stored = {
  /** Those of keywords, without the totals of whole projects. */
  segments: readonly SegmentRevenue[];
  keywords: () => readonly AppleAdsMetricRow[];
  /** By campaign. */
  countries: () => ReadonlyMap<string, string[]>;
};

/** What lies above keywords gets the sum of its keywords; a search term's revenue is unknown. */
export function revenueOfLevel(
  level: MetricLevel,
  stored: Stored,
  adsCurrency: string,
): LevelRevenue {
  const { segments } = stored;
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

  const keywords = stored.keywords();
  const earned = allocateRevenue(keywords, byKeyword).map((share) => share.revenue ?? 0);
  if (level === 'country') {
    const countries = stored.countries();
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
