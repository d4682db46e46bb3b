/** How large the connector store is and how many rows its tables hold. */

import { statSync } from 'node:fs';
import type { DatabaseSync } from 'node:sqlite';
import type { ConnectorStorageStats, TableStat } from '#bridge/sync.ts';
import { type DbDomain, STORE_DOMAINS } from '#common/datasets.ts';
import { quoted, tableColumns } from './columns.ts';
import {
  ALL_DB_DOMAINS,
  APP_DIR,
  DB_PATHS,
  openStoreReadOnly,
  stateOfStoreFile,
} from './connector-store.ts';
import { countWrittenRows, listDataTables } from './written-days.ts';

/** While a sync writes; counting reads whole tables, and every overview and tray refresh asks. */
const LIFETIME_MS = 30_000;

/** One row of these holds a whole report; its rows are what counts. */
const SNAPSHOT_TABLES = ['meta_ads_level_snapshots', 'tiktok_ads_level_snapshots'];

/** Their index has it, in the same words. */
export const SNAPSHOT_ROWS = `CASE
  WHEN json_valid(payload_json) AND json_type(payload_json, '$.rows') = 'array'
  THEN json_array_length(payload_json, '$.rows') END`;

let cached: { stats: ConnectorStorageStats; state: string; expiresAt: number } | null = null;

export function getConnectorStorageStats(): ConnectorStorageStats {
  if (cached && (cached.expiresAt > Date.now() || cached.state === stateOfFiles())) {
    return cached.stats;
  }
  const state = stateOfFiles();
  const counted = ALL_DB_DOMAINS.flatMap(countDomain);
  const stats: ConnectorStorageStats = {
    dbPath: APP_DIR,
    dbSizeBytes: counted.reduce((sum, { entry }) => sum + entry.sizeBytes, 0),
    tableStats: counted.flatMap(({ tables }) => tables),
    domains: counted.map(({ entry }) => entry),
  };
  cached = { stats, state, expiresAt: Date.now() + LIFETIME_MS };
  return stats;
}

/** For whoever has changed the store. */
export function invalidateConnectorStorageStats(): void {
  cached = null;
}

const stateOfFiles = (): string => ALL_DB_DOMAINS.map(stateOfStoreFile).join();

type CountedDomain = { entry: ConnectorStorageStats['domains'][number]; tables: TableStat[] };

function countDomain(domain: DbDomain): CountedDomain[] {
  const path = DB_PATHS[domain];
  const file = statSync(path, { throwIfNoEntry: false });
  if (!file) return [];
  // What was written last waits in a file beside it.
  const log = statSync(`${path}-wal`, { throwIfNoEntry: false });
  const sizeBytes = file.size + (log?.size ?? 0);
  const tables = countTables(domain);
  const rows = tables.reduce((sum, table) => sum + table.rows, 0);
  return [
    {
      entry: { domain, label: STORE_DOMAINS[domain].label, path, sizeBytes, rows },
      tables,
    },
  ];
}

function countTables(domain: DbDomain): TableStat[] {
  const tables: TableStat[] = [];
  let db: DatabaseSync | null = null;
  try {
    db = openStoreReadOnly(domain);
    for (const name of db ? listDataTables(db) : []) {
      const rows = readLocalDataRowCount(db as DatabaseSync, name);
      const owned = domain === 'seo_growth' && countOwned(db as DatabaseSync, name, rows);
      tables.push({ name, rows, ...(owned && { owned }) });
    }
  } catch {
    // A file that can't be read to its end is shown with what was counted.
  } finally {
    db?.close();
  }
  return tables;
}

/** Null for what projects share. */
function countOwned(db: DatabaseSync, table: string, rows: number): TableStat['owned'] | null {
  const columns = tableColumns(db, table);
  if (!columns.includes('owner_email')) return null;
  const project = columns.includes('project_id') ? 'project_id' : 'id';
  const owners = db.prepare('SELECT DISTINCT owner_email AS owner FROM seo_projects').all();
  // Nearly always there is one, and nothing need be counted.
  if (owners.length === 1) return { [String(owners[0]?.owner)]: rows };
  const counted = db
    .prepare(
      `SELECT owner_email AS owner, sum(
         (SELECT count(*) FROM ${quoted(table)} AS counted WHERE counted.${project} = project.id)
       ) AS "rows"
       FROM seo_projects AS project GROUP BY owner_email`,
    )
    .all();
  return Object.fromEntries(counted.map((one) => [String(one.owner), Number(one.rows)]));
}

export function readLocalDataRowCount(db: DatabaseSync, tableName: string): number {
  const isSnapshot = SNAPSHOT_TABLES.includes(tableName);
  const written = isSnapshot ? null : countWrittenRows(db, tableName);
  if (written !== null) return written;
  const count = isSnapshot ? `sum(${SNAPSHOT_ROWS})` : 'count(*)';
  const counted = db
    .prepare(`SELECT ${count} AS "rows" FROM "${tableName.replaceAll('"', '""')}"`)
    .get();
  return Number(counted?.rows ?? 0);
}
