/**
 * The desktop database `orvanta.db`: the user's connections, where data are routed, the record of all
 * syncs and the local chats. Synced figures lie in the connector store instead.
 * Only the main process opens it, and every call finishes before it returns.
 */

import { statSync } from 'node:fs';
import path from 'node:path';
import type { ConnectorStatus } from '#bridge/connector.ts';
import type { DesktopOverview, LocalApp, TableStat } from '#bridge/sync.ts';
import { userDataFolder } from '#node/folders.ts';
import { inTransaction } from './connector-store.ts';
import { chatRows } from './desktop/chats.ts';
import { connectionRows } from './desktop/connections.ts';
import { setDamagedValuesAside } from './desktop/damaged-values.ts';
import { routingRows } from './desktop/routing.ts';
import { createTables, seedRows, TABLES } from './desktop/schema.ts';
import { syncRunRows } from './desktop/sync-runs.ts';
import { getConnectorStorageStats } from './storage-statistics.ts';
import { openWholeDatabase } from './whole-database.ts';

export type DesktopDatabase = ReturnType<typeof openDesktopDatabase>;

export function openDesktopDatabase(dbPath = path.join(userDataFolder(), 'orvanta.db')) {
  const db = openWholeDatabase(dbPath, {
    createTables: (opened) => {
      createTables(opened);
      setDamagedValuesAside(opened);
    },
    holds: 'your connections, sync history and local chats',
  });
  const connections = connectionRows(db);
  const routing = routingRows(db);
  const syncRuns = syncRunRows(db);
  inTransaction(db, () => {
    routing.ensureRoutingDefaults();
    connections.ensurePendingConnections();
    seedRows(db);
  });

  const listApps = () =>
    db
      .prepare(
        `SELECT id, platform, name, app_store_id AS "appStoreId", bundle_id AS "bundleId",
           package_name AS "packageName", icon_url AS "iconUrl", created_at AS "createdAt",
           updated_at AS "updatedAt"
         FROM local_apps ORDER BY name`,
      )
      .all()
      .map((row) => ({ ...row }) as LocalApp);

  const getTableStats = (): TableStat[] =>
    TABLES.map((name) => {
      const counted = db.prepare(`SELECT count(*) AS "rows" FROM ${name}`).get();
      return { name, rows: Number(counted?.rows) };
    });

  const getDbSize = () => statSync(dbPath, { throwIfNoEntry: false })?.size ?? 0;

  return {
    dbPath,
    ...connections,
    ...routing,
    ...syncRuns,
    ...chatRows(db),
    listApps,
    getTableStats,
    getDbSize,

    getOverview: (connector: ConnectorStatus): DesktopOverview => ({
      // The pages know the signed-in user themselves.
      account: { email: null, plan: 'Not signed in', signedIn: false },
      connector,
      storage: { dbPath, dbSizeBytes: getDbSize(), tableStats: getTableStats() },
      connectorStorage: getConnectorStorageStats(),
      apps: listApps(),
      connections: connections.listConnections(),
      routingPreferences: routing.listRoutingPreferences(),
      syncRuns: syncRuns.listSyncRuns(),
    }),

    close: () => db.close(),
  };
}
