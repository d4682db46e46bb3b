/**
 * Runs syncs, one at a time for each provider and capability, and keeps their record: every run ends
 * as a success or an error, also when it hangs, fails or is cut off by a quit.
 */

import {
  type LocalSyncRequest,
  SYNC_STOPPED,
  type SyncFailure,
  type SyncRun,
  type SyncSummary,
} from '#bridge/sync.ts';
import { errorMessage } from '#common/error-message.ts';
import type { DesktopDatabase } from '#main/databases/desktop-database.ts';

export type SyncExecutor = (
  input: LocalSyncRequest,
  signal: AbortSignal,
  onProgress: (message: string) => void,
) => Promise<SyncSummary>;

/** A run as it began, and as it ended. */
export type StartedSync = { run: SyncRun; done: Promise<SyncRun> };

type SyncRunner = {
  start: (input: LocalSyncRequest) => StartedSync;
  /** Closes runs that an earlier launch left running, of one slot or of all. Returns how many. */
  recoverInterrupted: (slot?: SyncSlot) => number;
  isInFlight: (runId: string) => boolean;
  /** Ends one run, whose record then says so. */
  cancel: (runId: string) => void;
  /** Settles while nothing runs. */
  idle: () => Promise<void>;
  /** Ends what is running. Cut-off runs stay open in the record: the next launch reports them. */
  stop: () => Promise<void>;
};

type SyncSlot = Pick<LocalSyncRequest, 'provider' | 'capability'>;

type SyncRunnerOptions = {
  store: Pick<
    DesktopDatabase,
    'recordSyncRun' | 'updateSyncRun' | 'interruptSyncRun' | 'listRunningSyncRuns'
  >;
  execute: SyncExecutor;
  watchdogMs?: number;
  log: (message: string, fields: Record<string, unknown>) => void;
  onStarted: (run: SyncRun) => void;
  /** The run's message tells how far it is. */
  onProgress: (run: SyncRun) => void;
  onFinished: (run: SyncRun) => void;
};

/** The first sync of a large account reads months of reports. */
const SYNC_WATCHDOG_MS = 30 * 60_000;

export function createSyncRunner({
  store,
  execute,
  watchdogMs = SYNC_WATCHDOG_MS,
  log,
  onStarted,
  onProgress,
  onFinished,
}: SyncRunnerOptions): SyncRunner {
  const inFlight = new Map<string, StartedSync & { cancellation: AbortController }>();
  const runIds = new Set<string>();
  let isStopping = false;

  const slotKey = ({ provider, capability }: SyncSlot) => `${provider}:${capability}`;

  function recoverInterrupted(slot?: SyncSlot): number {
    const orphans = store
      .listRunningSyncRuns()
      .filter((run) => !runIds.has(run.id) && (!slot || slotKey(slot) === slotKey(run)));
    for (const { id, provider, capability } of orphans) {
      store.interruptSyncRun(id);
      log('marked orphaned run interrupted', { runId: id, provider, capability });
    }
    return orphans.length;
  }

  function start(input: LocalSyncRequest): StartedSync {
    const slot = slotKey(input);
    const current = inFlight.get(slot);
    if (current) return current;
    if (isStopping) throw new Error('Orvanta Desktop is quitting.');
    recoverInterrupted(input);
    const run = store.recordSyncRun({
      provider: input.provider,
      capability: input.capability,
      status: 'running',
      rowsImported: 0,
      message: 'Sync in progress…',
      finishedAt: null,
    });
    const cancellation = new AbortController();
    // The work begins after this function has returned, so that its start is reported first.
    const done = Promise.resolve().then(() => complete(input, run, cancellation));
    const started = { run, done, cancellation };
    runIds.add(run.id);
    inFlight.set(slot, started);
    log('sync started', { slot, runId: run.id });
    report('onStarted', onStarted, run);
    return started;
  }

  async function complete(
    input: LocalSyncRequest,
    run: SyncRun,
    cancellation: AbortController,
  ): Promise<SyncRun> {
    const slot = slotKey(input);
    const startedAt = Date.now();
    const summary = await executeWatched(input, run, cancellation, startedAt);
    if (isStopping && summary.status === 'error') return run;
    const finished = close(run, summary);
    inFlight.delete(slot);
    runIds.delete(run.id);
    const ms = Date.now() - startedAt;
    log('sync finished', { slot, runId: run.id, status: finished.status, ms });
    report('onFinished', onFinished, finished);
    return finished;
  }

  async function executeWatched(
    input: LocalSyncRequest,
    run: SyncRun,
    cancellation: AbortController,
    startedAt: number,
  ): Promise<SyncSummary> {
    let watchdog: NodeJS.Timeout | undefined;
    const timedOut = new Promise<SyncSummary>((resolve) => {
      watchdog = setTimeout(() => {
        const minutes = Math.round(watchdogMs / 60_000) || 1;
        resolve(failed(`Sync timed out after ${minutes} min; previous data was kept.`, 'timeout'));
        cancellation.abort(new Error('Sync watchdog timed out'));
        const ms = Date.now() - startedAt;
        log('sync timed out', { slot: slotKey(input), runId: run.id, ms });
      }, watchdogMs);
    });
    const executed = new Promise<SyncSummary>((resolve) => {
      resolve(
        execute(input, cancellation.signal, (message) => {
          if (runIds.has(run.id)) report('onProgress', onProgress, { ...run, message });
        }),
      );
    }).catch((error) => failed(errorMessage(error) || 'Sync failed'));
    const summary = await Promise.race([timedOut, executed]);
    clearTimeout(watchdog);
    return summary;
  }

  function close(run: SyncRun, summary: SyncSummary): SyncRun {
    const outcome = { ...summary, finishedAt: new Date().toISOString() };
    try {
      return store.updateSyncRun(run.id, outcome) ?? { ...run, ...outcome };
    } catch (error) {
      log('could not record sync result', { runId: run.id, error: errorMessage(error) });
      return { ...run, ...outcome };
    }
  }

  function report(name: string, reaction: (run: SyncRun) => void, run: SyncRun): void {
    try {
      reaction(run);
    } catch (error) {
      log(`${name} failed`, { runId: run.id, error: errorMessage(error) });
    }
  }

  return {
    start,
    recoverInterrupted,
    isInFlight: (runId) => runIds.has(runId),
    cancel: (runId) => {
      const started = [...inFlight.values()].find(({ run }) => run.id === runId);
      started?.cancellation.abort(new Error(SYNC_STOPPED));
    },
    idle: async () => {
      while (inFlight.size > 0) await Promise.all([...inFlight.values()].map(({ done }) => done));
    },
    stop: async () => {
      isStopping = true;
      const running = [...inFlight.values()];
      for (const { cancellation } of running) {
        cancellation.abort(new Error(SYNC_STOPPED));
      }
      await Promise.all(running.map(({ done }) => done));
    },
  };
}

export const failed = (message: string, kind: SyncFailure['kind'] = null): SyncSummary => ({
  status: 'error',
  rowsImported: 0,
  message,
  failures: [{ message, kind }],
});
