/** Payloads from the local store, for pages. */

import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import { getAppStoreAnalyticsPayload } from '#main/datasets/app-store-connect/analytics.ts';
import { getRoasWorkflowPayload } from '#main/datasets/apple-ads/playbook.ts';
import {
  getGooglePlayAnalyticsPayload,
  getPlayVitalsPayload,
  listGooglePlayPackages,
} from '#main/datasets/google-play/analytics.ts';
import { readSnapshot } from '#main/datasets/paid-social/snapshots.ts';
import { readElsewhere } from '#main/heavy-reads/pool.ts';
import {
  addTrackedKeyword,
  getKeywordRankData,
  getTrackedKeyword,
  refreshKeywordRanks,
  refreshTrackedKeyword,
  removeTrackedKeyword,
} from '#main/lookups/keyword-tracker.ts';
import type { RequestHandlers } from './register.ts';

export function localDataRequests(database: DesktopDatabase) {
  return {
    getStoreAnalytics: getAppStoreAnalyticsPayload,
    getGooglePlayAnalytics: getGooglePlayAnalyticsPayload,
    getPlayVitals: getPlayVitalsPayload,
    listPlayVitalsPackages: listGooglePlayPackages,
    getAscSubscriptions: (query) => readElsewhere('subscriptions', [query]),
    getRevenueCatRevenue: (query) => readElsewhere('revenueCatPage', [query]),
    getKeywordIntelligence: (query, signal) => readElsewhere('adsIntelligence', [query], signal),
    getRoasWorkflow: (query, signal) =>
      getRoasWorkflowPayload(database, query, (asked) =>
        readElsewhere('roasFigures', [asked], signal),
      ),
    getMetaAdsIntelligenceLocal: async ({ level }) =>
      readSnapshot('meta_ads_level_snapshots', level),
    getTikTokAdsIntelligenceLocal: async ({ level }) =>
      readSnapshot('tiktok_ads_level_snapshots', level),
    getKeywordRankData,
    getTrackedKeyword,
    addTrackedKeyword,
    removeTrackedKeyword,
    refreshKeywordRanks,
    refreshTrackedKeyword,
  } satisfies Partial<RequestHandlers>;
}
