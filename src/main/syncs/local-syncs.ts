/** Every local sync begins here, whether a screen or the co-founder asks for it. */

import type {
  DesktopOverview,
  LocalSyncRequest,
  SyncEvent,
  SyncFailure,
  SyncRun,
} from '#bridge/sync.ts';
import { isAdNetwork } from '#common/ad-connections.ts';
import type {
  ConnectorSyncRequest,
  ConnectorSyncResponse,
  FreshenedTarget,
} from '#common/cofounder-messages.ts';
import { LOCAL_SYNCS, syncsLike } from '#common/datasets.ts';
import type { SyncTarget } from '#common/providers.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import { HOUR_MS, isWithin } from '#common/times.ts';
import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import { invalidateConnectorStorageStats } from '#main/databases/storage-statistics.ts';
import { createLogger } from '#node/logger.ts';
import { createSyncRunner, type StartedSync, type SyncExecutor } from './sync-runner.ts';

const log = createLogger('local-sync');

/** After these the next briefing would only wait in vain, and so would the others of a morning. */
const TROUBLE: readonly SyncFailure['kind'][] = ['rate_limit', 'unavailable', 'timeout'];
const REST_MS = HOUR_MS / 2;

export type LocalSyncs = ReturnType<typeof createLocalSyncs>;

type LocalSyncsOptions = {
  database: DesktopDatabase;
  overview: () => DesktopOverview;
  execute: SyncExecutor;
  onStarted: (event: SyncEvent) => void;
  onProgress: (run: SyncRun) => void;
  onFinished: (event: SyncEvent) => void;
  /** Called for refused syncs too, which have no other event. */
  onRecordChanged: () => void;
};

const isInTrouble = ({ status, failures, finishedAt }: SyncRun): boolean =>
  status === 'error' &&
  TROUBLE.includes(failures[0]?.kind ?? null) &&
  isWithin(REST_MS, finishedAt ?? '');

export function createLocalSyncs(options: LocalSyncsOptions) {
  const { database } = options;
  const eventOf = (run: SyncRun): SyncEvent => ({ run, overview: options.overview() });

  const runner = createSyncRunner({
    store: database,
    execute: options.execute,
    log: (message, fields) => log.info(message, fields),
    onStarted: (run) => {
      options.onStarted(eventOf(run));
      options.onRecordChanged();
    },
    onProgress: options.onProgress,
    onFinished: (run) => {
      invalidateConnectorStorageStats();
      options.onFinished(eventOf(run));
      options.onRecordChanged();
    },
  });
  database.setSyncRunLiveness(runner.isInFlight);

  function startLocalSync(input: LocalSyncRequest): StartedSync {
    const { provider, capability } = input;
    database.ensureRoutingPreference(provider, capability);
    if (provider === 'dataforseo' || database.hasConnectedCredential(provider)) {
      return runner.start(input);
    }
    const run = database.recordSyncRun({
      provider,
      capability,
      status: 'error',
      rowsImported: 0,
      message: isAdNetwork(provider)
        ? 'Connect this provider via Settings → Ads integrations before running sync.'
        : "Save this provider's local credentials before running sync.",
    });
    options.onRecordChanged();
    return { run, done: Promise.resolve(run) };
  }

  function lastSuccessfulSyncAt(target: SyncTarget): string | null {
    const times = syncsLike(target).flatMap(({ provider, capability }) => {
      const run = database.findLatestSuccessfulSync(provider, capability);
      return run ? [run.finishedAt ?? run.startedAt] : [];
    });
    return times.sort().at(-1) ?? null;
  }

  async function freshen(target: SyncTarget, staleAfterMs: number): Promise<FreshenedTarget> {
    const lastSyncedAt = lastSuccessfulSyncAt(target);
    if (lastSyncedAt && isWithin(staleAfterMs, lastSyncedAt)) {
      return { ...target, status: 'fresh', lastSyncedAt };
    }
    const trouble = database
      .findLatestSyncs(target.provider)
      .find((run) => run.capability === target.capability && isInTrouble(run));
    const run = trouble ?? (await startLocalSync(target).done);
    const { kind = null } = run.failures[0] ?? {};
    if (run.status !== 'success') {
      const message = run.message ?? 'Sync failed';
      return { ...target, status: 'failed', lastSyncedAt, message, kind };
    }
    const message = run.failures.map((failure) => failure.message).join(' ');
    return { ...target, status: 'synced', lastSyncedAt, ...(message && { message, kind }) };
  }

  return {
    startLocalSync,
    cancelLocalSync: runner.cancel,

    async syncConnectorsForCofounder({
      platform,
      staleAfterMs,
    }: ConnectorSyncRequest): Promise<ConnectorSyncResponse> {
      const wanted = LOCAL_SYNCS.filter(
        ({ platforms, provider }) =>
          platforms.includes(parseStorePlatform(platform)) &&
          database.hasConnectedCredential(provider),
      );
      const results = wanted.map(({ provider, capability }) =>
        freshen({ provider, capability }, staleAfterMs),
      );
      return { results: await Promise.all(results) };
    },

    /** Once, before the first window: what the last launch left running was cut off. */
    recoverInterrupted(): void {
      const count = runner.recoverInterrupted();
      if (count > 0) log.info(`marked ${count} interrupted sync run(s) from a previous launch`);
    },

    idle: runner.idle,
    stop: runner.stop,
  };
}
