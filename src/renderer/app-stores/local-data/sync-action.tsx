import { useMutation } from '@tanstack/react-query';
import { CloudDownload, KeyRound } from 'lucide-react';
import type { LocalConnection } from '#bridge/connections.ts';
import type { SyncRun } from '#bridge/sync.ts';
import type { LocalDataset } from '#common/datasets.ts';
import { providerLabel, type SyncTarget } from '#common/providers.ts';
import {
  computeIsDatasetSyncBusy,
  useSyncPendingKeys,
  useSyncRuns,
} from '#renderer/data/sync-activity.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { formatDate } from '#renderer/ui/formatters.ts';
import { Tooltip, TooltipContent, TooltipTrigger } from '#renderer/ui/overlays/tooltip.tsx';
import { getErrorMessage } from '#renderer/ui/states.tsx';
import { SyncProgress } from './sync-progress.tsx';

type LocalDataSyncActionProps = {
  dataset: LocalDataset;
  /** Answers an `error` run when the sync was refused. */
  onSync: (target: SyncTarget) => Promise<SyncRun>;
};

export function LocalDataSyncAction({ dataset, onSync }: LocalDataSyncActionProps) {
  const { provider, label, syncs } = dataset;
  const [{ capability, price }] = syncs;
  const syncRuns = useSyncRuns();
  const pendingKeys = useSyncPendingKeys();
  const start = useMutation({ mutationFn: () => onSync({ provider, capability }) });
  const isBusy = start.isPending || computeIsDatasetSyncBusy(dataset.id, syncRuns, pendingKeys);
  const run = syncRuns.find(({ id }) => id === start.data?.id) ?? start.data;
  const lastSuccess = syncRuns.find(
    (one) => one.provider === provider && one.capability === capability && one.status === 'success',
  );
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button
          isBusy={isBusy}
          variant="outline"
          size="sm"
          aria-disabled={isBusy}
          aria-busy={isBusy}
          onClick={isBusy ? undefined : () => start.mutate()}
          // It keeps its tooltip while it is busy.
          className="aria-disabled:pointer-events-auto aria-disabled:cursor-default"
        >
          <CloudDownload aria-hidden />
          Sync
        </Button>
      </TooltipTrigger>
      <TooltipContent side="bottom">
        {isBusy
          ? `Syncing ${label} into the local cache.`
          : (failureOf(start.error, run) ?? describeIdle(label, price, lastSuccess))}
      </TooltipContent>
    </Tooltip>
  );
}

type FillDatasetActionProps = LocalDataSyncActionProps & {
  /** Null while they aren't known. */
  connections: readonly LocalConnection[] | null;
  /** Opens the form for the provider's keys. */
  onConnect: (provider: string) => void;
};

/** The one button that leads to a dataset's figures where there are none. */
export function FillDatasetAction({ connections, onConnect, ...sync }: FillDatasetActionProps) {
  const { provider } = sync.dataset;
  if (!connections || isConnected(provider, connections)) {
    return (
      <div className="grid justify-items-center gap-2 text-caption text-muted">
        <LocalDataSyncAction {...sync} />
        <SyncProgress provider={provider} />
      </div>
    );
  }
  return (
    <Button size="sm" onClick={() => onConnect(provider)}>
      <KeyRound aria-hidden />
      Connect {providerLabel(provider)}
    </Button>
  );
}

export const isConnected = (provider: string, connections: readonly LocalConnection[]) =>
  connections.some((one) => one.provider === provider && one.status === 'connected');

function failureOf(error: Error | null, run: SyncRun | undefined): string | null {
  if (error) return getErrorMessage(error) ?? 'Sync failed';
  return run?.status === 'error' ? run.message || 'Sync failed' : null;
}

function describeIdle(
  label: string,
  price: string | undefined,
  lastSuccess: SyncRun | undefined,
): string {
  const last = lastSuccess && formatDate(lastSuccess.finishedAt ?? lastSuccess.startedAt);
  return [`Sync ${label} into the local cache.`, price, last && `Last synced ${last}.`]
    .filter(Boolean)
    .join(' ');
}
