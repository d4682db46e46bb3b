import { datasetRowCount } from '#common/datasets.ts';
import { LocalDatasetIcon } from '#renderer/data/beta-and-brands.tsx';
import { useSession } from '#renderer/data/session.ts';
import {
  computeIsDatasetSyncBusy,
  useSyncPendingKeys,
  useSyncRuns,
} from '#renderer/data/sync-activity.ts';
import { formatCompact, formatNumber } from '#renderer/ui/formatters.ts';
import { SIDEBAR_ROW } from '#renderer/ui/layout/sidebar-row.ts';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { OFFERED_DATASETS } from '../local-data/panels.ts';
import type { DashboardView, Shell } from '../shell.ts';

/** Millions in full would cut off the names beside them. */
const rowsInWords = (rows: number) => (rows < 1_000_000 ? formatNumber : formatCompact)(rows);

export function SidebarDatasets({ shell, view }: { shell: Shell; view: DashboardView }) {
  const syncRuns = useSyncRuns();
  const pendingKeys = useSyncPendingKeys();
  const { user } = useSession();
  const tableStats = shell.overview?.connectorStorage.tableStats ?? [];
  return (
    <ul aria-label="Datasets" className="my-0.5 ml-3 border-l border-border pl-1">
      {OFFERED_DATASETS.map((dataset) => {
        const isBusy = computeIsDatasetSyncBusy(dataset.id, syncRuns, pendingKeys);
        const rows = datasetRowCount(dataset, tableStats, user?.email);
        const isActive = view === 'local-data' && shell.localDataset === dataset.id;
        return (
          <li key={dataset.id}>
            <button
              type="button"
              title={dataset.description}
              aria-current={isActive ? 'page' : undefined}
              onClick={() => shell.navigate('local-data', { localDataset: dataset.id })}
              className={SIDEBAR_ROW}
            >
              {isBusy ? (
                <Spinner className="size-4" />
              ) : (
                <LocalDatasetIcon datasetId={dataset.id} />
              )}
              <span className="truncate text-label" title={dataset.label}>
                {dataset.label}
              </span>
              <span className="ml-auto shrink-0 text-caption text-faint tabular-nums">
                {isBusy ? 'syncing' : rows > 0 ? rowsInWords(rows) : 'Add'}
              </span>
            </button>
          </li>
        );
      })}
    </ul>
  );
}
