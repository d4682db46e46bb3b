/**
 * Reads that take longer than others may wait. One line a read: its module is loaded where it runs, in a
 * process of the pool.
 */

export const HEAVY_READS = {
  damagedStoreFiles: async () =>
    (await import('#main/databases/store-check.ts')).findDamagedStoreFiles,
  adsIntelligence: async () =>
    (await import('#main/datasets/apple-ads/intelligence-page.ts')).getKeywordIntelligencePage,
  syncedAds: async () => (await import('#main/datasets/paid-social/snapshots.ts')).readSnapshotPart,
  googlePlayPackages: async () =>
    (await import('#main/datasets/google-play/analytics.ts')).listGooglePlayPackages,
  roasFigures: async () => (await import('#main/datasets/apple-ads/playbook.ts')).readRoasFigures,
  keywordRanks: async () => (await import('#main/lookups/keyword-tracker.ts')).getKeywordRankData,
  revenueCatPage: async () =>
    (await import('#main/datasets/revenuecat/revenue.ts')).getRevenueCatPage,
  subscriptions: async () =>
    (await import('#main/datasets/app-store-connect/subscription-metrics.ts'))
      .getSubscriptionMetricsPayload,
  connectorAnswer: async () => (await import('#main/connector/stored-answers.ts')).answerFromStore,
  seoAnswer: async () => (await import('#main/seo/engine.ts')).createSeoEngine(null),
  localChatAnswer: async () => (await import('#main/local-chat/tools.ts')).answerFromFigures,
  localChatContext: async () => (await import('#main/local-chat/context.ts')).readFigureParts,
};

export type HeavyRead = keyof typeof HEAVY_READS;
type Reads = { [Name in HeavyRead]: Awaited<ReturnType<(typeof HEAVY_READS)[Name]>> };

export type ReadArguments<Name extends HeavyRead> = Parameters<Reads[Name]>;
export type ReadResult<Name extends HeavyRead> = Awaited<ReturnType<Reads[Name]>>;

/** What the pool asks its processes. */
export type ReaderQuestions = {
  read: (of: { name: HeavyRead; args: unknown[] }) => Promise<unknown>;
};
