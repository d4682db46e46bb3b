/** Why a store's figures may not go on, where its sync knows, and what its owner can do about it. */

import type { StorePlatform } from '#common/store-platform.ts';
import { DAY_MS } from '#common/times.ts';
import { within } from '#common/within.ts';
import { verifyVendorNumber } from '#integrations/app-store-connect/client/reports.ts';
import { isAscAnalyticsRequestForbidden } from '#integrations/app-store-connect/client/sync-errors.ts';
import {
  getAscCredentialStatus,
  getAscCredentialsFull,
} from '#integrations/app-store-connect/credentials.ts';
import { getGooglePlayCredentialStatus } from '#integrations/google-play/credentials.ts';
import {
  type AscKeyCheck,
  ascStreamGapReason,
  classifyAscOwnerFix,
  describeAscOwnerFixes,
} from '#integrations/sync-health/asc-owner-fixes.ts';
import { optional } from '#server/optional.ts';

export type SyncTrouble = {
  /** As the owner reads it. */
  cause: string | undefined;
  /** As the model reads it, which is to leave the owner alone with what isn't theirs to mend. */
  gapReason: string | undefined;
  /** One line for each thing that only the owner can do. */
  ownerFixes: string[];
};

const trouble = (cause?: string): SyncTrouble => ({ cause, gapReason: cause, ownerFixes: [] });

export const NO_TROUBLE = trouble();
const NOT_CONNECTED = trouble('the store account is not connected any more');

const ALL_IS_WELL = 'nothing newer has been published there; the sync itself works';

/** Only a fault is worth a word before the store itself is late. */
export const isFault = (cause: string | undefined): boolean =>
  cause !== undefined && cause !== ALL_IS_WELL;

/** Undefined where nobody knows. */
export function gapCause(error: string | null, syncedAt: string | null): string | undefined {
  if (error) return `the sync fails: ${error}`;
  // Some syncs run once a day, and never on the minute.
  const isSynced = Date.now() - Date.parse(syncedAt ?? '') < 2 * DAY_MS;
  return isSynced ? ALL_IS_WELL : undefined;
}

export async function loadSyncTrouble(
  ownerEmail: string,
  platform: StorePlatform,
): Promise<SyncTrouble> {
  if (platform === 'apple') return loadAscTrouble(ownerEmail);
  const status = await getGooglePlayCredentialStatus(ownerEmail);
  if (!status.connected) return NOT_CONNECTED;
  return trouble(gapCause(status.lastError, status.lastSyncedAnalyticsAt));
}

const KEY_CHECK_MS = 10_000;

async function loadAscTrouble(ownerEmail: string): Promise<SyncTrouble> {
  const status = await getAscCredentialStatus(ownerEmail);
  if (!status.connected) return NOT_CONNECTED;
  const { syncStatus, syncError: error, lastSyncAttemptAt: lastAttemptAt } = status;
  const state = { status: syncStatus, error, lastAttemptAt };
  // Apple says itself which reports it refuses here; any other refusal is tried again.
  const isAnalytics = isAscAnalyticsRequestForbidden(error ?? '');
  const stream = isAnalytics ? 'analytics' : 'sales';
  const check = isAnalytics
    ? { results: { analytics: { ok: false, error } } }
    : classifyAscOwnerFix(error) === 'role_gap'
      ? await optional(
          'what the key can read',
          null,
          within(KEY_CHECK_MS, checkSalesAccess(ownerEmail)),
        )
      : null;
  const cause = gapCause(error, status.lastSyncedAt);
  return {
    cause,
    gapReason: ascStreamGapReason(stream, state, check) ?? cause,
    ownerFixes: describeAscOwnerFixes({ streams: { [stream]: state }, capabilities: check }),
  };
}

/** Null when Apple's answer tells nothing of the key. */
async function checkSalesAccess(ownerEmail: string): Promise<AscKeyCheck | null> {
  const credentials = await getAscCredentialsFull(ownerEmail);
  if (!credentials) return null;
  const found = await verifyVendorNumber(credentials, credentials.vendorNumber);
  if (found.valid) return { results: { sales: { ok: true } } };
  const { message: error } = found;
  return classifyAscOwnerFix(error) && { results: { sales: { ok: false, error } } };
}
