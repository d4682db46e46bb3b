/** Notes how the main process's syncs ended, where briefs and mails look for it. */

import type { FreshenedTarget } from '#common/cofounder-messages.ts';
import { type SyncId, syncRouteKey } from '#common/datasets.ts';
import { HOUR_MS } from '#common/times.ts';
import { getGooglePlayCredentialsFull } from '#integrations/google-play/credentials.ts';
import {
  recordSyncDegraded,
  recordSyncFailure,
  recordSyncSuccess,
} from '#integrations/sync-health/sync-health.ts';
import { optional } from '#server/optional.ts';

/** None for what only joins the figures of others, and for what no brief waits for. */
const STREAMS: Readonly<Record<SyncId, readonly [string, string] | null>> = {
  'app_store_connect:analytics': ['asc', 'metrics'],
  'google_play:reports': ['google_play', 'analytics'],
  'google_play:vitals': ['google_play', 'vitals'],
  'apple_search_ads:ads': ['apple_ads', 'ads'],
  'apple_search_ads:profitability': null,
  'meta_ads:ads': null,
  'tiktok_ads:ads': null,
  'dataforseo:seo': null,
  'revenuecat:revenue': ['revenuecat', 'revenue'],
};

/** The briefs of one morning ask for the same sync: what it is refused then counts once. */
const SAME_MORNING_MS = HOUR_MS;

export function createSyncRecords(ownerEmail: string) {
  const failedAt = new Map<string, number>();

  async function record(target: FreshenedTarget): Promise<void> {
    const key = syncRouteKey(target.provider, target.capability);
    const [provider, stream] = STREAMS[key as SyncId] ?? [];
    if (!provider || !stream) return;
    const { status, message, kind, lastSyncedAt } = target;
    if (!message) {
      failedAt.delete(key);
      const at = status === 'fresh' && lastSyncedAt ? { at: lastSyncedAt } : {};
      return recordSyncSuccess(ownerEmail, provider, stream, { ...at, isResynced: true });
    }
    if (Date.now() - (failedAt.get(key) ?? 0) < SAME_MORNING_MS) return;
    failedAt.set(key, Date.now());
    const account =
      provider === 'google_play' ? await getGooglePlayCredentialsFull(ownerEmail) : null;
    const notifyContext = account
      ? { serviceAccountEmail: account.clientEmail, reportsBucket: account.reportsBucket }
      : undefined;
    const note = status === 'failed' ? recordSyncFailure : recordSyncDegraded;
    await note(ownerEmail, provider, stream, { message, kind }, { notifyContext });
  }

  return async (targets: readonly FreshenedTarget[]): Promise<void> => {
    await Promise.all(
      targets.map((target) => optional('the record of a sync', undefined, record(target))),
    );
  };
}
