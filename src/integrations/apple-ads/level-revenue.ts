/**
 * Joins rows of any level with what RevenueCat attributes to Apple Ads. An app's campaigns get the revenue
 * of its own project alone, each level from its own segments: the same keyword can lead to several apps.
 */

import type { AdsPerformanceRow } from '#common/ads-payloads.ts';
import { sumOf } from '#common/figures.ts';
import { reportCurrencyFor } from './profitability-result.ts';
import { type MetricLevel, normalizeKey } from './report-rows.ts';
import { MOST_SEGMENTS } from './revenue-chart.ts';
import {
  type EarningRow,
  earningRow,
  joinProfitabilityRows,
  round,
  sharedBy,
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

/** What is known of a window. */
type Known = {
  /** By id. Without a project nothing is known of a campaign's revenue. */
  campaigns: ReadonlyMap<string, { projectId: string | null }>;
  segments: (level: AttributionLevel) => readonly SegmentRevenue[];
  /** The share of its revenue that the stores leave each project, as far as RevenueCat told both. */
  kept: ReadonlyMap<string, number>;
  /** The same campaigns, a row for each of their countries. */
  byCountry: () => readonly EarningRow[];
};

type Joined = { rows: AdsPerformanceRow[]; currency: string; warnings: string[] };

export function joinRevenue(level: MetricLevel, rows: readonly EarningRow[], known: Known): Joined {
  if (level === 'country') return joinCountries(rows, known);
  if (level !== 'search_term') return joinProjects(level, rows, known);
  const warning =
    'RevenueCat does not expose stable search-term revenue attribution; revenue is returned as null for search_term rows.';
  const currency = reportCurrencyFor(rows, 'USD');
  const unknown = { revenue: new Map(), kept: null };
  return { rows: joinProfitabilityRows(rows, unknown), currency, warnings: [warning] };
}

function joinProjects(
  level: AttributionLevel,
  rows: readonly EarningRow[],
  { campaigns, segments, kept }: Known,
): Joined {
  const adsCurrency = reportCurrencyFor(rows, 'USD');
  const all = segments(level);
  // Until the next sync, some days may still be in the currency of another ad account.
  const currency = all.some((segment) => segment.currency === adsCurrency)
    ? adsCurrency
    : (all[0]?.currency ?? adsCurrency);
  const comparable = all.filter((segment) => segment.currency === currency);
  const revenue = Map.groupBy(comparable, (segment) => segment.projectId);
  const projectOf = ({ campaignId }: EarningRow) => campaigns.get(campaignId)?.projectId ?? '';
  const cutOff = new Set(
    [...revenue].flatMap(([projectId, parts]) =>
      new Set(parts.map(({ id }) => id)).size >= MOST_SEGMENTS ? projectId : [],
    ),
  );
  const joined = [...Map.groupBy(rows, projectOf)].flatMap(([projectId, own]) =>
    joinProfitabilityRows(own, {
      revenue: revenueByKey(revenue.get(projectId) ?? []),
      isPart: cutOff.has(projectId),
      currency,
      kept: kept.get(projectId) ?? null,
    }),
  );
  return {
    rows: joined,
    currency,
    warnings: [
      ...(comparable.length < all.length
        ? [`Revenue in other currencies than ${currency} is left out until the next sync.`]
        : []),
      ...(all.length > 0 ? foreignWarning(rows.filter((row) => !projectOf(row))) : []),
      ...(joined.some(({ revenue: earned, roas, proceeds }) => earned && roas && proceeds === null)
        ? [NOTHING_KEPT]
        : []),
      ...(cutOff.size > 0 ? [REST_UNKNOWN] : []),
      ...(joined.some(({ isEstimated }) => isEstimated) ? [SHARED] : []),
    ],
  };
}

const NOTHING_KEPT =
  'Profit is unknown until RevenueCat has told what the stores leave of the revenue: sync RevenueCat.';
const REST_UNKNOWN = `RevenueCat splits a project's revenue into its ${MOST_SEGMENTS} largest parts: what the others earned is unknown.`;
const SHARED =
  'Several rows have the same name, for which RevenueCat knows one sum. It is split by their installs: these rows are estimated.';

function foreignWarning(rows: readonly EarningRow[]): string[] {
  const names = new Set(rows.map((row) => row.appName || row.campaignName || row.campaignId));
  if (names.size === 0) return [];
  return [
    `Revenue is unknown for ${[...names].join(', ')}: no RevenueCat project that could be read has the app.`,
  ];
}

const SPLIT_BY_INSTALLS =
  "Revenue by country is estimated for campaigns that target several countries: RevenueCat attributes it to campaigns, so it is split by each country's Apple Ads installs. Campaign ROAS is exact.";

/** RevenueCat knows no countries of ads: they share what their campaigns brought. */
function joinCountries(rows: readonly EarningRow[], known: Known): Joined {
  const parts = Map.groupBy(known.byCountry(), ({ campaignId }) => campaignId);
  const campaigns = [...parts].flatMap(([campaignId, own]): EarningRow[] => {
    const sum = (member: 'spend' | 'installs') => sumOf(own.map((part) => part[member]));
    const [first] = own;
    if (!first) return [];
    const name = first.campaignName ?? campaignId;
    const measures = { spend: sum('spend'), installs: sum('installs') };
    return [{ ...first, ...measures, level: 'campaign', id: campaignId, name }];
  });
  const joined = joinProjects('campaign', campaigns, known);
  const shares = joined.rows.flatMap(({ id, revenue, proceeds, isEstimated }) => {
    const own = parts.get(id) ?? [];
    const shareOf = (amount: number | null | undefined) =>
      amount == null ? null : sharedBy(amount, own);
    const [revenues, kept] = [shareOf(revenue), shareOf(proceeds)];
    return own.map((part, place) => ({
      country: part.id,
      revenue: revenues?.[place] ?? null,
      proceeds: kept?.[place] ?? null,
      isEstimated: Boolean(isEstimated) || (own.length > 1 && Boolean(revenue)),
    }));
  });
  const byCountry = Map.groupBy(shares, ({ country }) => country);
  return {
    rows: rows.map((row) => {
      const own = byCountry.get(row.id) ?? [];
      // Part of what such a country brought is unknown, so its sum would be too small.
      const sum = (member: 'revenue' | 'proceeds') => {
        const amounts = own.flatMap((share) => share[member] ?? []);
        return own.length > 0 && amounts.length === own.length ? round(sumOf(amounts), 2) : null;
      };
      const revenue = sum('revenue');
      return earningRow(row, {
        revenue,
        proceeds: sum('proceeds'),
        matched: Boolean(revenue),
        isEstimated: own.some((share) => share.isEstimated),
        currency: joined.currency,
      });
    }),
    currency: joined.currency,
    warnings: [
      ...joined.warnings.filter((warning) => warning !== SHARED),
      ...(shares.some((share) => share.isEstimated) ? [SPLIT_BY_INSTALLS] : []),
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
