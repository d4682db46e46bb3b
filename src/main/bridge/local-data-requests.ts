/** Payloads from the local store, for pages. */

import {
  getGooglePlayAnalyticsPayload,
  getPlayVitalsPayload,
  listGooglePlayPackages,
} from '#main/local-data/google-play-analytics.ts';
import { getKeywordIntelligencePayload } from '#main/local-data/keyword-intelligence.ts';
import { getRevenueCatRevenuePayload } from '#main/local-data/revenuecat-revenue.ts';
import { getStoreAnalyticsPayload } from '#main/local-data/store-analytics.ts';
import { getSubscriptionMetricsPayload } from '#main/local-data/subscription-metrics.ts';
import type { RequestHandlers } from './register.ts';

export const localDataRequests: RequestHandlers = {
  getStoreAnalytics: getStoreAnalyticsPayload,
  getGooglePlayAnalytics: getGooglePlayAnalyticsPayload,
  getPlayVitals: getPlayVitalsPayload,
  listPlayVitalsPackages: listGooglePlayPackages,
  getAscSubscriptions: getSubscriptionMetricsPayload,
  getRevenueCatRevenue: getRevenueCatRevenuePayload,
  getKeywordIntelligence: getKeywordIntelligencePayload,
};
