/** How the hosted service's Google Play syncs of an owner stand, on the row of their key. */

import type { RowChanges, TableRow } from '#common/database.ts';
import { supabase } from '#server/database/client.ts';

type Stream = 'analytics' | 'sales' | 'vitals';

/** As they are stored: "running", "synced", "failed", or "pending" before the first. */
type GooglePlaySyncState = { status: string | null; error: string | null };

export async function readGooglePlaySyncState(
  owner: string,
  stream: Stream,
): Promise<GooglePlaySyncState> {
  const { data } = await supabase
    .from('google_play_credentials')
    .select()
    .eq('owner_email', owner)
    .single();
  return { status: data[`${stream}_sync_status`], error: data[`${stream}_sync_error`] };
}

const change = (owner: string, changes: RowChanges<'google_play_credentials'>) =>
  supabase
    .from('google_play_credentials')
    .update({ ...changes, updated_at: new Date().toISOString() })
    .eq('owner_email', owner);

type Columns = Partial<TableRow<'google_play_credentials'>>;

const columnsOf = (stream: Stream, { status, error }: GooglePlaySyncState): Columns => ({
  [`${stream}_sync_status`]: status,
  [`${stream}_sync_error`]: error,
});

export async function setGooglePlaySyncState(
  owner: string,
  stream: Stream,
  status: 'running' | 'synced' | 'failed',
  error: string | null = null,
): Promise<void> {
  const now = new Date().toISOString();
  const stamps: Columns = {
    [`last_${stream}_sync_attempt_at`]: now,
    ...(status === 'synced' && { [`last_synced_${stream}_at`]: now }),
  };
  await change(owner, {
    ...columnsOf(stream, { status, error }),
    ...stamps,
  });
}

const ENDED = ['synced', 'failed', 'pending'];

/** For a run that broke off: as if it had not been tried. */
export async function restoreGooglePlaySyncState(
  owner: string,
  stream: Stream,
  { status, error }: GooglePlaySyncState,
): Promise<void> {
  const hasEnded = ENDED.includes(status ?? '');
  await change(owner, columnsOf(stream, { status: hasEnded ? status : 'pending', error }));
}

/** Only forward: after a first sync older months follow. */
export async function noteNewestReportDay(owner: string, day: string): Promise<void> {
  await change(owner, { last_synced_analytics_date: day }).or(
    `last_synced_analytics_date.is.null,last_synced_analytics_date.lt.${day}`,
  );
}
