/** Syncs, routing and the overview, for pages. */

import { existsSync, mkdirSync } from 'node:fs';
import type { DesktopOverview, RoutingChange } from '#bridge/sync.ts';
import { errorMessage } from '#common/error-message.ts';
import type { DataMode } from '#common/providers.ts';
import type { HostedApi } from '#main/account/hosted-api.ts';
import type { LocalConnectorServer } from '#main/connector/connector-lifecycle.ts';
import { APP_DIR, DB_PATHS } from '#main/databases/connector-store.ts';
import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import type { LocalSyncs } from '#main/syncs/local-syncs.ts';
import type { Desktop } from '#shell/desktop.ts';
import type { RequestHandlers } from './register.ts';

type Services = {
  database: DesktopDatabase;
  syncs: LocalSyncs;
  desktop: Desktop;
  connector: LocalConnectorServer;
  overview: () => DesktopOverview;
  /** Null where no hosted service keeps routing choices. */
  mirrorRouting: HostedApi['syncRoutingPreferenceToCloud'] | null;
};

/** Without a hosted service everything comes from this machine. */
export function routingModeOf(
  { database, isHosted }: { database: DesktopDatabase; isHosted: boolean },
  provider: string,
  capability: string,
): DataMode {
  if (!isHosted) return 'local';
  return database.getRoutingPreference(provider, capability)?.mode === 'local' ? 'local' : 'cloud';
}

export function syncRequests(services: Services) {
  const { database, syncs, desktop, connector, overview, mirrorRouting } = services;

  async function setRoutingPreference({ accessToken, ...choice }: RoutingChange) {
    const preference = database.upsertRoutingPreference(choice);
    if (!accessToken || !mirrorRouting) return { preference, overview: overview() };
    try {
      await mirrorRouting({ ...choice, accessToken });
      return { preference, overview: overview() };
    } catch (error) {
      const message = errorMessage(error) || 'Cloud routing sync failed';
      const { provider, capability } = choice;
      database.recordSyncRun({ provider, capability, status: 'error', rowsImported: 0, message });
      return { preference, overview: overview(), routingSyncError: message };
    }
  }

  return {
    getDesktopOverview: async () => {
      await connector.syncFromServer();
      return overview();
    },
    runLocalSync: (request) => {
      const { run } = syncs.startLocalSync(request);
      return { run, overview: overview() };
    },
    cancelLocalSync: syncs.cancelLocalSync,
    getRoutingMode: (provider, capability) =>
      routingModeOf({ database, isHosted: mirrorRouting !== null }, provider, capability),
    setRoutingPreference,
    revealDatabase: () => desktop.showFile(database.dbPath),
    // Before the first sync the folder stands alone, or not yet.
    revealConnectorDatabase: () => {
      mkdirSync(APP_DIR, { recursive: true, mode: 0o700 });
      return desktop.showFile(Object.values(DB_PATHS).find(existsSync) ?? APP_DIR);
    },
  } satisfies Partial<RequestHandlers>;
}
