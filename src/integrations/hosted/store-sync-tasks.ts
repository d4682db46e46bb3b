/** How the hosted service keeps the figures of its owners' stores: its clock starts a sync for each who is due. */

import { z } from 'zod';
import type { StorePlatform } from '#common/store-platform.ts';
import { cofounderJobs, type JobPayload } from '#server/jobs.ts';
import { planAscSyncFanout } from './app-store-connect/cloud-fanout.ts';
import { syncOneAscUser } from './app-store-connect/cloud-metrics-sync.ts';
import {
  planGooglePlayAnalyticsSyncFanout,
  syncOneGooglePlayUserAnalytics,
} from './google-play/cloud-reports-sync.ts';

const STORE_SYNC_TASK = 'store-account-sync';

export async function startDueStoreSyncs(): Promise<void> {
  const due = {
    apple: await planAscSyncFanout(),
    google: await planGooglePlayAnalyticsSyncFanout(),
  };
  for (const [platform, owners] of Object.entries(due)) {
    for (const ownerEmail of owners) {
      await cofounderJobs().trigger(STORE_SYNC_TASK, { ownerEmail, platform });
    }
  }
}

const payloadOf = z.object({ ownerEmail: z.string(), platform: z.enum(['apple', 'google']) });

/** The task of one owner's sync. */
export async function runStoreSync(payload: JobPayload): Promise<void> {
  const { ownerEmail, platform } = payloadOf.parse(payload);
  await syncStoreAccount(ownerEmail, platform);
}

/** Fetches what is new; answers what went wrong, or null. */
export const syncStoreAccount = (ownerEmail: string, platform: StorePlatform) =>
  (platform === 'apple' ? syncOneAscUser : syncOneGooglePlayUserAnalytics)(
    ownerEmail,
    'incremental',
  );
