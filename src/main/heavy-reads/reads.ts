/**
 * Reads that take longer than others may wait. One line a read: its module is loaded where it runs, in a
 * process of the pool.
 */

export const HEAVY_READS = {
  damagedStoreFiles: async () =>
    (await import('#main/databases/store-check.ts')).findDamagedStoreFiles,
  renewedTables: async () => (await import('#main/datasets/renewed-tables.ts')).renewTables,
  adsIntelligence: async () =>
    (await import('#main/datasets/apple-ads/intelligence-page.ts')).getKeywordIntelligencePage,
  syncedAds: async () => (await import('#main/datasets/paid-social/snapshots.ts')).readSnapshotPage,
  googlePlayPackages: async () =>
    (await import('#main/datasets/google-play/analytics.ts')).listGooglePlayPackages,
  roasFigures: async () => (await import('#main/datasets/apple-ads/playbook.ts')).readRoasFigures,
  keywordRanks: async () => (await import('#main/lookups/keyword-tracker.ts')).getKeywordRankData,
  revenueCatPage: async () =>
    (await import('#main/datasets/revenuecat/revenue.ts')).getRevenueCatPage,
  subscriptions: async () =>
    (await import('#main/datasets/app-store-connect/subscription-metrics.ts'))
      .getSubscriptionMetricsPayload,
  seoAnswer: async () => (await import('#main/seo/engine.ts')).createSeoEngine(null),
  localChatAnswer: async () => (await import('#main/local-chat/tools.ts')).answerFromFigures,
  localChatContext: async () => (await import('#main/local-chat/context.ts')).readFigureParts,
};

/** Work that may take minutes since it waits for others, such as a store: all of it has one process together. */
export const LONG_WORK = {
  connectorAnswer: async () => (await import('#main/connector/data-answers.ts')).answerData,
  seoChange: async () => (await import('#main/seo/engine.ts')).createSeoEngine(null),
  seoSync: async () => (await import('#main/seo/growth-sync.ts')).runSeoGrowthSync,
  seoSyncEnd: async () => (await import('#main/seo/growth-sync.ts')).stopSeoGrowthSync,
  seoDueScans: async () => (await import('#main/seo/due-scans.ts')).scanDueProjects,
};

const ALL = { ...HEAVY_READS, ...LONG_WORK };

export type HeavyRead = keyof typeof HEAVY_READS;
export type LongWork = keyof typeof LONG_WORK;
type Reads = { [Name in keyof typeof ALL]: Awaited<ReturnType<(typeof ALL)[Name]>> };

export type ReadArguments<Name extends keyof Reads> = Parameters<Reads[Name]>;
export type ReadResult<Name extends keyof Reads> = Awaited<ReturnType<Reads[Name]>>;

/** What the pool asks its processes. */
export type ReaderQuestions = {
  read: (of: { name: keyof Reads; args: unknown[] }) => Promise<unknown>;
};

export const loadRead = (name: keyof Reads) => ALL[name]();
