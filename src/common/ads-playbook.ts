/** What the Apple Ads playbook says: how far the set-up has come, and what to change in the campaigns. */

import type { ProfitabilityInsight } from './ads-payloads.ts';

export type PlaybookStep = {
  id: string;
  title: string;
  status: 'complete' | 'warning' | 'incomplete';
  detail: string;
};

export type PlaybookStatus = {
  /** Every step is complete. */
  ready: boolean;
  appleSearchAdsConnected: boolean;
  revenueCatConnected: boolean;
  appleAdsAttributionEnabled: boolean;
  profitabilityAvailable: boolean;
  steps: PlaybookStep[];
};

/** All that the set-up depends on, whoever has found it out. */
type PlaybookFacts = {
  appleSearchAdsConnected: boolean;
  revenueCatConnected: boolean;
  /** Whether RevenueCat knows which customers came by the ads; null where it could not be asked. */
  hasAttribution: boolean | null;
  /** Whether a sync has brought what the ads cost. */
  isSynced: boolean;
};

export function playbookStatusOf({
  appleSearchAdsConnected,
  revenueCatConnected,
  hasAttribution,
  isSynced,
}: PlaybookFacts): PlaybookStatus {
  const areConnected = appleSearchAdsConnected && revenueCatConnected;
  const profitabilityAvailable = areConnected && isSynced && hasAttribution === true;
  const steps = [
    step('revenuecat', 'Connect RevenueCat', revenueCatConnected, {
      done: 'RevenueCat secret key is saved locally.',
      open: 'Add your RevenueCat secret API key in Settings → Connections.',
    }),
    step(
      'apple_adservices',
      'Enable Apple AdServices in RevenueCat',
      hasAttribution === true,
      {
        done: 'Local cache includes Apple Search Ads revenue segments.',
        open:
          hasAttribution === null
            ? 'Could not verify RevenueCat Apple Search Ads attribution. Check your RC API key.'
            : 'Enable Apple AdServices in RevenueCat, then run a RevenueCat sync.',
      },
      revenueCatConnected,
    ),
    step('apple_search_ads', 'Connect Apple Search Ads', appleSearchAdsConnected, {
      done: 'Apple Search Ads API credentials are saved locally.',
      open: 'Add Apple Search Ads credentials in Settings → Connections.',
    }),
    step(
      'local_sync',
      'Sync local ads data',
      isSynced,
      {
        done: 'Apple Ads metrics are available in the local connector cache.',
        open: 'Run Apple Search Ads sync from Settings → Sync.',
      },
      appleSearchAdsConnected,
    ),
    step(
      'profitability',
      'ROAS analysis ready',
      profitabilityAvailable,
      {
        done: 'Orvanta can join local Apple Ads spend with RevenueCat revenue.',
        open: 'Connect both integrations and sync data to unlock ROAS.',
      },
      areConnected,
    ),
  ];
  return {
    ready: steps.every(({ status }) => status === 'complete'),
    appleSearchAdsConnected,
    revenueCatConnected,
    appleAdsAttributionEnabled: hasAttribution === true,
    profitabilityAvailable,
    steps,
  };
}

/** One whose ground is laid is a warning until it is complete. */
const step = (
  id: string,
  title: string,
  isComplete: boolean,
  { done, open }: { done: string; open: string },
  isPrepared = false,
): PlaybookStep => ({
  id,
  title,
  status: isComplete ? 'complete' : isPrepared ? 'warning' : 'incomplete',
  detail: isComplete ? done : open,
});

const PRIORITIES = ['high', 'medium', 'low'] as const;

export type PlaybookRecommendation = {
  type: 'setup' | 'scale' | 'kill' | 'attribution' | 'review_gate';
  priority: (typeof PRIORITIES)[number];
  title: string;
  detail: string;
  keyword?: string | null;
  campaign?: string | null;
  country?: string | null;
  roas?: number | null;
  spend?: number;
};

export type ReviewGateRow = {
  country: string;
  countryCode: string;
  /** In the App Store of the country; null where it could not be read. */
  rating: number | null;
  reviewCount: number | null;
  campaignCount: number;
  campaignNames: string[];
  status: 'ok' | 'warning' | 'critical';
  recommendation: string;
};

/** Whether an app is rated well enough in the countries that its campaigns pay for. */
export type ReviewCountryGate = {
  appId: string;
  minRating: number;
  /** Lowest rating first. */
  rows: ReviewGateRow[];
  /** Those that are not "ok". */
  warnings: ReviewGateRow[];
};

export const DEFAULT_MIN_RATING = 4.5;

/** Most pressing first, else in the order given. */
const byPriority = (recommendations: readonly PlaybookRecommendation[]): PlaybookRecommendation[] =>
  PRIORITIES.flatMap((priority) => recommendations.filter((one) => one.priority === priority));

const setupRecommendations = (steps: readonly PlaybookStep[]): PlaybookRecommendation[] =>
  steps
    .filter(({ status }) => status !== 'complete')
    .map(({ status, title, detail }) => ({
      type: 'setup',
      priority: status === 'incomplete' ? 'high' : 'medium',
      title,
      detail,
    }));

const reviewGateRecommendations = (gate: ReviewCountryGate | null): PlaybookRecommendation[] =>
  (gate?.warnings ?? []).map(({ countryCode, rating, status, recommendation, campaignNames }) => ({
    type: 'review_gate',
    priority: status === 'critical' ? 'high' : 'medium',
    title: `${countryCode}: rating ${rating?.toFixed(1) ?? 'unknown'}`,
    detail: recommendation,
    country: countryCode,
    campaign: campaignNames.join(', ') || null,
  }));

type Insights = {
  insights: readonly ProfitabilityInsight[];
  /** What its rows are, such as keywords. */
  level: string;
  currency: string;
};

/** What to do about rows that pay, and about those that don't. */
function insightRecommendations({ insights, level, currency }: Insights): PlaybookRecommendation[] {
  return insights.flatMap(({ type, rows }) => {
    if (type !== 'scale' && type !== 'wasting_spend') return [];
    return rows.map((row) => ({
      type: type === 'scale' ? ('scale' as const) : ('kill' as const),
      priority: 'high' as const,
      ...(type === 'scale'
        ? {
            title: `Scale: ${row.name}`,
            detail: `ROAS ${row.roas?.toFixed(2) ?? '—'}x with ${wholeAmount(row.spend, currency)} spend.`,
          }
        : {
            title: `Pause or bid down: ${row.name}`,
            detail: `Spent ${wholeAmount(row.spend, currency)} with weak ROAS (${row.roas?.toFixed(2) ?? '0'}x).`,
          }),
      keyword: level === 'keyword' ? row.name : null,
      // The same keyword can stand in several campaigns.
      campaign: row.campaignName || null,
      roas: row.roas,
      spend: row.spend,
    }));
  });
}

/** In whole units, such as "$1,234". */
function wholeAmount(amount: number, currency: string): string {
  try {
    return amount.toLocaleString('en-US', {
      style: 'currency',
      currency,
      maximumFractionDigits: 0,
    });
  } catch {
    // No currency code.
    return `${Math.round(amount)} ${currency}`;
  }
}

type Findings = Insights & {
  steps: readonly PlaybookStep[];
  reviewGate: ReviewCountryGate | null;
  /** What whoever asks knows beside it. */
  further?: readonly PlaybookRecommendation[];
};

export const recommendationsOf = ({
  steps,
  reviewGate,
  further = [],
  ...figures
}: Findings): PlaybookRecommendation[] =>
  byPriority([
    ...setupRecommendations(steps),
    ...insightRecommendations(figures),
    ...further,
    ...reviewGateRecommendations(reviewGate),
  ]);
