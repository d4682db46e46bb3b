/**
 * What is certain about an app's money: whether it earns, how much, and from where the figures come.
 * The briefing's model reads it, and what the model writes is held against it.
 */

import { platformLabel } from '#common/store-platform.ts';
import type {
  AscMetricsSummary,
  MonetizationCatalog,
  MonetizationModel,
  PricingSignal,
  RevenueCatHealth,
  RevenueCatSummary,
  SiblingPlatformSnapshot,
  SubscriptionMetricsSummary,
  SuperwallSummary,
} from './collected-records.ts';

/** Below these a change in per cent is noise. */
export const LOW_SAMPLE_REVENUE_7D_USD = 100;
export const LOW_SAMPLE_DOWNLOADS_7D = 100;

/** Less than a cent is left over from rounding. */
const MIN_USD = 0.01;

export type MonetizationInput = {
  subscriptionMetrics?: SubscriptionMetricsSummary | null;
  ascMetrics?: AscMetricsSummary | null;
  pricing?: PricingSignal | null;
  revenueCat?: Pick<RevenueCatSummary, 'metrics' | 'revenue7d'> | null;
  superwall?: SuperwallSummary | null;
  siblingPlatform?: SiblingPlatformSnapshot | null;
  revenueCatHealth?: RevenueCatHealth | null;
};

export type MonetizationFacts = {
  /** The app earns. */
  hasPayingSubscribers: boolean;
  payingSubscribers: number;
  mrrUsd: number;
  /** Superwall's proceeds cover 30 days. */
  revenue7d: number;
  model: MonetizationModel;
  hasFreeTrial: boolean | null;
  catalog: MonetizationCatalog | null;
  revenueKnown: boolean;
  lowSampleRevenue: boolean;
  lowSampleDownloads: boolean;
  revenueSource: 'revenuecat' | 'superwall' | 'asc';
  mrrSource: 'revenuecat' | 'superwall' | 'asc' | 'none';
  /** The figures are the App Store's alone, and the product earns in the other store too. */
  siblingRevenueMissing: boolean;
  siblingPlatformLabel: 'Google Play' | 'App Store' | null;
  /** RevenueCat is connected, but its data doesn't arrive. */
  rcConnectedNoData: boolean;
  rcConnected: boolean;
  playSubscriptionRevenue30d: number | null;
  /** Only with `rcConnectedNoData`. */
  rcHealthNote: string | null;
  storefrontIapCount: number;
  storefrontDataIncomplete: boolean;
};

export function buildMonetizationFacts(input: MonetizationInput): MonetizationFacts {
  const { subscriptionMetrics, ascMetrics, pricing, revenueCat, superwall } = input;
  const rcMetric = (isWanted: (metric: { id: string; name: string }) => boolean) =>
    revenueCat?.metrics.find(isWanted)?.value ?? null;
  const rcSubscribers = rcMetric(({ id, name }) =>
    [id, name].some((text) => ACTIVE_SUBS.test(text)),
  );
  const rcMrr = rcMetric(({ id, name }) => id === 'mrr' || name.toLowerCase() === 'mrr') ?? 0;
  const superwallMrr = superwall?.mrr ?? 0;

  const payingSubscribers = Math.max(
    subscriptionMetrics?.payingSubscribers ?? 0,
    rcSubscribers ?? 0,
  );
  const mrrUsd = Math.max(subscriptionMetrics?.mrrUsd ?? 0, rcMrr, superwallMrr);
  const mrrSource = mrrSourceOf(mrrUsd, { rcMrr, superwallMrr });
  const rcRevenue = revenueCat?.revenue7d ?? null;
  // Less than one store has sold can't be all.
  const isPart = (superwall?.proceeds ?? 0) < (ascMetrics?.revenue30d ?? 0);
  const proceeds = isPart ? null : (superwall?.proceeds ?? null);
  const revenueSource = rcRevenue !== null ? 'revenuecat' : proceeds !== null ? 'superwall' : 'asc';
  const revenue7d = rcRevenue ?? proceeds ?? ascMetrics?.revenue7d ?? 0;
  const revenueKnown = revenueSource !== 'asc' || ascMetrics?.revenue7d != null;

  const hasPayingSubscribers =
    payingSubscribers > 0 ||
    mrrUsd > MIN_USD ||
    revenue7d > MIN_USD ||
    Boolean(pricing?.hasActiveSubscriptions);
  const storefrontIapCount = pricing?.myIaps.length ?? 0;
  return {
    hasPayingSubscribers,
    payingSubscribers,
    mrrUsd,
    revenue7d,
    model: modelOf(pricing?.catalog?.model ?? 'unknown', payingSubscribers),
    hasFreeTrial: pricing?.catalog?.hasFreeTrial ?? null,
    catalog: pricing?.catalog ?? null,
    revenueKnown,
    lowSampleRevenue: revenueKnown && revenue7d < LOW_SAMPLE_REVENUE_7D_USD,
    lowSampleDownloads: (ascMetrics?.downloads7d ?? Infinity) < LOW_SAMPLE_DOWNLOADS_7D,
    revenueSource,
    mrrSource,
    ...siblingFacts(input.siblingPlatform, {
      isAppStoreOnly: revenueSource === 'asc' && (mrrSource === 'asc' || mrrSource === 'none'),
    }),
    ...revenueCatFacts(input.revenueCatHealth, {
      hasData: mrrSource === 'revenuecat' || rcRevenue !== null,
    }),
    storefrontIapCount,
    storefrontDataIncomplete:
      Boolean(pricing?.storefrontDataIncomplete) ||
      (hasPayingSubscribers && storefrontIapCount === 0),
  };
}

const ACTIVE_SUBS = /active.?sub/i;

function mrrSourceOf(
  mrrUsd: number,
  { rcMrr, superwallMrr }: { rcMrr: number; superwallMrr: number },
): MonetizationFacts['mrrSource'] {
  if (mrrUsd <= 0) return 'none';
  if (mrrUsd === rcMrr) return 'revenuecat';
  return mrrUsd === superwallMrr ? 'superwall' : 'asc';
}

/** The store page of an app that people pay for may show no product. */
function modelOf(model: MonetizationModel, payingSubscribers: number): MonetizationModel {
  const isUnsure = model === 'unknown' || model === 'free_no_iap';
  return isUnsure && payingSubscribers > 0 ? 'free_subscription' : model;
}

function siblingFacts(
  sibling: SiblingPlatformSnapshot | null | undefined,
  { isAppStoreOnly }: { isAppStoreOnly: boolean },
) {
  const play = sibling?.platform === 'google' ? sibling : null;
  return {
    siblingRevenueMissing: play !== null && isAppStoreOnly && !play.metrics?.revenueTracked,
    siblingPlatformLabel: sibling ? platformLabel(sibling.platform) : null,
    playSubscriptionRevenue30d: play?.metrics?.playSubscriptionRevenue30d ?? null,
  } as const;
}

function revenueCatFacts(
  health: RevenueCatHealth | null | undefined,
  { hasData }: { hasData: boolean },
) {
  const isFailing =
    !health?.rcLastSyncedAt ||
    Boolean(health.lastError) ||
    ['failed', 'error'].includes(health.syncStatus?.toLowerCase() ?? '');
  const rcConnectedNoData = Boolean(health) && !hasData && isFailing;
  return {
    rcConnected: Boolean(health),
    rcConnectedNoData,
    rcHealthNote: health && rcConnectedNoData ? describeRcHealth(health) : null,
  };
}

export function describeRcHealth(health: RevenueCatHealth): string {
  const { authType, projectName, rcLastSyncedAt, lastError } = health;
  return [
    'RevenueCat is CONNECTED',
    authType ? ` via ${authType}` : '',
    projectName ? ` (project "${projectName}")` : '',
    ' but returned no data for this brief — ',
    rcLastSyncedAt ? `last synced ${rcLastSyncedAt.slice(0, 10)}` : 'never synced',
    lastError ? `; last error: "${lastError.slice(0, 120)}"` : '',
  ].join('');
}
