/** Sees to it, in the hosted service, that a brief is written from new store figures. */

import { errorMessage } from '#common/error-message.ts';
import { cutText } from '#common/short-text.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { within } from '#common/within.ts';
import { syncStoreAccount } from '#integrations/hosted/store-sync-tasks.ts';
import { decideSync, type SyncTimes } from '#integrations/sync-health/cloud-syncs.ts';
import { supabase } from '#server/database/client.ts';

/** The times are those before. */
export type StoreFreshnessResult = SyncTimes & {
  platform: StorePlatform;
  outcome: 'not_connected' | 'fresh' | 'skipped' | 'synced' | 'timed_out' | 'failed';
  detail?: string;
  durationMs: number;
};

const BUDGET_MS = 120_000;

/** The brief is written from what there is, so this never raises; a sync that takes longer goes on. */
export async function ensureFreshStoreData(
  ownerEmail: string,
  platform: StorePlatform,
  { budgetMs = BUDGET_MS }: { budgetMs?: number } = {},
): Promise<StoreFreshnessResult> {
  const start = Date.now();
  let times: SyncTimes = { lastSyncedAt: null, lastAttemptAt: null };
  const answer = (outcome: StoreFreshnessResult['outcome'], detail?: string) => ({
    ...{ platform, ...times, outcome },
    ...(detail && { detail: cutText(detail, 200) }),
    durationMs: Date.now() - start,
  });
  try {
    const found = await readSyncTimes(ownerEmail, platform);
    if (!found) return answer('not_connected');
    times = found;
    const decision = decideSync(found);
    if (decision === 'fresh') return answer('fresh');
    if (decision === 'cooldown') return answer('skipped', 'a sync was attempted in the last 2h');
    const syncing = syncStoreAccount(ownerEmail, platform).then((trouble) => ({ trouble }));
    const end = await within(budgetMs, syncing);
    if (end) return end.trouble ? answer('failed', end.trouble) : answer('synced');
    const seconds = Math.round(budgetMs / 1000);
    return answer(
      'timed_out',
      `sync still running after ${seconds}s; the brief uses the data available now`,
    );
  } catch (error) {
    return answer('failed', errorMessage(error));
  }
}

async function readSyncTimes(
  ownerEmail: string,
  platform: StorePlatform,
): Promise<SyncTimes | null> {
  if (platform === 'apple') {
    const { data } = await supabase
      .from('asc_credentials')
      .select('last_synced_at, last_sync_attempt_at')
      .eq('owner_email', ownerEmail)
      .maybeSingle();
    return data && { lastSyncedAt: data.last_synced_at, lastAttemptAt: data.last_sync_attempt_at };
  }
  const { data } = await supabase
    .from('google_play_credentials')
    .select('last_synced_analytics_at, last_analytics_sync_attempt_at')
    .eq('owner_email', ownerEmail)
    .maybeSingle();
  return (
    data && {
      lastSyncedAt: data.last_synced_analytics_at,
      lastAttemptAt: data.last_analytics_sync_attempt_at,
    }
  );
}
