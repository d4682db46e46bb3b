/** Every local sync begins here, whether a screen or the co-founder asks for it. */

import type { DesktopOverview, LocalSyncRequest, SyncEvent, SyncRun } from '#bridge/sync.ts';
import type {
  ConnectorSyncRequest,
  ConnectorSyncResponse,
  FreshenedTarget,
} from '#common/cofounder-messages.ts';
import type { SyncTarget } from '#common/providers.ts';
import { parseStorePlatform, type StorePlatform } from '#common/store-platform.ts';
import { createLogger } from '#node/logger.ts';
import { invalidateConnectorStorageStats } from './local-data/storage-statistics.ts';
import type { LocalDatabase } from './local-database.ts';
import { createSyncRunner, type StartedSync, type SyncExecutor } from './sync-runner.ts';

const log = createLogger('local-sync');

export type LocalSyncs = ReturnType<typeof createLocalSyncs>;

type LocalSyncsOptions = {
  database: LocalDatabase;
  overview: () => DesktopOverview;
  execute: SyncExecutor;
  onStarted: (event: SyncEvent) => void;
  onFinished: (event: SyncEvent) => void;
  /** Called for refused syncs too, which have no other event. */
  onRecordChanged: () => void;
};

/** What the co-founder wants to be fresh before it writes its brief, by the app's platform. */
const COFOUNDER_SYNC_TARGETS: Readonly<Record<StorePlatform, readonly SyncTarget[]>> = {
  apple: [
    { provider: 'app_store_connect', capability: 'analytics' },
    { provider: 'apple_search_ads', capability: 'ads' },
    { provider: 'revenuecat', capability: 'revenue' },
  ],
  google: [
    { provider: 'google_play', capability: 'reports' },
    { provider: 'google_play', capability: 'vitals' },
    { provider: 'revenuecat', capability: 'revenue' },
  ],
};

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
      message:
        provider === 'meta_ads' || provider === 'tiktok_ads'
          ? 'Connect this provider via Settings → Ads integrations before running sync.'
          : "Save this provider's local credentials before running sync.",
    });
    options.onRecordChanged();
    return { run, done: Promise.resolve(run) };
  }

  /** The two Apple Ads syncs read the same reports. */
  function lastSuccessfulSyncAt({ provider, capability }: SyncTarget): string | null {
    const capabilities = provider === 'apple_search_ads' ? ['ads', 'profitability'] : [capability];
    const times = capabilities.flatMap((each) => {
      const run = database.findLatestSuccessfulSync(provider, each);
      return run ? [run.finishedAt ?? run.startedAt] : [];
    });
    return times.sort().at(-1) ?? null;
  }

  async function freshen(target: SyncTarget, staleAfterMs: number): Promise<FreshenedTarget> {
    const lastSyncedAt = lastSuccessfulSyncAt(target);
    if (lastSyncedAt && Date.now() - Date.parse(lastSyncedAt) < staleAfterMs) {
      return { ...target, status: 'fresh', lastSyncedAt };
    }
    const run = await startLocalSync(target).done;
    if (run.status === 'success') return { ...target, status: 'synced', lastSyncedAt };
    return { ...target, status: 'failed', lastSyncedAt, message: run.message ?? 'Sync failed' };
  }

  return {
    startLocalSync,

    async syncConnectorsForCofounder({
      platform,
      staleAfterMs,
    }: ConnectorSyncRequest): Promise<ConnectorSyncResponse> {
      const targets = COFOUNDER_SYNC_TARGETS[parseStorePlatform(platform)];
      const connected = targets.filter(({ provider }) => database.hasConnectedCredential(provider));
      const results = connected.map((target) => freshen(target, staleAfterMs));
      return { results: await Promise.all(results) };
    },

    /** Once, before the first window: what the last launch left running was cut off. */
    recoverInterrupted(): void {
      const count = runner.recoverInterrupted();
      if (count > 0) log.info(`marked ${count} interrupted sync run(s) from a previous launch`);
    },

    stop: runner.stop,
  };
}
