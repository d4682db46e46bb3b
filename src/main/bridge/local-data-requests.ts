/** Payloads from the local store, for pages. */

import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import { readElsewhere } from '#main/heavy-reads/pool.ts';
import { type RequestHandlers, whenAsked } from './register.ts';

const googlePlay = () => import('#main/datasets/google-play/analytics.ts');
const keywords = () => import('#main/lookups/keyword-tracker.ts');

export function localDataRequests(database: DesktopDatabase) {
  return {
    getStoreAnalytics: whenAsked(
      async () =>
        (await import('#main/datasets/app-store-connect/analytics.ts')).getAppStoreAnalyticsPayload,
    ),
    getGooglePlayAnalytics: whenAsked(
      async () => (await googlePlay()).getGooglePlayAnalyticsPayload,
    ),
    getPlayVitals: whenAsked(async () => (await googlePlay()).getPlayVitalsPayload),
    listPlayVitalsPackages: () => readElsewhere('googlePlayPackages', []),
    getAscSubscriptions: (query) => readElsewhere('subscriptions', [query]),
    getRevenueCatRevenue: (query) => readElsewhere('revenueCatPage', [query]),
    getKeywordIntelligence: (query, signal) => readElsewhere('adsIntelligence', [query], signal),
    getRoasWorkflow: async (query, signal) => {
      const { getRoasWorkflowPayload } = await import('#main/datasets/apple-ads/playbook.ts');
      return getRoasWorkflowPayload(database, query, (asked) =>
        readElsewhere('roasFigures', [asked], signal),
      );
    },
    getMetaAdsIntelligenceLocal: (query) =>
      readElsewhere('syncedAds', ['meta_ads_level_snapshots', query]),
    getTikTokAdsIntelligenceLocal: (query) =>
      readElsewhere('syncedAds', ['tiktok_ads_level_snapshots', query]),
    getKeywordRankData: async (page) => {
      const read = await readElsewhere('keywordRanks', [page]);
      return (await keywords()).withRefresh(read);
    },
    getTrackedKeyword: whenAsked(async () => (await keywords()).getTrackedKeyword),
    addTrackedKeyword: whenAsked(async () => (await keywords()).addTrackedKeyword),
    removeTrackedKeyword: whenAsked(async () => (await keywords()).removeTrackedKeyword),
    refreshKeywordRanks: whenAsked(async () => (await keywords()).refreshKeywordRanks),
    refreshTrackedKeyword: whenAsked(async () => (await keywords()).refreshTrackedKeyword),
  } satisfies Partial<RequestHandlers>;
}
