/** Tells owners of a sync that stopped and that only they can mend. */

import { errorMessage } from '#common/error-message.ts';
import { createLogger } from '#node/logger.ts';
import { isSent } from '#server/email/message.ts';
import { sendEmail } from '#server/email/sending.ts';
import { getRedis } from '#server/redis.ts';
import {
  isAscApiKeyScopeError,
  isExchangeRateSyncError,
} from '../app-store-connect/client/sync-errors.ts';
import { isAscSyncKind, PROVIDER_STREAMS } from './streams.ts';

/** What a mail about Google Play names. */
export type SyncNotifyContext = {
  serviceAccountEmail?: string | null;
  reportsBucket?: string | null;
};

export type SyncNotice = {
  ownerEmail: string;
  provider: string;
  stream: string;
  message: string;
  context?: SyncNotifyContext | undefined;
};

const FALLBACK_DEDUP_TTL_SECONDS = 7 * 24 * 3600;

const log = createLogger('sync-health');

/** Whether the mail has gone out to somebody. */
export async function notifySyncBlocked(notice: SyncNotice): Promise<boolean> {
  if (!concernsOwner(notice)) return false;
  try {
    // What draws mails takes long to load, and most processes never write one.
    const { buildSyncFailedEmail } = await import('./sync-failed-emails.ts');
    const result = await sendEmail(await buildSyncFailedEmail(notice));
    if (!result.ok) log.warn(`a mail about ${notice.provider} failed`, result.error);
    return isSent(result);
  } catch (error) {
    log.warn(`a mail about ${notice.provider} could not be made: ${errorMessage(error)}`);
    return false;
  }
}

/** Elsewhere the owner reads of a role that is too weak, and exchange rates are nobody's account. */
function concernsOwner({ provider, stream, message }: SyncNotice): boolean {
  if (provider !== 'asc') return Object.hasOwn(PROVIDER_STREAMS, provider);
  return (
    isAscSyncKind(stream) && !isExchangeRateSyncError(message) && !isAscApiKeyScopeError(message)
  );
}

/** While nothing can be recorded, the store of short-lived keys knows who was written to. */
export async function notifyWithoutHealth(notice: SyncNotice): Promise<boolean> {
  const { provider, stream, ownerEmail } = notice;
  const key = `email:sync-blocked:${provider}:${stream}:${ownerEmail}`;
  const isFirst = await getRedis()
    ?.set(key, '1', 'EX', FALLBACK_DEDUP_TTL_SECONDS, 'NX')
    .catch(() => 'OK');
  return isFirst === null ? false : notifySyncBlocked(notice);
}
