/** How the hosted service keeps the figures of its owners' stores: its clock starts a sync for each who is due. */

import { z } from 'zod';
import type { StorePlatform } from '#common/store-platform.ts';
import { cofounderJobs, type JobPayload } from '#server/jobs.ts';
import { planAscSyncFanout } from './app-store-connect/cloud-fanout.ts';
import { syncOneAscUser } from './app-store-connect/cloud-metrics-sync.ts';
import { syncAscDetails } from './app-store-connect/details-sync.ts';
import { planAppleAdsSyncs, syncOneAppleAdsUser } from './apple-ads/figures-sync.ts';
import {
  planGooglePlayAnalyticsSyncFanout,
  syncOneGooglePlayUserAnalytics,
} from './google-play/cloud-reports-sync.ts';

const STORE_SYNC_TASK = 'store-account-sync';

export async function startDueStoreSyncs(): Promise<void> {
  const due = {
    apple: await planAscSyncFanout(),
    google: await planGooglePlayAnalyticsSyncFanout(),
    apple_ads: await planAppleAdsSyncs(),
  };
  for (const [account, owners] of Object.entries(due)) {
    for (const ownerEmail of owners) {
      await cofounderJobs().trigger(STORE_SYNC_TASK, { ownerEmail, account });
    }
  }
}

const payloadOf = z.object({
  ownerEmail: z.string(),
  account: z.enum(['apple', 'google', 'apple_ads']),
});

/** The task of one owner's sync. */
export async function runStoreSync(payload: JobPayload): Promise<void> {
  const { ownerEmail, account } = payloadOf.parse(payload);
  if (account === 'apple_ads') await syncOneAppleAdsUser(ownerEmail);
  else await syncStoreAccount(ownerEmail, account);
}

/** Fetches what is new; answers what went wrong with the sales, or null. */
export async function syncStoreAccount(
  ownerEmail: string,
  platform: StorePlatform,
): Promise<string | null> {
  if (platform === 'google') return syncOneGooglePlayUserAnalytics(ownerEmail, 'incremental');
  const trouble = await syncOneAscUser(ownerEmail, 'incremental');
  await syncAscDetails(ownerEmail);
  return trouble;
}
