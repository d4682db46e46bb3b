/**
 * How each sync of an owner's accounts fares. Briefs tell missing data from a slump by it, and the owner
 * hears once of what only they can mend.
 */

import type { RowChanges, TableRow } from '#common/database.ts';
import { normalizeEmail } from '#common/email.ts';
import { errorMessage } from '#common/error-message.ts';
import { sanitizeUserFacingError } from '#common/user-facing-error.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import {
  classifySyncError,
  permanentBackoffMs,
  type SyncErrorClass,
  syncErrorKey,
} from './error-class.ts';
import { notifySyncBlocked, notifyWithoutHealth, type SyncNotifyContext } from './notify.ts';

export type SyncHealthVerdict = {
  errorClass: SyncErrorClass;
  nextRetryAt: string | null;
  recorded: boolean;
  /** The owner was written to. */
  notified: boolean;
};

type Health = TableRow<'integration_sync_health'>;
type HealthChanges = RowChanges<'integration_sync_health'>;

type Stream = { ownerEmail: string; provider: string; stream: string };

const KEY = 'owner_email,provider,stream';

const log = createLogger('sync-health');

const rowOf = ({ ownerEmail, provider, stream }: Stream) => ({
  owner_email: normalizeEmail(ownerEmail),
  provider,
  stream,
});

async function write(stream: Stream, changes: HealthChanges): Promise<void> {
  const row = { ...rowOf(stream), updated_at: new Date().toISOString(), ...changes };
  await supabase.from('integration_sync_health').upsert(row, { onConflict: KEY });
}

type SuccessOptions = {
  /** The newest day whose data are complete. */
  caughtUpThrough?: string | null;
  /** When it ended, if not just now. */
  at?: string;
  /** The whole window was read again. */
  isResynced?: boolean;
};

export async function recordSyncSuccess(
  ownerEmail: string,
  provider: string,
  stream: string,
  { caughtUpThrough, at = new Date().toISOString(), isResynced = false }: SuccessOptions = {},
): Promise<void> {
  await write(
    { ownerEmail, provider, stream },
    {
      status: 'ok',
      error_class: null,
      last_error: null,
      notified_error_key: null,
      first_failed_at: null,
      next_retry_at: null,
      consecutive_failures: 0,
      last_attempt_at: at,
      last_success_at: at,
      ...(caughtUpThrough !== undefined && { caught_up_through: caughtUpThrough }),
      ...(isResynced && { needs_full_resync: false }),
    },
  );
}

type FailureOptions = {
  errorClass?: SyncErrorClass | undefined;
  notifyContext?: SyncNotifyContext | undefined;
  /** Writes to the owner also while nothing can be recorded. */
  fallbackNotify?: boolean | undefined;
};

/** Never raises: the sync has failed already. */
export const recordSyncFailure = (
  ownerEmail: string,
  provider: string,
  stream: string,
  error: unknown,
  options: FailureOptions = {},
): Promise<SyncHealthVerdict> =>
  recordTrouble({ ownerEmail, provider, stream }, error, { ...options, isDegraded: false });

/** The same for a run that brought data and lost a part of them. */
export const recordSyncDegraded = (
  ownerEmail: string,
  provider: string,
  stream: string,
  error: unknown,
  options: Omit<FailureOptions, 'errorClass'> = {},
): Promise<SyncHealthVerdict> =>
  recordTrouble({ ownerEmail, provider, stream }, error, { ...options, isDegraded: true });

async function recordTrouble(
  stream: Stream,
  error: unknown,
  options: FailureOptions & { isDegraded: boolean },
): Promise<SyncHealthVerdict> {
  const { notifyContext, isDegraded, fallbackNotify = true } = options;
  const errorClass = options.errorClass ?? classifySyncError(stream.provider, error);
  const notice = { ...stream, message: errorMessage(error), context: notifyContext };
  const record = async () => {
    const { data: known } = await supabase
      .from('integration_sync_health')
      .select()
      .match(rowOf(stream))
      .maybeSingle();
    const next = nextHealth(known, { errorClass, message: notice.message, isDegraded });
    await write(stream, next.changes);
    return { known, ...next };
  };
  const recorded = await optional('the record of a failed sync', null, record());
  if (!recorded) {
    const mustKnow = errorClass === 'permanent' && fallbackNotify;
    const notified = mustKnow && (await notifyWithoutHealth(notice));
    return { errorClass, nextRetryAt: null, recorded: false, notified };
  }
  const { known, changes, isNews } = recorded;
  const notified = isNews && (await notifySyncBlocked(notice));
  if (isNews && !notified) {
    // Whoever wasn't reached hears of it with the next failure.
    const earlier = { notified_error_key: known?.notified_error_key ?? null };
    await optional('the note that nobody was written to', undefined, write(stream, earlier));
  }
  const nextRetryAt = changes.next_retry_at ?? null;
  if (nextRetryAt) log.warn(`${stream.provider}/${stream.stream} waits until ${nextRetryAt}`);
  return { errorClass, nextRetryAt, recorded: true, notified };
}

type Trouble = { errorClass: SyncErrorClass; message: string; isDegraded: boolean };

type KnownHealth = Pick<
  Health,
  'status' | 'error_class' | 'consecutive_failures' | 'first_failed_at' | 'notified_error_key'
>;

/** What becomes of a sync's record, and whether the owner must hear of it. */
function nextHealth(
  known: KnownHealth | null,
  { errorClass, message, isDegraded }: Trouble,
  now = Date.now(),
): { changes: HealthChanges; isNews: boolean } {
  const at = new Date(now).toISOString();
  const status = known?.status ?? 'ok';
  const goesOn = isDegraded ? status === 'degraded' : status === 'failing' || status === 'blocked';
  const isSame = goesOn && known?.error_class === errorClass;
  const failures = isSame ? (known?.consecutive_failures ?? 0) + 1 : 1;
  const backoff = errorClass === 'permanent' ? permanentBackoffMs(failures) : null;
  const key = syncErrorKey(errorClass, message);
  const isNews = backoff !== null && known?.notified_error_key !== key;
  // Data that came at least in part end the time without any.
  const began = (isDegraded ? status !== 'ok' : goesOn) ? known?.first_failed_at : null;
  const shared = {
    error_class: errorClass,
    last_error: sanitizeUserFacingError(message, 500),
    first_failed_at: began ?? at,
    last_attempt_at: at,
    consecutive_failures: failures,
    ...(isNews && { notified_error_key: key }),
  };
  if (isDegraded) {
    const changes = { ...shared, status: 'degraded', last_success_at: at, next_retry_at: null };
    return { changes, isNews };
  }
  return {
    changes: {
      ...shared,
      status: backoff === null ? 'failing' : 'blocked',
      next_retry_at: backoff === null ? null : new Date(now + backoff).toISOString(),
      caught_up_through: null,
      // So that the days of the outage are read once it works again.
      ...(errorClass === 'permanent' && { needs_full_resync: true }),
    },
    isNews,
  };
}
