/** Joins Apple Ads rows with the subscription revenue that RevenueCat attributes to Apple Ads. */

import type { AdsPerformanceRow, AppleAdsInstallBreakdown } from '#common/ads-payloads.ts';
import { sumOf } from '#common/figures.ts';
import { per } from '#common/per.ts';
import { type AppleAdsMetricRow, normalizeKey } from './report-rows.ts';
import { usableText } from './revenue-chart.ts';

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

type Allocation = { revenue: number | null; matched: boolean; isEstimated: boolean };

/** Rows that match the same segment share its revenue by their installs, else by their spend. */
export function allocateRevenue(
  rows: readonly EarningRow[],
  revenue: RevenueMap,
  isPart = false,
): Allocation[] {
  const isUnknown = isPart || revenue.size === 0;
  const nothing = { revenue: isUnknown ? null : 0, matched: false, isEstimated: false };
  const allocations = rows.map((): Allocation => nothing);
  const keys = rows.map((row) => revenueLookupCandidates(row).find((key) => revenue.has(key)));
  for (const [key, places] of Map.groupBy(rows.keys(), (place) => keys[place])) {
    if (key === undefined) continue;
    const whole = revenue.get(key) ?? 0;
    const isEstimated = places.length > 1 && whole > 0;
    const parts = sharedBy(
      whole,
      places.flatMap((place) => rows[place] ?? []),
    );
    for (const [index, place] of places.entries()) {
      allocations[place] = { revenue: parts[index] ?? 0, matched: true, isEstimated };
    }
  }
  return allocations;
}

/** Parts of an amount, to the cent, by installs, else by spend, else alike. */
export function sharedBy(
  amount: number,
  rows: readonly Pick<EarningRow, 'installs' | 'spend'>[],
): number[] {
  const weights = (['installs', 'spend'] as const)
    .map((name) => rows.map((row) => atLeastZero(row[name])))
    .find((values) => sumOf(values) > 0);
  const total = sumOf(weights ?? []);
  return roundedParts(
    rows.map((_, place) => amount * (weights ? (weights[place] ?? 0) / total : 1 / rows.length)),
  );
}

const atLeastZero = (value: number): number => Math.max(value || 0, 0);

/** To the cent, so that they add up to what they are parts of. */
function roundedParts(amounts: readonly number[]): number[] {
  let [exact, told] = [0, 0];
  return amounts.map((amount) => {
    exact += amount;
    const part = round(round(exact, 2) - told, 2);
    told = round(told + part, 2);
    return part;
  });
}

/** The nudge rounds 10.005 up, whose binary number lies just below it. */
export const round = (value: number, digits: number): number => {
  const scale = 10 ** digits;
  return Math.round(value * scale * (1 + Number.EPSILON)) / scale;
};
export const roundKnown = (value: number | null, digits: number): number | null =>
  value === null ? null : round(value, digits);

type Earnings = {
  revenue: RevenueMap;
  /** Rows that it doesn't name may have earned something, too. */
  isPart?: boolean | undefined;
  /** None of it is set off against spend in another one. */
  currency?: string | undefined;
  /** The share of it that the stores leave; null while nobody has told. */
  kept: number | null;
};

/** The rows with their revenue, what the stores leave of it, profit and ROAS. */
export function joinProfitabilityRows(
  rows: readonly EarningRow[],
  { revenue, isPart, currency, kept }: Earnings,
): AdsPerformanceRow[] {
  const allocations = allocateRevenue(rows, revenue, isPart);
  const proceeds = roundedParts(allocations.map((one) => (one.revenue ?? 0) * (kept ?? 0)));
  return rows.map((row, place) => {
    const allocation = allocations[place] ?? { revenue: null, matched: false, isEstimated: false };
    const isKept = allocation.revenue === 0 || (allocation.revenue !== null && kept !== null);
    return earningRow(row, {
      ...allocation,
      proceeds: isKept ? (proceeds[place] ?? 0) : null,
      currency,
    });
  });
}

type Earned = Allocation & { proceeds: number | null; currency?: string | undefined };

/** Revenue in another currency than the row's spend is shown, but never set off against it. */
export function earningRow(
  given: EarningRow,
  { revenue, proceeds, matched, isEstimated, currency }: Earned,
): AdsPerformanceRow {
  const row = withoutCandidates(given);
  const isComparable = revenue !== null && (!currency || currency === row.currency);
  return {
    ...row,
    campaignName: row.campaignName ?? '',
    adGroupId: row.adGroupId ?? null,
    adGroupName: row.adGroupName ?? null,
    countriesOrRegions: row.countriesOrRegions ?? [],
    spend: round(row.spend || 0, 2),
    revenue,
    proceeds: isComparable ? proceeds : null,
    profit: isComparable && proceeds !== null ? round(proceeds - row.spend, 2) : null,
    roas: isComparable ? roundKnown(per(revenue, row.spend), 4) : null,
    isEstimated,
    avgCpa: roundKnown(row.avgCpa, 2),
    avgCpt: roundKnown(row.avgCpt, 2),
    avgCpm: roundKnown(row.avgCpm, 2),
    ttr: roundKnown(row.ttr, 4),
    conversionRate: roundKnown(row.conversionRate, 4),
    conversionRateTapThrough: roundKnown(row.conversionRateTapThrough, 4),
    revenueMatched: matched,
  };
}

/** To copy all members but one takes as long as the query did, so rows without it stay as they are. */
function withoutCandidates(row: EarningRow): Omit<EarningRow, 'revenueCandidates'> {
  if (!row.revenueCandidates) return row;
  const { revenueCandidates: _, ...others } = row;
  return others;
}
