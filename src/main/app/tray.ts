/** The tray's menu: the connector, the local datasets and the latest sync, without opening a window. */

import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import type { ConnectorStatus } from '#bridge/connector.ts';
import type { SyncRun, TableStat } from '#bridge/sync.ts';
import { datasetRowCount, LOCAL_DATASETS } from '#common/datasets.ts';
import { onFirstUse } from '#common/on-first-use.ts';
import { capabilityLabel, providerLabel } from '#common/providers.ts';
import { timeAgo } from '#common/time-ago.ts';
import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import { getConnectorStorageStats } from '#main/databases/storage-statistics.ts';
import { optional } from '#server/optional.ts';
import { openTray } from '#shell/tray.ts';

type MenuBarTrayOptions = {
  database: Pick<DesktopDatabase, 'listSyncRuns'>;
  /** The email of who is signed in. */
  owner: () => Promise<string | null>;
  connectorStatus: () => ConnectorStatus;
  showMainWindow: () => void;
  quit: () => void;
};

export type MenuBarTray = {
  updateMenuBarTray: () => void;
  /** Whether the user can come back to the application from there. */
  isVisible: () => Promise<boolean>;
  destroy: () => Promise<void>;
};

const ASSETS = path.join(import.meta.dirname, 'assets');

/** "3m ago" must not stand there for an hour. */
const REFRESH_MS = 60_000;

/** Null where the desktop has no tray. */
export async function createMenuBarTray(options: MenuBarTrayOptions): Promise<MenuBarTray | null> {
  const { database, owner, connectorStatus, showMainWindow, quit } = options;
  const tray = await openTray({
    title: 'Orvanta Desktop',
    icon: readFileSync(path.join(ASSETS, 'orvanta-tray.svg'), 'utf8'),
    onActivate: showMainWindow,
  });
  if (!tray) return null;

  const updateMenuBarTray = async () => {
    const runs = database.listSyncRuns();
    const ownerEmail = await optional('whose rows the tray counts', null, owner());
    const rows = menuBarDatasetRows(runs, getConnectorStorageStats().tableStats, ownerEmail);
    const { state, url } = connectorStatus();
    tray.show({
      tooltip: ['Orvanta Desktop', ...rows.map((row) => row.tooltip)].join('\n'),
      items: [
        { label: `Connector: ${state}${url ? ` (${url})` : ''}` },
        { separator: true },
        { label: 'Local Data' },
        ...rows.map(({ tooltip: _, ...row }) => row),
        { separator: true },
        ...latestRunLines(runs[0]).map((label) => ({ label })),
        { separator: true },
        { label: 'Show Orvanta', onChosen: showMainWindow },
        { label: 'Refresh Status', onChosen: updateMenuBarTray },
        { separator: true },
        { label: 'Quit Orvanta Desktop', onChosen: quit },
      ],
    });
  };

  await updateMenuBarTray();
  const refreshTimer = setInterval(updateMenuBarTray, REFRESH_MS);
  return {
    updateMenuBarTray,
    isVisible: tray.isVisible,
    destroy: () => {
      clearInterval(refreshTimer);
      return tray.destroy();
    },
  };
}

type DatasetRow = { label: string; tooltip: string; icon?: string };

export function menuBarDatasetRows(
  runs: readonly SyncRun[],
  tables: TableStat[],
  ownerEmail: string | null,
): DatasetRow[] {
  return LOCAL_DATASETS.map((dataset) => {
    // A provider's syncs fill one dataset together.
    const status = datasetSyncStatus(runs.find((run) => run.provider === dataset.provider));
    const rows = datasetRowCount(dataset, tables, ownerEmail);
    const icon = path.join(ASSETS, 'menu', `${dataset.id}.png`);
    const count = `${compactNumber().format(rows)} ${rows === 1 ? 'row' : 'rows'}`;
    return {
      label: `${dataset.label} — ${count} · ${status}`,
      tooltip: `${dataset.label}: ${count}, ${status}`,
      ...(existsSync(icon) && { icon }),
    };
  });
}

const compactNumber = onFirstUse(
  () =>
    new Intl.NumberFormat('en', {
      notation: 'compact',
      maximumFractionDigits: 1,
    }),
);

export function datasetSyncStatus(run: SyncRun | undefined): string {
  if (!run) return 'not synced';
  const time = timeAgo(run.finishedAt ?? run.startedAt);
  if (run.status === 'running') return `syncing · started ${time ?? 'just now'}`;
  const synced = run.failures.length > 0 ? 'synced in part' : 'synced';
  return [run.status === 'error' ? 'failed' : synced, time].filter(Boolean).join(' ');
}

const RUN_PREFIX = {
  running: 'Syncing: ',
  error: 'Last sync failed: ',
  success: 'Last sync: ',
} as const;

/** What stands in the menu about a run; a menu has no room for more than one line each. */
export function latestRunLines(run: SyncRun | undefined): string[] {
  if (!run) return ['No sync runs yet'];
  const { status, rowsImported, failures } = run;
  const message = failures[0]?.message ?? run.message;
  const time = status === 'running' ? run.startedAt : (run.finishedAt ?? run.startedAt);
  const when = timeAgo(time) ?? new Date(time).toLocaleString();
  const lines = [
    `${RUN_PREFIX[status]}${providerLabel(run.provider)} ${capabilityLabel(run.capability)}`,
    status === 'running' ? `Started ${when}` : `${rowsImported.toLocaleString()} rows · ${when}`,
  ];
  if (message) lines.push(message.length > 64 ? `${message.slice(0, 61)}...` : message);
  return lines;
}
