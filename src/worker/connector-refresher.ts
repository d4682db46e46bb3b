/** Before a brief: has the main process sync what is old, waits for it within limits, and imports it. */

import type {
  ConnectorSyncRequest,
  ConnectorSyncResponse,
  FreshenedTarget,
} from '#common/cofounder-messages.ts';
import { errorMessage } from '#common/error-message.ts';
import { capabilityLabel, providerLabel } from '#common/providers.ts';
import { cutText } from '#common/short-text.ts';
import { HOUR_MS } from '#common/times.ts';
import { within } from '#common/within.ts';
import { createLogger } from '#node/logger.ts';
import type { ConnectorRefreshResult } from '#server/jobs.ts';

const log = createLogger('cofounder:refresh');

/** The stores publish new figures once a day, at different hours. */
const CONNECTOR_STALE_AFTER_MS = 6 * HOUR_MS;

/** A sync that takes longer goes on, and a later brief has its figures. */
const CONNECTOR_SYNC_TIMEOUT_MS = 120_000;

/** Dozens of apps take minutes, and those that are written about first would always have old figures. */
const SYNC_TIMEOUT_MS_PER_APP = 10_000;

type RefresherOptions = {
  syncConnectors: (request: ConnectorSyncRequest) => Promise<ConnectorSyncResponse>;
  importConnector: () => Promise<unknown>;
  /** Takes note of how each ended. */
  recordSyncs: (targets: readonly FreshenedTarget[]) => Promise<void>;
  countApps: () => Promise<number>;
  staleAfterMs?: number;
};

type Outcome = Pick<ConnectorRefreshResult, 'outcome' | 'lastSyncedAt' | 'detail'>;

export function createConnectorRefresher(options: RefresherOptions) {
  /** Since when a store's sync is waited for: it takes its time once, not from every brief. */
  const awaitedSince = new Map<string, number>();
  return async (platform: string): Promise<ConnectorRefreshResult> => {
    const start = Date.now();
    const outcome = await refresh(platform, options, awaitedSince);
    return { platform, lastAttemptAt: null, ...outcome, durationMs: Date.now() - start };
  };
}

async function refresh(
  platform: string,
  options: RefresherOptions,
  awaitedSince: Map<string, number>,
): Promise<Outcome> {
  const { syncConnectors, importConnector, countApps } = options;
  const { staleAfterMs = CONNECTOR_STALE_AFTER_MS } = options;
  const apps = await countApps();
  const timeoutMs = Math.max(CONNECTOR_SYNC_TIMEOUT_MS, apps * SYNC_TIMEOUT_MS_PER_APP);
  const since = awaitedSince.getOrInsert(platform, Date.now());
  const syncing = syncConnectors({ platform, staleAfterMs }).finally(() =>
    awaitedSince.delete(platform),
  );
  const leftMs = Math.max(since + timeoutMs - Date.now(), 0);
  const [sync] = await Promise.allSettled([within(leftMs, syncing)]);
  // Also when nothing was synced: the process's first import may still be under way.
  const importError = await importConnector().then(
    () => null,
    (error) => cutText(errorMessage(error), 200),
  );
  if (sync.status === 'rejected') {
    const detail = `connector sync failed: ${cutText(errorMessage(sync.reason), 200)}`;
    log.warn('pre-run connector sync did not finish', { platform, detail, importError });
    return { outcome: 'failed', lastSyncedAt: null, detail };
  }
  const response = sync.value;
  if (!response) {
    const seconds = Math.round(timeoutMs / 1000);
    const detail = `connector sync still running after ${seconds}s; the brief uses the data imported so far`;
    log.warn('pre-run connector sync did not finish', { platform, detail, importError });
    return { outcome: 'timed_out', lastSyncedAt: null, detail };
  }

  const { results } = response;
  if (results.length === 0) return { outcome: 'not_connected', lastSyncedAt: null };
  await options.recordSyncs(results);
  const lastSyncedAt = results.flatMap((target) => target.lastSyncedAt ?? []).sort()[0] ?? null;
  const synced = results.filter(({ status }) => status === 'synced');
  const failed = results.filter(({ status }) => status === 'failed');
  if (synced.length + failed.length === 0 && !importError) {
    return { outcome: 'fresh', lastSyncedAt };
  }
  const notes = [
    ...(synced.length > 0 ? [`synced ${synced.map(labelOf).join(', ')}`] : []),
    ...synced.flatMap((target) =>
      target.message ? `${labelOf(target)} in part: ${cutText(target.message, 160)}` : [],
    ),
    ...failed.map(
      (target) =>
        `${labelOf(target)} failed${target.message ? `: ${cutText(target.message, 160)}` : ''}`,
    ),
    ...(importError ? [`import failed: ${importError}`] : []),
  ];
  if (failed.length === 0 && !importError) {
    return { outcome: 'synced', lastSyncedAt, detail: notes.join('; ') };
  }
  log.warn('pre-run connector sync had failures', { platform, notes });
  const detail = `${notes.join('; ')}. The brief uses the data imported so far.`;
  return { outcome: 'failed', lastSyncedAt, detail };
}

const labelOf = ({ provider, capability }: FreshenedTarget) =>
  `${providerLabel(provider)} (${capabilityLabel(capability).toLowerCase()})`;
