/** Joins Apple Ads rows with the subscription revenue that RevenueCat attributes to Apple Ads. */

import type { AdsPerformanceRow, AppleAdsInstallBreakdown } from '#common/ads-payloads.ts';
import { sumOf } from '#common/figures.ts';
import { per } from '#common/per.ts';
import { type AppleAdsMetricRow, countryCodes, normalizeKey } from './report-rows.ts';
import { sumUnder, usableText } from './revenue-chart.ts';

/**
 * Rows that are stored have no further texts under which revenue may be attributed to them, and no kinds of
 * installs where nobody has added them up.
 */
type OftenMissing = 'revenueCandidates' | keyof AppleAdsInstallBreakdown;
export type EarningRow = Omit<AppleAdsMetricRow, OftenMissing> &
  Partial<Pick<AppleAdsMetricRow, OftenMissing>>;

/** Amounts by the normalised id or name of what they belong to. */
type RevenueMap = ReadonlyMap<string, number>;

const LOOKUP_MEMBERS: Readonly<Record<string, readonly (keyof EarningRow)[]>> = {
  keyword: ['keyword', 'keywordId', 'id', 'name'],
  search_term: ['keyword', 'keywordId', 'id', 'name'],
  campaign: ['campaignId', 'campaignName', 'id', 'name'],
  adgroup: ['adGroupId', 'adGroupName', 'id', 'name'],
  country: ['countryOrRegion', 'id', 'name'],
};

export function revenueLookupCandidates(row: EarningRow): string[] {
  const members = LOOKUP_MEMBERS[row.level] ?? ['name', 'id'];
  const texts = [
    ...members.map((member) => usableText(row[member])),
    ...(row.level === 'country' ? (row.countriesOrRegions ?? []) : []),
    ...(row.revenueCandidates ?? []),
  ];
  return [...new Set(texts.map(normalizeKey).filter(Boolean))];
}

type Allocation = { revenue: number | null; matched: boolean };

/** Rows that match the same segment share its revenue by their installs, else by their spend. */
export function allocateRevenue(rows: readonly EarningRow[], revenue: RevenueMap): Allocation[] {
  if (revenue.size === 0) return rows.map(() => ({ revenue: null, matched: false }));
  const keys = rows.map((row) => revenueLookupCandidates(row).find((key) => revenue.has(key)));
  const groups = new Map<string, { installs: number; spend: number; rows: number }>();
  for (const [index, row] of rows.entries()) {
    const key = keys[index];
    if (key === undefined) continue;
    const group = groups.get(key) ?? { installs: 0, spend: 0, rows: 0 };
    group.installs += atLeastZero(row.installs);
    group.spend += atLeastZero(row.spend);
    group.rows += 1;
    groups.set(key, group);
  }
  return rows.map((row, index) => {
    const key = keys[index];
    const group = key === undefined ? undefined : groups.get(key);
    if (key === undefined || !group) return { revenue: 0, matched: false };
    let share = 1 / group.rows;
    if (group.installs > 0) share = atLeastZero(row.installs) / group.installs;
    else if (group.spend > 0) share = atLeastZero(row.spend) / group.spend;
    return { revenue: (revenue.get(key) ?? 0) * share, matched: true };
  });
}

const atLeastZero = (value: number): number => Math.max(value || 0, 0);

/** The nudge rounds 10.005 up, whose binary number lies just below it. */
export const round = (value: number, digits: number): number => {
  const scale = 10 ** digits;
  return Math.round(value * scale * (1 + Number.EPSILON)) / scale;
};
export const roundKnown = (value: number | null, digits: number): number | null =>
  value === null ? null : round(value, digits);

/**
 * The rows with their revenue, profit and ROAS. Revenue in another currency than a row's spend is shown,
 * but never set off against it.
 */
export function joinProfitabilityRows(
  rows: readonly EarningRow[],
  revenue: RevenueMap,
  revenueCurrency?: string,
): AdsPerformanceRow[] {
  const allocations = allocateRevenue(rows, revenue);
  return rows.map((given, index) => {
    const row = withoutCandidates(given);
    const allocated = allocations[index]?.revenue ?? null;
    const isComparable = !revenueCurrency || revenueCurrency === row.currency;
    const comparable = isComparable ? allocated : null;
    return {
      ...row,
      campaignName: row.campaignName ?? '',
      adGroupId: row.adGroupId ?? null,
      adGroupName: row.adGroupName ?? null,
      countriesOrRegions: row.countriesOrRegions ?? [],
      spend: round(row.spend || 0, 2),
      revenue: roundKnown(allocated, 2),
      profit: roundKnown(comparable === null ? null : comparable - row.spend, 2),
      roas: roundKnown(comparable === null ? null : per(comparable, row.spend), 4),
      avgCpa: roundKnown(row.avgCpa, 2),
      avgCpt: roundKnown(row.avgCpt, 2),
      avgCpm: roundKnown(row.avgCpm, 2),
      ttr: roundKnown(row.ttr, 4),
      conversionRate: roundKnown(row.conversionRate, 4),
      conversionRateTapThrough: roundKnown(row.conversionRateTapThrough, 4),
      revenueMatched: allocations[index]?.matched ?? false,
    };
  });
}

/** To copy all members but one takes as long as the query did, so rows without it stay as they are. */
function withoutCandidates(row: EarningRow): Omit<EarningRow, 'revenueCandidates'> {
  if (!row.revenueCandidates) return row;
  const { revenueCandidates: _, ...others } = row;
  return others;
}

// Revenue by country

type Weights = ReadonlyMap<string, number>;

type Attributed = Pick<AdsPerformanceRow, 'revenue' | 'countryOrRegion' | 'countriesOrRegions'>;

/** RevenueCat knows no countries of ads: a keyword's revenue goes to those that its campaign targets. */
export function aggregateRevenueByCountryFromKeywordRows(
  rows: readonly Attributed[],
  weights?: Weights,
): Map<string, number> {
  const revenue = new Map<string, number>();
  for (const row of rows) {
    if (!row.revenue) continue;
    const own = countryCodes(row.countryOrRegion ? [row.countryOrRegion] : []);
    const targets = targetCountries(row);
    const codes = targets.length > 0 ? targets : own;
    const weighed = codes.map((code) => atLeastZero(weights?.get(code) ?? 0));
    const sum = sumOf(weighed);
    for (const [index, code] of codes.entries()) {
      const share = sum > 0 ? (weighed[index] ?? 0) / sum : 1 / codes.length;
      if (share > 0) sumUnder(revenue, code, row.revenue * share);
    }
  }
  return revenue;
}

const targetCountries = (row: Attributed): string[] => countryCodes(row.countriesOrRegions);

export function hasMultiCountryAttributedRevenue(rows: readonly Attributed[]): boolean {
  return rows.some((row) => Boolean(row.revenue) && targetCountries(row).length > 1);
}

export function revenueMapToSegmentLookup(amounts: RevenueMap): Map<string, number> {
  const lookup = new Map<string, number>();
  for (const [key, amount] of amounts) sumUnder(lookup, normalizeKey(key), amount);
  return lookup;
}
