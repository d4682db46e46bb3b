/** What a sync's result comes to: done, done in part, or failed, in words for the user. */

import type { LocalSyncRequest, SyncSummary } from '#bridge/sync.ts';
import { asArray, asRecord } from '#common/loose-values.ts';
import { providerLabel } from '#common/providers.ts';
import { sanitizeUserFacingError } from '#common/user-facing-error.ts';
import { AppStoreConnectError } from '#integrations/app-store-connect/client/error.ts';
import { formatAscSyncErrorForUser } from '#integrations/app-store-connect/client/sync-errors.ts';
import {
  GooglePlayConnectError,
  isPermanentGooglePlayConnectError,
} from '#integrations/google-play/errors.ts';
import { failed } from '#main/sync-runner.ts';

/**
 * `storedRows` are those that the store now holds for the route. A sync that failed in part is a
 * success that names the failures; one that brought nothing because something failed is none.
 */
export function summarizeSync(
  input: LocalSyncRequest,
  result: unknown,
  storedRows: number,
): SyncSummary {
  const imported = estimateRowsImported(result);
  const message = summarizeResult(input, result);
  const failures = [...new Set(failuresOf(result).map((text) => explained(input, text)))];
  const [first] = failures;
  if (first === undefined) {
    return { status: 'success', rowsImported: storedRows || imported, message };
  }
  if (imported === 0) return failed(first);
  const named = failures.map((text) => text.replace(/\.$/, '')).join('; ');
  return {
    status: 'success',
    rowsImported: storedRows || imported,
    message: `${message} Not everything could be read: ${named}.`,
  };
}

export function summarizeResult(input: LocalSyncRequest, result: unknown): string {
  const record = asRecord(result) ?? {};
  if (typeof record.message === 'string' && record.message.trim()) return record.message.trim();
  if (input.provider !== 'apple_search_ads') {
    return `${input.provider}:${input.capability} sync completed on this Mac.`;
  }
  const counted = (member: string, noun: string) => {
    const count = typeof record[member] === 'number' ? record[member] : 0;
    return `${count} ${noun}${count === 1 ? '' : 's'}`;
  };
  const counts = [
    counted('campaigns', 'campaign'),
    counted('campaignRows', 'campaign row'),
    counted('keywordRows', 'keyword row'),
    counted('searchTermRows', 'search term row'),
    counted('revenueSegments', 'revenue segment'),
  ];
  return `Synced Apple Search Ads (${counts.join(', ')}).`;
}

/** Every sync counts what it wrote in members of its own; their names tell them from other numbers. */
export function estimateRowsImported(value: unknown): number {
  const sum = (values: unknown[]) =>
    values.reduce<number>((total, one) => total + estimateRowsImported(one), 0);
  if (Array.isArray(value)) return sum(value);
  return Object.entries(asRecord(value) ?? {}).reduce((total, [name, member]) => {
    if (typeof member !== 'number') return total + estimateRowsImported(member);
    const counts = /rows|imported|inserted|updated|count/i.test(name) && Number.isFinite(member);
    return counts ? total + member : total;
  }, 0);
}

/** A sync of several steps keeps their results in its own. Their failures come first: they say why. */
function failuresOf(result: unknown): string[] {
  const record = asRecord(result);
  if (!record) return [];
  const own = record.ok === false && typeof record.error === 'string' ? [record.error] : [];
  const sample = asArray(record.errorsSample).map(String);
  return [...Object.values(record).flatMap(failuresOf), ...own, ...sample];
}

function explained({ provider }: LocalSyncRequest, text: string): string {
  return provider === 'app_store_connect'
    ? formatAscSyncErrorForUser(text)
    : sanitizeUserFacingError(text);
}

/** Why a whole sync failed, and what to do about it where the user can do something. */
export function failureSentence(input: LocalSyncRequest, error: unknown): string {
  if (error instanceof AppStoreConnectError && error.statusCode === 401) {
    return 'Apple did not accept your App Store Connect API key. Check it in Settings, or create a new Team key under Users and Access → Integrations.';
  }
  if (error instanceof GooglePlayConnectError && isPermanentGooglePlayConnectError(error)) {
    return error.status === 403
      ? `Google refused the service account: ${explained(input, error.message)} Check its permissions in Play Console under Users and permissions.`
      : 'Google did not accept the key of your service account. Save a new key file in Settings.';
  }
  const isReports = input.capability === 'reports';
  if (isReports && error instanceof GooglePlayConnectError && error.status === 404) {
    return 'Google does not know your reports bucket. Copy its address (pubsite_prod_…) from Play Console under Download reports, and save it in Settings.';
  }
  const message = error instanceof Error ? error.message : '';
  // The connector's own advice is for those who run it from a command line.
  if (/^No .+ found\. Run/.test(message)) {
    return `The saved key of ${providerLabel(input.provider)} could not be found. Enter it again in Settings → Connections.`;
  }
  return message ? explained(input, message) : 'Local sync failed';
}
