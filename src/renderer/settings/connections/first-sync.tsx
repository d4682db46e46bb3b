/** What follows a saved key: its first sync, how far it is, and then its figures. */

import { ChartNoAxesCombined } from 'lucide-react';
import type { SyncRun } from '#bridge/sync.ts';
import { LOCAL_DATASETS, type LocalDataset } from '#common/datasets.ts';
import type { SyncTarget } from '#common/providers.ts';
import { LocalDataSyncAction } from '#renderer/app-stores/local-data/sync-action.tsx';
import { SyncProgress } from '#renderer/app-stores/local-data/sync-progress.tsx';
import {
  isProviderSyncRunning,
  latestSyncRuns,
  useSyncRuns,
} from '#renderer/data/sync-activity.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { formatDate } from '#renderer/ui/formatters.ts';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';

/** None for a provider whose every sync is paid for, or that has none. */
const datasetOf = (provider: string): LocalDataset | undefined =>
  LOCAL_DATASETS.find((one) => one.provider === provider && !one.syncs[0].price);

/** Null unless a key of this provider can bring its first figures now. */
export function firstSyncOf(provider: string, syncRuns: readonly SyncRun[]): SyncTarget | null {
  const dataset = datasetOf(provider);
  const hasFigures = syncRuns.some((run) => run.provider === provider && run.status === 'success');
  return dataset && !hasFigures ? { provider, capability: dataset.syncs[0].capability } : null;
}

type FirstSyncProps = {
  provider: string;
  onSync: (target: SyncTarget) => Promise<SyncRun>;
  onOpenFigures: (datasetId: string) => void;
};

export function FirstSync({ provider, onSync, onOpenFigures }: FirstSyncProps) {
  const syncRuns = useSyncRuns();
  const dataset = datasetOf(provider);
  if (!dataset) return null;
  const [latest] = latestSyncRuns(provider, syncRuns);
  const isRunning = isProviderSyncRunning(provider, syncRuns);
  const isFilled = syncRuns.some((run) => run.provider === provider && run.status === 'success');
  return (
    <Panel padding="sm" className="flex flex-row items-center gap-3">
      <div role="status" className="min-w-0 flex-1 text-muted">
        {isRunning ? (
          <span className="flex items-center gap-2">
            <Spinner className="text-info" />
            <SyncProgress provider={provider} />
          </span>
        ) : latest?.status === 'error' ? (
          <span className="text-destructive">{latest.message ?? 'The sync failed.'}</span>
        ) : latest ? (
          `Figures of ${formatDate(latest.finishedAt ?? latest.startedAt)}`
        ) : (
          'No figures yet.'
        )}
      </div>
      {!isRunning && <LocalDataSyncAction dataset={dataset} onSync={onSync} />}
      {isFilled && (
        <Button size="sm" onClick={() => onOpenFigures(dataset.id)}>
          <ChartNoAxesCombined aria-hidden />
          See the figures
        </Button>
      )}
    </Panel>
  );
}
