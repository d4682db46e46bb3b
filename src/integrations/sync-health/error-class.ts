/** Whether a failed sync needs its owner, and how long it waits when it does. */

import { createHash } from 'node:crypto';
import { errorMessage } from '#common/error-message.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { kindOfStatus, type ServiceFailureKind } from '#common/service-error.ts';
import { DAY_MS } from '#common/times.ts';
import { isAscVendorNumberError } from '../app-store-connect/client/sync-errors.ts';

/** `permanent` is what only the owner can mend. */
export type SyncErrorClass = 'permanent' | 'transient' | 'unknown';

/** In the services' own words. */
const PERMANENT_MESSAGE_PATTERNS = [
  /authentication credentials are missing or invalid/i,
  /required agreement is missing or has expired/i,
  /invalid_grant.*(?:invalid jwt signature|account not found|disabled)/is,
  /(?:invalid jwt signature|account not found|disabled).*invalid_grant/is,
  /authentication_error/i,
  /invalid_client/i,
];

const TRANSIENT_MESSAGE_PATTERNS = [
  /reasonable timeframe/i,
  /timed? ?out|socket hang up|network|econn|enotfound|eai_again/i,
  /too many requests|rate limit|temporarily unavailable|try again later/i,
];

const CLASS_OF_KIND: Partial<Record<ServiceFailureKind, SyncErrorClass>> = {
  auth: 'permanent',
  unreachable: 'transient',
  timeout: 'transient',
  unavailable: 'transient',
  rate_limit: 'transient',
  intercepted: 'transient',
  clock: 'transient',
};

export function classifySyncError(provider: string, error: unknown): SyncErrorClass {
  const message = errorMessage(error);
  const matches = (patterns: readonly RegExp[]) => patterns.some((one) => one.test(message));
  if (matches(PERMANENT_MESSAGE_PATTERNS) || isAscVendorNumberError(message)) return 'permanent';
  const { kind } = fieldsOf(error);
  const known = typeof kind === 'string' && CLASS_OF_KIND[kind as ServiceFailureKind];
  if (known) return known;
  if (matches(TRANSIENT_MESSAGE_PATTERNS)) return 'transient';
  const status = extractHttpStatus(error);
  // A refusal that says no more may pass: it must not stop a sync for days.
  if (status === null || status === 401 || status === 403) return 'unknown';
  if (provider === 'google_play' && status === 404) return 'permanent';
  return CLASS_OF_KIND[kindOfStatus(status)] ?? 'unknown';
}

const STATUS_WORDS = [
  /\((\d{3})\)/,
  /\bHTTP (\d{3})\b/i,
  /\bstatus(?: code)?:? (\d{3})\b/i,
] as const;

export function extractHttpStatus(error: unknown): number | null {
  const { statusCode, status, response } = fieldsOf(error);
  const message = errorMessage(error);
  const written = STATUS_WORDS.map((words) => Number(words.exec(message)?.[1]));
  const isStatus = (value: unknown) => Number(value) >= 100 && Number(value) <= 599;
  const found = [statusCode, status, fieldsOf(response).status, ...written].find(isStatus);
  return found === undefined ? null : Number(found);
}

/** The same for two failures of one cause, whatever their counts and days. */
export function syncErrorKey(errorClass: SyncErrorClass, message: string): string {
  const cause = message.replace(/\d+/g, '#');
  return createHash('sha256').update(`${errorClass}:${cause}`).digest('hex').slice(0, 32);
}

/** Services now and then refuse a good key, so the first refusal counts for nothing. */
const PARK_AFTER_CONSECUTIVE_PERMANENT = 2;
const PERMANENT_BACKOFF_DAYS = [1, 2, 4, 7];
const MAX_BACKOFF_DAYS = 7;

/** Null while the sync is tried as always. */
export function permanentBackoffMs(failures: number, capDays = MAX_BACKOFF_DAYS): number | null {
  const parked = failures - PARK_AFTER_CONSECUTIVE_PERMANENT;
  if (parked < 0) return null;
  const days = PERMANENT_BACKOFF_DAYS[parked] ?? MAX_BACKOFF_DAYS;
  return Math.min(days, capDays, MAX_BACKOFF_DAYS) * DAY_MS;
}
