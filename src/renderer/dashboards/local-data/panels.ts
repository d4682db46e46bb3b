/**
 * What the local data view shows of each dataset. Sidebar and command palette offer the datasets that
 * have a panel here and a sync that fills them.
 */

import type { ReactNode } from 'react';
import type { DesktopOverview, SyncRun } from '#bridge/sync.ts';
import { LOCAL_DATASETS } from '#common/datasets.ts';
import { canSync } from '#common/providers.ts';
import { lazyScreen } from '#renderer/shell/app/screen.tsx';
import type { RefreshHandler } from '#renderer/shell/app/shell.ts';
import type { UserApp } from '#renderer/shell/user-apps.ts';

export type DatasetPanelProps = {
  overview: DesktopOverview;
  /** One row a store build. */
  apps: readonly UserApp[];
  areAppsLoading: boolean;
  appsError: Error | null;
  onReloadApps: () => Promise<void>;
  /** The last sync that has ended. */
  latestRun: SyncRun | null;
  /** Starts the dataset's sync: for the header, and for wherever the panel has nothing to show. */
  headerSyncAction: ReactNode;
  /** Takes what the panel does when the page is refreshed; null once the panel is gone. */
  onRegisterRefresh: (handler: RefreshHandler | null) => void;
};

type DatasetPanel = (offered: DatasetPanelProps) => ReactNode;

export const RevenueCatPanel: DatasetPanel = lazyScreen(
  async () => (await import('../revenuecat-dashboard.tsx')).RevenueCatLocalDataPanel,
  (offered) => offered,
);

/** By the dataset's id. */
export const DATASET_PANELS: Readonly<Record<string, DatasetPanel>> = {
  revenuecat: RevenueCatPanel,
  'asc-analytics': lazyScreen(
    async () => (await import('./asc-analytics-panel.tsx')).AscAnalyticsPanel,
    (offered) => offered,
  ),
  'google-play': lazyScreen(
    async () => (await import('./google-play-panel.tsx')).GooglePlayLocalPanel,
    (offered) => offered,
  ),
};

export const OFFERED_DATASETS = LOCAL_DATASETS.filter(
  ({ id, provider, capability }) =>
    Object.hasOwn(DATASET_PANELS, id) && canSync(provider, capability),
);
