/** What the local syncs have stored of one dataset, and the button that syncs it. */

import { useCallback, useEffect, useRef } from 'react';
import type { SyncRun } from '#bridge/sync.ts';
import { getLocalDataset } from '#common/datasets.ts';
import type { SyncTarget } from '#common/providers.ts';
import type { DatasetPanelProps } from '#renderer/app-stores/local-data/panel-header.tsx';
import {
  FillDatasetAction,
  isConnected,
  LocalDataSyncAction,
} from '#renderer/app-stores/local-data/sync-action.tsx';
import type { RefreshHandler } from '#renderer/ui/layout/page-header.tsx';
import { DATASET_PANELS, RevenueCatPanel } from './panels.ts';

type LocalDataViewProps = Pick<DatasetPanelProps, 'overview' | 'apps' | 'appsQuery' | 'isLive'> & {
  /** An id of the catalogue. */
  dataset: string;
  /** Reads the overview again. */
  onRefresh: () => Promise<void>;
  onSync: (target: SyncTarget) => Promise<SyncRun>;
  onConnect: (provider: string) => void;
  registerRefresh: (handler: RefreshHandler | null) => void;
};

export function LocalDataView({
  dataset: datasetId,
  onRefresh,
  onSync,
  onConnect,
  registerRefresh,
  ...offered
}: LocalDataViewProps) {
  const dataset = getLocalDataset(datasetId);
  const refreshPanel = useRef<RefreshHandler | null>(null);
  const onRegisterRefresh = useCallback((handler: RefreshHandler | null) => {
    refreshPanel.current = handler;
  }, []);
  useEffect(() => {
    registerRefresh(async () => {
      await onRefresh();
      await refreshPanel.current?.();
    });
    return () => registerRefresh(null);
  }, [registerRefresh, onRefresh]);

  const { connections } = offered.overview;
  const panel = DATASET_PANELS[dataset.id] ?? RevenueCatPanel;
  return panel({
    ...offered,
    headerSyncAction: isConnected(dataset.provider, connections) && (
      <LocalDataSyncAction key={dataset.id} dataset={dataset} onSync={onSync} />
    ),
    emptyAction: (
      <FillDatasetAction key={dataset.id} {...{ dataset, connections, onSync, onConnect }} />
    ),
    onConnect,
    onRegisterRefresh,
  });
}
