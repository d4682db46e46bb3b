/** What is asked about profitable Apple Ads, and what the answer holds beside its rows. */

import type { AdsPerformanceRow, AdsTotals, ProfitabilityInsight } from '#common/ads-payloads.ts';
import { per } from '#common/per.ts';
import { isRunning, type MetricLevel } from './report-rows.ts';
import { sumUnder } from './revenue-chart.ts';
import { round, roundKnown } from './revenue-join.ts';

export type ProfitabilityQuery = {
  level?: MetricLevel | undefined;
  from?: string | undefined;
  to?: string | undefined;
  days?: number | undefined;
  /** What a row must have cost to count for the insights. */
  minSpend?: number | undefined;
  includeInsights?: boolean | undefined;
};

export const DEFAULT_MIN_SPEND = 20;

/** The currency in which most was spent. */
export function reportCurrencyFor(
  rows: readonly { currency: string; spend: number }[],
  fallback: string,
): string {
  const spend = new Map<string, number>();
  for (const row of rows) if (row.currency) sumUnder(spend, row.currency, row.spend || 0);
  let currency = fallback;
  let most = Number.NEGATIVE_INFINITY;
  for (const [candidate, sum] of spend) {
    if (sum > most) [currency, most] = [candidate, sum];
  }
  return currency;
}

export function totalsFor(rows: readonly AdsPerformanceRow[]): AdsTotals {
  const sum = (read: (row: AdsPerformanceRow) => number | null | undefined): number =>
    rows.reduce((total, row) => total + (read(row) || 0), 0);
  const cents = (read: Parameters<typeof sum>[0]) => round(sum(read), 2);
  const spend = cents((row) => row.spend);
  const isKnown = (read: (row: AdsPerformanceRow) => unknown) =>
    rows.every((row) => read(row) !== null);
  const revenue = isKnown((row) => row.revenue) ? cents((row) => row.revenue) : null;
  // Revenue in another currency than the spend can't be set off against it.
  const comparable = isKnown((row) => (row.spend > 0 ? row.roas : 0)) ? revenue : null;
  const installs = sum((row) => row.installs);
  const taps = sum((row) => row.taps);
  const impressions = sum((row) => row.impressions);
  // Stored rows may have been added up without the kinds of installs.
  const kinds = rows.every((row) => row.installsTapThrough !== undefined) && {
    installsTapThrough: sum((row) => row.installsTapThrough),
    installsViewThrough: sum((row) => row.installsViewThrough),
    newDownloadsTotal: sum((row) => row.newDownloadsTotal),
    redownloadsTotal: sum((row) => row.redownloadsTotal),
    preOrdersTotal: sum((row) => row.preOrdersTotal),
  };
  return {
    spend,
    revenue,
    profit: isKnown((row) => row.profit) ? cents((row) => row.profit) : null,
    roas: comparable === null ? null : roundKnown(per(comparable, spend), 4),
    installs,
    taps,
    impressions,
    avgCpa: roundKnown(per(spend, installs), 2),
    avgCpt: roundKnown(per(spend, taps), 2),
    avgCpm: roundKnown(per(spend * 1000, impressions), 2),
    ttr: roundKnown(per(taps, impressions), 4),
    conversionRate: roundKnown(per(installs, taps), 4),
    conversionRateTapThrough:
      kinds && kinds.installsTapThrough > 0
        ? roundKnown(per(kinds.installsTapThrough, taps), 4)
        : null,
    ...kinds,
  };
}

/** How often a row's spend came back, after the stores' share; null where that is a guess. */
const returnOf = ({ proceeds, profit, spend, isEstimated }: AdsPerformanceRow): number | null =>
  isEstimated || profit === null ? null : per(proceeds ?? 0, spend);

export function buildProfitabilityInsights(
  rows: readonly AdsPerformanceRow[],
  minSpend: number,
): ProfitabilityInsight[] {
  const most = (read: (row: AdsPerformanceRow) => number | null, among = material) =>
    among.toSorted((one, other) => (read(other) ?? 0) - (read(one) ?? 0));
  const material = rows.filter((row) => row.spend >= minSpend);
  // There is nothing to raise or to stop about the others.
  const running = material.filter(isRunning);
  const groups: ProfitabilityInsight[] = [
    {
      type: 'scale',
      title: 'Scale candidates',
      detail: `Rows that bring back at least 1.5 times their spend, after the stores' share, and cost at least ${minSpend}.`,
      rows: most((row) => row.roas, running).filter(
        (row) => (returnOf(row) ?? 0) >= 1.5 && row.installs > 0,
      ),
    },
    {
      type: 'wasting_spend',
      title: 'Wasting spend',
      detail: `Rows that cost at least ${minSpend} and bring back less than 0.7 times that, or no installs.`,
      rows: most((row) => row.spend, running).filter(
        (row) => row.profit !== null && ((returnOf(row) ?? 1) < 0.7 || row.installs === 0),
      ),
    },
    {
      type: 'profitable',
      title: 'Most profitable',
      detail: "Highest profit: RevenueCat's proceeds less the Apple Ads spend.",
      rows: most((row) => row.profit).filter((row) => (returnOf(row) ?? 0) > 1),
    },
    {
      type: 'no_revenue_attribution',
      title: 'Revenue attribution unavailable',
      detail: 'RevenueCat did not expose a matching Apple Search Ads segment for these rows.',
      rows: rows.filter((row) => row.revenue === null),
    },
  ];
  const found = groups.filter((group) => group.rows.length > 0);
  if (found.length === 0) {
    found.push({
      type: 'needs_more_data',
      title: 'Needs more data',
      detail: 'No strong winners or losers crossed the current spend threshold.',
      rows: most((row) => row.spend, [...rows]),
    });
  }
  return found.map((group) => ({
    ...group,
    rows: group.rows
      .slice(0, 5)
      .map(({ id, name, campaignName, spend, revenue, profit, roas, installs }) => ({
        id,
        name,
        campaignName,
        spend,
        revenue,
        profit,
        roas,
        installs,
      })),
  }));
}

/** From which of Apple's reports the figures of a level come. */
export const APPLE_REPORTS = {
  campaign: 'campaigns',
  adgroup: 'adgroups',
  keyword: 'keywords',
  search_term: 'searchterms',
  country: 'countries',
} as const;

/** The answer to how profitable Apple Ads are at one level, from live reports or from the local store. */
export type AppleAdsProfitabilityResult = {
  level: MetricLevel;
  dateRange: { from: string; to: string };
  currency: string;
  campaigns: { id: string; name: string }[];
  /** Highest spend first. */
  rows: AdsPerformanceRow[];
  totals: AdsTotals;
  insights?: ProfitabilityInsight[];
  meta: {
    source: 'live';
    appleReport: (typeof APPLE_REPORTS)[MetricLevel];
    revenueSource: 'revenuecat_charts' | null;
    revenueSegmentId: string | null;
    revenueAttributionAvailable: boolean;
    warnings: string[];
  };
};
