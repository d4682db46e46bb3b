/** Which of the hosted service's owners get a sync of their sales, and when. */

import { allRows } from '#common/all-rows.ts';
import { normalizeEmail } from '#common/email.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';
import {
  type CloudSyncMode,
  decideSync,
  isAscIncrementalDue,
  isParked,
  listSyncHealthRows,
} from '../../sync-health/cloud-syncs.ts';
import { syncOneAscUser } from './cloud-metrics-sync.ts';
import { failStaleAscSyncs } from './sync-status.ts';

const log = createLogger('asc-sync');

const readOwners = () =>
  allRows((from, to) =>
    supabase
      .from('asc_credentials')
      .select('owner_email, last_synced_metric_date, sync_status, last_sync_attempt_at')
      .order('owner_email')
      .range(from, to),
  );

/** All of them, one after another; who fails holds up nobody. */
export async function runSyncAscMetrics({ mode }: { mode: CloudSyncMode }): Promise<void> {
  const owners = await readOwners();
  log.info(`syncing ${owners.length} owners`, { mode });
  for (const { owner_email: email } of owners) {
    await syncOneAscUser(email, mode).catch((error) => log.error(`Error for ${email}`, error));
  }
  log.info(`Done (${mode}).`);
}

/** Those for whom Apple may have news, and who weren't refused or tried just now. */
export async function planAscSyncFanout(now = Date.now()): Promise<string[]> {
  const stale = await failStaleAscSyncs(now);
  if (stale.length > 0) log.warn(`${stale.length} syncs were cut off`);
  const health = await listSyncHealthRows('asc', 'metrics');
  const isDue = (row: Awaited<ReturnType<typeof readOwners>>[number]) => {
    const state = health.get(normalizeEmail(row.owner_email));
    const times = { lastSyncedAt: null, lastAttemptAt: row.last_sync_attempt_at };
    const isNewKey = row.sync_status === 'pending';
    if (isParked(state, now) || (!isNewKey && decideSync(times, now) === 'cooldown')) return false;
    return isAscIncrementalDue({
      cursor: row.last_synced_metric_date,
      caughtUpThrough: state?.caught_up_through ?? null,
      needsFullResync: state?.needs_full_resync ?? false,
      now,
    });
  };
  const owners = (await readOwners()).filter((row) => row.sync_status !== 'syncing');
  return owners.filter(isDue).map((row) => row.owner_email);
}
