/** How the hosted service's sales sync of an owner stands, on the row of their key. */

import type { RowChanges } from '#common/database.ts';
import { normalizeEmail } from '#common/email.ts';
import { errorMessage } from '#common/error-message.ts';
import { HOUR_MS } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { formatAscSyncErrorForUser } from '../../app-store-connect/client/sync-errors.ts';
import { ASC_STALE_SYNCING_HOURS } from '../../sync-health/asc-owner-fixes.ts';

const ASC_STALE_SYNCING_ERROR = 'The sync was cut off before its end. The next one starts anew.';

export async function getAscSyncStatus(ownerEmail: string): Promise<string | null> {
  const { data } = await supabase
    .from('asc_credentials')
    .select('sync_status')
    .eq('owner_email', normalizeEmail(ownerEmail))
    .maybeSingle();
  return data?.sync_status ?? null;
}

/** Answers the time that it is stamped with. */
export async function setAscSyncStatus(
  ownerEmail: string,
  status: 'syncing' | 'success' | 'error',
  error: string | null = null,
): Promise<string> {
  const now = new Date().toISOString();
  await change(ownerEmail, {
    sync_status: status,
    sync_error: error,
    last_sync_attempt_at: now,
    ...(status === 'success' && { last_synced_at: now }),
  });
  return now;
}

const change = (ownerEmail: string, changes: RowChanges<'asc_credentials'>) =>
  supabase
    .from('asc_credentials')
    .update({ ...changes, updated_at: new Date().toISOString() })
    .eq('owner_email', normalizeEmail(ownerEmail));

/** The body says itself how it ended; only what it throws is noted here. */
export async function runAscSyncGuarded<Result>(
  ownerEmail: string,
  body: () => Promise<Result>,
): Promise<Result> {
  const attemptAt = await setAscSyncStatus(ownerEmail, 'syncing');
  try {
    return await body();
  } catch (error) {
    const failed = {
      sync_status: 'error',
      sync_error: formatAscSyncErrorForUser(errorMessage(error)),
    };
    // A newer run has a time of its own.
    const closing = change(ownerEmail, failed)
      .eq('sync_status', 'syncing')
      .eq('last_sync_attempt_at', attemptAt);
    await optional('the note that a sync failed', null, closing);
    throw error;
  }
}

/** Closes the runs whose process has died; answers their owners. */
export async function failStaleAscSyncs(now = Date.now()): Promise<string[]> {
  const cutOff = new Date(now - ASC_STALE_SYNCING_HOURS * HOUR_MS).toISOString();
  const { data } = await supabase
    .from('asc_credentials')
    .update({
      sync_status: 'error',
      sync_error: ASC_STALE_SYNCING_ERROR,
      updated_at: new Date(now).toISOString(),
    })
    .eq('sync_status', 'syncing')
    .or(`last_sync_attempt_at.is.null,last_sync_attempt_at.lt.${cutOff}`)
    .select('owner_email');
  return data.map((row) => row.owner_email);
}

/** The newest day up to which everything is there. */
export async function getLastSyncedMetricDate(ownerEmail: string): Promise<string | null> {
  const { data } = await supabase
    .from('asc_credentials')
    .select('last_synced_metric_date')
    .eq('owner_email', normalizeEmail(ownerEmail))
    .maybeSingle();
  return data?.last_synced_metric_date ?? null;
}

/** Only forward. */
export async function setLastSyncedMetricDate(ownerEmail: string, day: string): Promise<void> {
  await change(ownerEmail, { last_synced_metric_date: day }).or(
    `last_synced_metric_date.is.null,last_synced_metric_date.lt.${day}`,
  );
}
