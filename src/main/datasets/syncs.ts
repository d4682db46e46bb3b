/**
 * Where each sync does its work. It runs in a process of its own, which ends with it, and writes the
 * connector store directly.
 */

import type { LocalSyncRequest, SyncFailure } from '#bridge/sync.ts';
import type { SyncId } from '#common/datasets.ts';

export type SyncResult = {
  /** How many it wrote. */
  rows: number;
  /** What it could not read; the rest counts. */
  failures: readonly SyncFailure[];
  /** A sentence on what it brought. */
  message: string;
  /** What it is for did not come at all, whatever came beside it: the first failure says why. */
  hasFailed?: boolean;
};

/** Throws, with a sentence for the user, when it could read nothing at all. */
export type RunSync = (request: LocalSyncRequest) => Promise<SyncResult>;

/** Runs where the scans do that pages ask for: the same ones would be paid for twice. */
const SEO = 'dataforseo:seo' satisfies SyncId;

/** Loaded by the one that runs: the others' clients would only take memory. */
const SYNCS: Readonly<Record<Exclude<SyncId, typeof SEO>, () => Promise<RunSync>>> = {
  'app_store_connect:analytics': async () =>
    (await import('./app-store-connect/sync.ts')).syncAppStoreConnect,
  'google_play:reports': async () => (await import('./google-play/syncs.ts')).syncReports,
  'google_play:vitals': async () => (await import('./google-play/syncs.ts')).syncVitals,
  'apple_search_ads:ads': async () => (await import('./apple-ads/sync.ts')).syncAppleAds,
  'apple_search_ads:profitability': async () => (await import('./apple-ads/sync.ts')).syncAppleAds,
  'meta_ads:ads': async () => (await import('./paid-social/meta-sync.ts')).syncMetaAds,
  'tiktok_ads:ads': async () => (await import('./paid-social/tiktok-sync.ts')).syncTikTokAds,
  'revenuecat:revenue': async () => (await import('./revenuecat/sync.ts')).syncSavedKeys,
};

/** Null for one that needs no process of its own. */
export const loadSync = (id: SyncId): Promise<RunSync> | null => (id === SEO ? null : SYNCS[id]());
