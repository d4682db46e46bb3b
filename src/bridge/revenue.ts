/** What customers paid, and what was spent on ads to win them, from the local store. */

import type { AdsPage, AdsRowsQuery } from '#common/ads-order.ts';
import type { AdsIntelligencePayload, ProfitabilityInsight } from '#common/ads-payloads.ts';
import type {
  PlaybookRecommendation,
  PlaybookStatus,
  ReviewCountryGate,
} from '#common/ads-playbook.ts';
import type { DayWindow } from '#common/days.ts';
import type { PeriodQuery } from '#common/periods.ts';

export type RevenueCatProject = {
  projectId: string;
  projectName: string;
  iconUrl: string | null;
  lastSyncedAt: string;
};

/** As RevenueCat sums it up now, whatever the window: such as `mrr` or `active_subscriptions`. */
export type RevenueCatMetric = {
  metricId: string;
  name: string;
  description: string | null;
  unit: string | null;
  period: string | null;
  value: number;
};

/** One project's value in one chart on one day. */
export type RevenueCatChartPoint = { projectId: string; metricDate: string; value: number };

export type RevenueCatTransaction = {
  transactionId: string;
  projectId: string;
  customerId: string;
  kind: 'subscription' | 'purchase';
  type: string;
  store: string | null;
  productId: string | null;
  productName: string | null;
  country: string | null;
  status: string | null;
  /** Milliseconds since 1970, as is `expiresAt`. */
  purchasedAt: number;
  expiresAt: number | null;
  /** In US dollars: all that the subscription or purchase has brought so far. */
  revenue: number;
  /** What the running period has brought of it. */
  periodRevenue: number;
  currency: string | null;
  environment: string | null;
};

export type RevenueCatCustomer = {
  customerId: string;
  projectId: string;
  country: string | null;
  platform: string | null;
  firstSeenAt: number | null;
  lastSeenAt: number | null;
};

type Segment = { segmentId: string; segmentName: string; revenue: number };

export type RevenueCatRevenuePayload = DayWindow & {
  appId: string | null;
  /** The one project that the figures belong to; null when they add up all. */
  projectId: string | null;
  /** All synced projects, also when the figures belong to one. */
  projects: RevenueCatProject[];
  /** Names of projects whose figures have stopped or never came, which the sums are without. */
  leftOut: string[];
  overviewMetrics: RevenueCatMetric[];
  /** The points behind `chartSeries`, with the projects apart. */
  chartRows: (RevenueCatChartPoint & { chartName: string })[];
  /** By RevenueCat's own names of its charts, such as `revenue` or `mrr`. */
  chartSeries: Record<string, { metricDate: string; value: number }[]>;
  /** `rows` and `segments` are the lengths of those lists. */
  totals: { revenue: number; rows: number; segments: number };
  currency: string;
  series: { metricDate: string; revenue: number }[];
  /** One a project: what Apple Ads keywords earned is a part of it, and told by their own payload. */
  segments: Segment[];
  /** One a project and day. */
  rows: (Segment & { metricDate: string })[];
  /** What the App Store left of these apps' sales in each, most first: RevenueCat doesn't tell it of all. */
  countries: { country: string; proceeds: number }[];
  customers: RevenueCatCustomer[];
  /** Of the window, newest first. */
  transactions: RevenueCatTransaction[];
  source: 'connector-cache';
  cacheAvailable: boolean;
};

/** Without the lists that no page shows: of many projects they are megabytes. */
export type RevenueCatPage = Omit<RevenueCatRevenuePayload, 'chartRows' | 'rows' | 'customers'>;

export type KeywordIntelligencePayload = AdsIntelligencePayload & {
  insights: ProfitabilityInsight[];
  source: 'connector-cache';
};

export type KeywordIntelligenceQuery = {
  appId?: string | null;
  /** Keywords unless it is "campaign", "adgroup", "search_term" or "country". */
  level?: string;
  from?: string;
  to?: string;
  /** So many days up to `to`, or to the newest one, where `from` isn't given. */
  days?: number;
  /** What a row must have cost to count for the insights. */
  minSpend?: number;
};

export type KeywordIntelligencePageQuery = KeywordIntelligenceQuery & AdsRowsQuery;

export type KeywordIntelligencePage = AdsPage<KeywordIntelligencePayload>;

export type RoasWorkflowQuery = KeywordIntelligenceQuery & {
  /** The rating in a country's App Store from which ads there are worth their money. */
  minRating?: number;
};

/** A part of what RevenueCat attributes to Apple Ads. */
type AttributionRow = {
  mediaSource: string;
  campaign: null;
  adGroup: null;
  keyword: string;
  country: null;
  customerCount: number;
  totalRevenue: number;
};

export type RoasWorkflowPayload = {
  playbook: PlaybookStatus;
  /** Most pressing first. */
  recommendations: PlaybookRecommendation[];
  /** Of the chosen app; null without one. */
  reviewGate: ReviewCountryGate | null;
  /** The first three are the number of rows. */
  attribution: {
    sampleSize: number;
    customersWithAttribution: number;
    appleSearchAdsAttributed: number;
    attributionEnabled: true;
    currency: string;
    rows: AttributionRow[];
  } | null;
  source: 'local';
};

export type RevenueCatQuery = PeriodQuery & {
  appId?: string | null;
  projectId?: string | null;
};

export type SyncedAdsQuery = AdsRowsQuery & { level: string };

export type RevenueRequests = {
  getRevenueCatRevenue: (query: RevenueCatQuery) => Promise<RevenueCatPage>;
  getKeywordIntelligence: (
    query: KeywordIntelligencePageQuery,
    signal?: AbortSignal,
  ) => Promise<KeywordIntelligencePage>;
  getRoasWorkflow: (query: RoasWorkflowQuery, signal?: AbortSignal) => Promise<RoasWorkflowPayload>;
  /** As the last sync found it; null for a level that was never synced. */
  getMetaAdsIntelligenceLocal: (query: SyncedAdsQuery) => Promise<AdsPage | null>;
  getTikTokAdsIntelligenceLocal: (query: SyncedAdsQuery) => Promise<AdsPage | null>;
};
