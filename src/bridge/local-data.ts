/** Payloads that the main process builds from the local store, and store data looked up from here. */

import type {
  AppLiveSnapshot,
  AppReviewPage,
  CountryRankings,
  StoreSearchHit,
} from '#common/api/store-apps.ts';
import type { AppStoreFigures } from '#common/app-store-figures.ts';
import type { DayWindow } from '#common/days.ts';
import type { GooglePlayFigures } from '#common/google-play-figures.ts';
import type { MissingDays } from '#common/missing-days.ts';
import type { PeriodQuery } from '#common/periods.ts';
import type { ApiProxyResult } from './hosted-service.ts';

type CacheMark = { source: 'connector-cache'; cacheAvailable: boolean };

/** Figures are without these days. */
type WithMissingDays = { missing: readonly MissingDays[] };

export type StoreAnalyticsPayload = AppStoreFigures &
  CacheMark &
  WithMissingDays & {
    appId: string;
    /** Those of the downloads' days. */
    countries: { country: string; downloads: number; proceeds: number }[];
    sources: { source: string; impressions: number; page_views: number; conversion_rate: number }[];
  };

export type GooglePlayAnalyticsPayload = GooglePlayFigures &
  CacheMark &
  WithMissingDays & {
    packageName: string;
    /** Those of the installs' days. */
    countries: { country: string; installs: number }[];
    trafficSources: ListingBreakdown[];
    searchTerms: ListingBreakdown[];
  };

type ListingBreakdown = {
  label: string;
  visitors: number;
  acquisitions: number;
  conversion_rate: number;
};

export type GooglePlayPackageSummary = {
  packageName: string;
  rows: number;
  totalInstalls: number;
  latestDate: string | null;
};

export type PlayVitalsPayload = CacheMark &
  WithMissingDays & {
    packageName: string;
    /** Null while nothing is known. */
    days: DayWindow | null;
    totals: {
      avg_daily_users: number | null;
      latest_daily_users: number | null;
      avg_crash_rate: number | null;
      avg_anr_rate: number | null;
    };
    series: {
      metric_date: string;
      crash_rate: number | null;
      user_perceived_crash_rate: number | null;
      anr_rate: number | null;
      user_perceived_anr_rate: number | null;
      distinct_users: number | null;
    }[];
  };

type SubscriptionDay = {
  metric_date: string;
  /** Null, as is the next, where the day's exchange rates could not be had. */
  mrr_usd: number | null;
  arpu_usd: number | null;
  paying_subscribers: number;
  new_subscriptions: number;
  canceled_subscriptions: number;
  refunded_subscriptions: number;
  reactivated_subscriptions: number;
  trial_starts: number;
  trial_conversions: number;
  expired_subscriptions: number;
  billing_retries: number;
  /** A fraction: 0.05 is five per cent, like every rate here. Null where the day before is unknown. */
  churn_rate: number | null;
};

type SubscriptionMetrics = DayWindow & {
  appId: string | null;
  /** All null while none of the days was told. */
  totals: {
    /** Of the latest day whose money is known. */
    mrr_usd: number | null;
    mrr_delta_pct: number | null;
    arr_usd: number | null;
    paying_subscribers: number | null;
    arpu_usd: number | null;
    avg_churn_rate: number | null;
    monthly_churn_rate: number | null;
    trial_conversion_rate: number | null;
    new_subscriptions: number | null;
    canceled_subscriptions: number | null;
    refunded_subscriptions: number | null;
    trial_starts: number | null;
    trial_conversions: number | null;
    expired_subscriptions: number | null;
  };
  apps: {
    appId: string;
    appName: string;
    iconUrl: string | null;
    mrr_usd: number | null;
    arpu_usd: number | null;
    paying_subscribers: number;
    churn_rate: number | null;
    new_subscriptions_30d: number;
    canceled_subscriptions_30d: number;
    trial_conversions_30d: number;
  }[];
  series: SubscriptionDay[];
};

export type SubscriptionMetricsPayload = SubscriptionMetrics & CacheMark & WithMissingDays;

export type LocalDataRequests = {
  fetchWebApi: (path: string) => Promise<ApiProxyResult>;
  searchApps: (query: {
    q: string;
    country: string;
    platform: string;
  }) => Promise<StoreSearchHit[]>;
  getAppReviews: (query: {
    appId: string;
    country?: string;
    page?: number;
    sortBy?: string;
    platform?: string;
  }) => Promise<AppReviewPage>;
  getCountryRankings: (query: {
    appId: string;
    chart?: string;
    platform?: string;
  }) => Promise<CountryRankings>;
  getAppLiveSnapshot: (query: {
    appId: string;
    country: string;
    platform: string;
  }) => Promise<AppLiveSnapshot | null>;
  getStoreAnalytics: (query: PeriodQuery & { appId: string }) => Promise<StoreAnalyticsPayload>;
  getGooglePlayAnalytics: (
    query: PeriodQuery & { packageName: string },
  ) => Promise<GooglePlayAnalyticsPayload>;
  getPlayVitals: (query: PeriodQuery & { packageName: string }) => Promise<PlayVitalsPayload>;
  listPlayVitalsPackages: () => Promise<GooglePlayPackageSummary[]>;
  getAscSubscriptions: (
    query: PeriodQuery & { appId?: string },
  ) => Promise<SubscriptionMetricsPayload>;
};
