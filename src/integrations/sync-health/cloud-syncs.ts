/** What the scheduled syncs of the hosted service know of each other: who is due, and what one keeps for the next. */

import { allRows } from '#common/all-rows.ts';
import { isoDaysAgo } from '#common/days.ts';
import { normalizeEmail } from '#common/email.ts';
import { HOUR_MS } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import type { SyncHealthProvider } from './streams.ts';

/** The whole window, or what has come since the last run. */
export type CloudSyncMode = 'full' | 'incremental';

export type SyncHealthRow = Awaited<ReturnType<typeof readRows>>[number];

const HEALTH_COLUMNS =
  'owner_email, provider, stream, status, next_retry_at, needs_full_resync, caught_up_through, consecutive_failures';

const readRows = (provider: string, stream: string) =>
  allRows((from, to) =>
    supabase
      .from('integration_sync_health')
      .select(HEALTH_COLUMNS)
      .eq('provider', provider)
      .eq('stream', stream)
      .order('owner_email')
      .range(from, to),
  );

/** By the owner's address. */
export async function listSyncHealthRows(
  provider: string,
  stream: string,
): Promise<Map<string, SyncHealthRow>> {
  const rows = await readRows(provider, stream);
  return new Map(rows.map((row) => [normalizeEmail(row.owner_email), row]));
}

/** By this hour of the next day, in UTC, Apple has published a day's reports. */
const REPORT_HOURS = 16;

const latestExpectedAscReportDate = (now: number) => isoDaysAgo(1, now - REPORT_HOURS * HOUR_MS);

type DueState = {
  /** The newest day that is stored. */
  cursor: string | null;
  caughtUpThrough: string | null;
  needsFullResync: boolean;
  now?: number;
};

export function isAscIncrementalDue(state: DueState): boolean {
  const { cursor, caughtUpThrough, needsFullResync, now = Date.now() } = state;
  const latest = latestExpectedAscReportDate(now);
  return needsFullResync || (cursor ?? '') < latest || (caughtUpThrough ?? '') < latest;
}

export type SyncTimes = { lastSyncedAt: string | null; lastAttemptAt: string | null };

const STALE_AFTER_MS = 20 * HOUR_MS;
const ATTEMPT_COOLDOWN_MS = 2 * HOUR_MS;

/** For who doesn't know what there is to fetch. A time that can't be read counts as never. */
export function decideSync(
  { lastSyncedAt, lastAttemptAt }: SyncTimes,
  now = Date.now(),
): 'fresh' | 'cooldown' | 'sync' {
  const isWithin = (time: string | null, ms: number) => now - Date.parse(time ?? '') < ms;
  if (isWithin(lastSyncedAt, STALE_AFTER_MS)) return 'fresh';
  return isWithin(lastAttemptAt, ATTEMPT_COOLDOWN_MS) ? 'cooldown' : 'sync';
}

/** After refusals that only the owner can mend, the sync isn't tried for days. */
export const isParked = (health: SyncHealthRow | undefined, now: number): boolean =>
  health?.status === 'blocked' && Date.parse(health.next_retry_at ?? '') > now;

const KEY = { onConflict: 'owner_email,provider,stream' } as const;

const keyOf = (email: string, provider: string, stream: string) => ({
  owner_email: normalizeEmail(email),
  provider,
  stream,
});

const rowOf = (...key: Parameters<typeof keyOf>) => ({
  ...keyOf(...key),
  updated_at: new Date().toISOString(),
});

/** Those that the hosted service keeps. RevenueCat is asked when somebody wants to know. */
const KEPT_STREAMS: Readonly<Record<SyncHealthProvider, readonly string[]>> = {
  asc: ['metrics', 'analytics', 'subscription_metrics'],
  google_play: ['analytics'],
  revenuecat: [],
  apple_ads: ['ads'],
};

/** Every sync of the provider starts anew, and speaks up again when the new key fails too. */
export async function markCredentialsSaved(
  email: string,
  provider: SyncHealthProvider,
): Promise<void> {
  const anew = {
    next_retry_at: null,
    needs_full_resync: true,
    resync_requested_at: new Date().toISOString(),
    notified_error_key: null,
    probe_cache: null,
    probe_cache_expires_at: null,
  };
  const rows = KEPT_STREAMS[provider].map((stream) => ({
    ...rowOf(email, provider, stream),
    ...anew,
  }));
  if (rows.length === 0) return;
  const saving = supabase.from('integration_sync_health').upsert(rows, KEY);
  // The key stands saved whatever comes of this.
  await optional('the request for a full sync', null, saving);
}

/** Whether a run has to read its whole window again: after a new key, and after a long outage. */
export async function needsFullSync(
  email: string,
  provider: string,
  stream: string,
): Promise<boolean> {
  return (await readSyncHealth(email, provider, stream))?.needs_full_resync ?? false;
}

/** Undefined for a sync without a record. */
export async function readSyncHealth(
  email: string,
  provider: string,
  stream: string,
): Promise<SyncHealthRow | undefined> {
  const { data } = await supabase
    .from('integration_sync_health')
    .select(HEALTH_COLUMNS)
    .match(keyOf(email, provider, stream))
    .maybeSingle();
  return data ?? undefined;
}

/** Holds until such a run has ended well, however often it is cut off before. */
export async function requestFullSync(
  email: string,
  provider: string,
  stream: string,
): Promise<void> {
  const row = { ...rowOf(email, provider, stream), needs_full_resync: true };
  await supabase.from('integration_sync_health').upsert(row, KEY);
}

/** Null when there is none, or it is too old. */
export async function getProbeCache(
  email: string,
  provider: string,
  stream: string,
  now = Date.now(),
): Promise<unknown> {
  const { data } = await supabase
    .from('integration_sync_health')
    .select('probe_cache, probe_cache_expires_at')
    .match(keyOf(email, provider, stream))
    .maybeSingle();
  return Date.parse(data?.probe_cache_expires_at ?? '') > now ? (data?.probe_cache ?? null) : null;
}

export async function setProbeCache(
  email: string,
  provider: string,
  stream: string,
  value: unknown,
  ttlMs: number,
): Promise<void> {
  const row = {
    ...rowOf(email, provider, stream),
    probe_cache: value,
    probe_cache_expires_at: new Date(Date.now() + ttlMs).toISOString(),
  };
  await supabase.from('integration_sync_health').upsert(row, KEY);
}
