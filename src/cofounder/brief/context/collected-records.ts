/**
 * What is known of an app's sales before its briefing is written. Money is in US dollars unless a
 * currency stands beside it.
 */

import type { MissingDays } from '#common/missing-days.ts';
import type { AscAccess } from '#integrations/app-store-connect/client/access.ts';
import type { AscMetricsSummary } from '../../figures/asc-figures.ts';
import type { GooglePlayMetrics } from '../../figures/google-play-metrics.ts';

export type { AscMetricsSummary, GooglePlayMetrics };

/** The product's build in the other store. */
export type SiblingPlatformSnapshot = {
  appId: string;
  storeAppId: string;
  appName: string;
} & (
  | { platform: 'apple'; metrics: AscMetricsSummary | null }
  | { platform: 'google'; metrics: GooglePlayMetrics | null }
);

/** The App Store's subscriptions. Rates are fractions; two names keep their 30 days whatever the window. */
export type SubscriptionMetricsSummary = {
  latestDate: string;
  windowDays: number;
  /** Days of the window that could not be read: its counts are without them. */
  missing: MissingDays[];
  mrrUsd: number;
  mrrDeltaPct: number;
  arrUsd: number;
  payingSubscribers: number;
  arpuUsd: number;
  churnRateLatest: number | null;
  avgChurnPct30d: number | null;
  /** Of an ordinary day: days on which many leave don't change it. */
  usualChurn: number | null;
  totals30d: {
    newSubscriptions: number;
    canceledSubscriptions: number;
    refundedSubscriptions: number;
    reactivatedSubscriptions: number;
    trialStarts: number;
    trialConversions: number;
    expiredSubscriptions: number;
    billingRetries: number;
    netSubscribers: number | null;
    lostSubscribers: number | null;
    trialConversionPct: number | null;
  };
  series7d: {
    date: string;
    mrrUsd: number;
    payingSubscribers: number;
    churnRate: number | null;
    newSubscriptions: number;
    canceledSubscriptions: number;
  }[];
  recentEvents: {
    occurredAt: string | null;
    notificationType: string | null;
    subtype: string | null;
    productId: string | null;
    priceUsd: number | null;
    storefront: string | null;
  }[];
};

export type RevenueCatSummary = {
  metrics: { id: string; name: string; value: number }[];
  /** Null where RevenueCat has no revenue of the app. */
  revenue7d: number | null;
  activeSubscriptions: number | null;
  churnRatePct: number | null;
  churnDay?: string | null;
  avgChurnPct30d: number | null;
  usualChurnPct?: number | null;
  monthlyChurnPct?: number | null;
  trialConversionPct: number | null;
  netSubscribers30d: number | null;
};

/** How the connection to the RevenueCat project that serves the app is doing. */
export type RevenueCatHealth = {
  connected: true;
  syncStatus: string | null;
  authType: string | null;
  projectName: string | null;
  lastError: string | null;
  rcLastSyncedAt: string | null;
};

export type SuperwallSummary = {
  applicationId: string;
  datePreset: string;
  metrics: { key: string; name: string; type: string; value: number | string }[];
  mrr: number | null;
  /** Of the last 30 days. */
  proceeds: number | null;
};

export type ProductKind =
  'auto_renewable' | 'non_renewing_subscription' | 'consumable' | 'non_consumable' | 'unknown';

export type CatalogProduct = {
  name: string;
  productId: string | null;
  kind: ProductKind;
  /** Such as "monthly" or "every 6 months"; only subscriptions have one. */
  period: string | null;
  price: number | null;
  currency: string;
  /** Null: there is none. Absent: nobody could read whether there is one. */
  introOffer?: {
    mode: 'free_trial' | 'pay_as_you_go' | 'pay_up_front';
    duration: string | null;
  } | null;
  state: string | null;
};

export type MonetizationModel =
  | 'paid_plus_iap'
  | 'paid_upfront'
  | 'free_subscription'
  | 'free_iap'
  | 'mixed'
  | 'free_no_iap'
  | 'unknown';

/** Where an app's prices were read: its store account, or what the public store shows. */
export type PricingSource =
  'asc' | 'google_play' | 'store_listing' | 'app_store_apps' | 'itunes_cache';

/** How the owner's account answered when the catalog was read; `forbidden` is a key with too few rights. */
export type CatalogAccess = AscAccess | 'ok' | 'not_connected' | 'error';

/** What an app sells. */
export type MonetizationCatalog = {
  model: MonetizationModel;
  /** Of the download; null when unknown. */
  appPrice: number | null;
  hasFreeTrial: boolean | null;
  products: CatalogProduct[];
  source: PricingSource;
  /** Of the store's account, also where the catalog comes from the public store page. */
  ascAccess: CatalogAccess;
};

export type InAppPrice = { name: string; price: number; kind?: ProductKind };

export type CompetitorPrice = {
  competitorId: string;
  name: string;
  price: number | null;
  iaps: InAppPrice[];
};

/** What the app charges, and how that compares with its competitors. */
export type PricingSignal = {
  myPrice: number | null;
  myCurrency: string;
  myIaps: InAppPrice[];
  competitorPrices: CompetitorPrice[];
  /** The share of competitors that are cheaper, 0 to 100. */
  pricePercentile: number | null;
  competitorMedian: number | null;
  hasActiveSubscriptions: boolean;
  mrrUsd: number | null;
  payingSubscribers: number | null;
  storefrontDataIncomplete: boolean;
  pricingSource: PricingSource;
  catalog: MonetizationCatalog | null;
};
