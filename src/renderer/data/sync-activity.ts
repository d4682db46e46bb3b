/**
 * Which local syncs run, for every place that shows it. A sync is pending from the click that asks for
 * it until the main process reports its run, so that its button is busy at once.
 */

import { useMemo } from 'react';
import { create } from 'zustand';
import { SYNC_STOPPED, type SyncRun, type SyncStatus } from '#bridge/sync.ts';
import { LOCAL_DATASETS, syncRouteKey, syncsLike } from '#common/datasets.ts';
import type { SyncTarget } from '#common/providers.ts';
import { desktop } from './bridge.ts';

/** One Apple Search Ads sync fills two routes. */
const keysOf = (provider: string, capability: string): string[] =>
  syncsLike({ provider, capability }).map((one) => syncRouteKey(one.provider, one.capability));

type Runs = readonly SyncRun[];
type Keys = ReadonlySet<string>;

const isRunning = (run: SyncRun) => run.status === 'running';

export function getRunningSyncKeys(syncRuns: Runs): Keys {
  return new Set(syncRuns.filter(isRunning).flatMap((run) => keysOf(run.provider, run.capability)));
}

export function isProviderSyncRunning(provider: string, syncRuns: Runs): boolean {
  return syncRuns.some((run) => run.provider === provider && isRunning(run));
}

const knownDataset = (id: string) => LOCAL_DATASETS.find((dataset) => dataset.id === id);

export function runningSyncOf(datasetId: string, syncRuns: Runs): SyncRun | undefined {
  const dataset = knownDataset(datasetId);
  if (!dataset) return undefined;
  const keys = keysOf(dataset.provider, dataset.syncs[0].capability);
  return syncRuns.find(
    (run) => isRunning(run) && keys.includes(syncRouteKey(run.provider, run.capability)),
  );
}

export const isDatasetSyncRunning = (datasetId: string, syncRuns: Runs): boolean =>
  runningSyncOf(datasetId, syncRuns) !== undefined;

export function computeIsDatasetSyncBusy(datasetId: string, syncRuns: Runs, pendingKeys: Keys) {
  if (isDatasetSyncRunning(datasetId, syncRuns)) return true;
  const dataset = knownDataset(datasetId);
  if (!dataset) return false;
  return keysOf(dataset.provider, dataset.syncs[0].capability).some((key) => pendingKeys.has(key));
}

export const addPendingKey = (keys: Keys, provider: string, capability: string): Keys =>
  keys.union(new Set(keysOf(provider, capability)));

export const removePendingKey = (keys: Keys, provider: string, capability: string): Keys =>
  keys.difference(new Set(keysOf(provider, capability)));

export type SyncMessage = {
  provider: string;
  capability: string;
  /** A success may lack something, which the text says. */
  status: SyncStatus | 'partial';
  text: string;
};

type SyncActivity = {
  syncRuns: Runs;
  pendingKeys: Keys;
  /** How each sync ended last, until it starts again: several may run at once. */
  lastMessages: readonly SyncMessage[];
};

export const useSyncActivityStore = create<SyncActivity>()(() => ({
  syncRuns: [],
  pendingKeys: new Set<string>(),
  lastMessages: [],
}));

const { setState } = useSyncActivityStore;

function withoutMessageOf(
  messages: SyncActivity['lastMessages'],
  { provider, capability }: SyncTarget,
) {
  const keys = keysOf(provider, capability);
  return messages.filter((one) => !keys.includes(syncRouteKey(one.provider, one.capability)));
}

type EndedRun = SyncTarget & Pick<SyncRun, 'status' | 'message' | 'failures'>;

const withEndOf = (run: EndedRun, { pendingKeys, lastMessages }: SyncActivity) => ({
  pendingKeys: removePendingKey(pendingKeys, run.provider, run.capability),
  lastMessages: [...withoutMessageOf(lastMessages, run), outcomeOf(run)],
});

export const syncActivityActions = {
  setSyncRuns(syncRuns: Runs): void {
    setState(syncRuns.some(isRunning) ? { syncRuns } : { syncRuns, pendingKeys: new Set() });
  },
  markPending(provider: string, capability: string): void {
    setState(({ pendingKeys, lastMessages }) => ({
      pendingKeys: addPendingKey(pendingKeys, provider, capability),
      lastMessages: withoutMessageOf(lastMessages, { provider, capability }),
    }));
  },
  /** Of one that never started no end is reported. */
  noteRefusal(run: EndedRun): void {
    setState((state) => withEndOf(run, state));
  },
};

function outcomeOf(run: EndedRun): SyncMessage {
  const { provider, capability, failures } = run;
  const isPartial = run.status === 'success' && failures.length > 0;
  return {
    provider,
    capability,
    status: isPartial ? 'partial' : run.status,
    text: [
      run.message || `${provider} sync finished.`,
      ...(isPartial ? failures.map(({ message }) => message) : []),
    ].join(' '),
  };
}

let isBound = false;

export function bindSyncActivityIpc(): void {
  if (isBound) return;
  isBound = true;
  const { onSyncStarted, onSyncProgress, onSyncFinished } = desktop();
  onSyncStarted(({ run, overview }) => {
    syncActivityActions.setSyncRuns(overview.syncRuns);
    syncActivityActions.markPending(run.provider, run.capability);
  });
  onSyncProgress((run) => {
    setState(({ syncRuns }) => ({
      syncRuns: syncRuns.map((one) => (one.id === run.id && isRunning(one) ? run : one)),
    }));
  });
  onSyncFinished(({ run, overview }) => {
    setState((state) => ({ syncRuns: overview.syncRuns, ...withEndOf(run, state) }));
  });
}

/** Its end is reported like any other. */
export const cancelSync = (runId: string): void =>
  void desktop()
    .cancelLocalSync(runId)
    .catch((error) => console.warn(error));

/** The last that has ended of each of a provider's syncs, newest first. One that the owner stopped tells nothing. */
export function latestSyncRuns(provider: string, syncRuns: Runs): SyncRun[] {
  const told = new Set<string>();
  return syncRuns.filter((run) => {
    const isLatest =
      run.provider === provider &&
      !isRunning(run) &&
      run.message !== SYNC_STOPPED &&
      !told.has(syncRouteKey(provider, run.capability));
    if (isLatest) for (const key of keysOf(provider, run.capability)) told.add(key);
    return isLatest;
  });
}

export const useSyncRuns = () => useSyncActivityStore((state) => state.syncRuns);
export const useSyncPendingKeys = () => useSyncActivityStore((state) => state.pendingKeys);
export const useSyncLastMessages = () => useSyncActivityStore((state) => state.lastMessages);

export function useSyncRunningKeys(): Keys {
  const syncRuns = useSyncRuns();
  return useMemo(() => getRunningSyncKeys(syncRuns), [syncRuns]);
}

export const useHasActiveSync = () =>
  useSyncActivityStore(
    ({ syncRuns, pendingKeys }) => pendingKeys.size > 0 || syncRuns.some(isRunning),
  );
