/**
 * Copies the figures that local syncs keep in SQLite files into the agent's own database, where its
 * services look for them. The copy follows its source: a row that a correction took away goes here too.
 * Days that nobody has written since stay unread, and the newest come first.
 */

import { existsSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { LOCAL_DATASETS } from '#common/datasets.ts';
import { isoDaysAgo } from '#common/days.ts';
import { sumOf } from '#common/figures.ts';
import type { LocalDb } from '#server/database/connection.ts';
import {
  hasTable,
  type ImportOwner,
  planTable,
  type TableDays,
  type TableImportResult,
} from './table-import.ts';

const SYNCED_TABLES = LOCAL_DATASETS.flatMap(({ tables }) => Object.keys(tables));

export type ConnectorImportResult = {
  rows: number;
  /** How many tables brought rows. */
  tables: number;
  details: (TableImportResult & { file: string })[];
};

type BegunImport = ConnectorImportResult & {
  /** Brings the older days, until it is aborted. */
  finish: (signal?: AbortSignal) => Promise<void>;
};

/** Questions are mostly about these days, so they are there first. */
const NEWEST_DAYS = 31;

/** A writer's transaction may hold a file for a moment. */
const LOCK_WAIT_MS = 15_000;

/** Ends when the newest days are there. A failure ends the import; what was written before it stays. */
export async function beginImport(
  db: LocalDb,
  connectorDbPaths: readonly string[],
  owner: ImportOwner,
): Promise<BegunImport> {
  const files = connectorDbPaths.filter((file) => existsSync(file));
  const sources = files.map(
    (file) => new DatabaseSync(file, { readOnly: true, timeout: LOCK_WAIT_MS }),
  );
  const close = () => {
    for (const source of sources) source.close();
  };
  try {
    const imports: TableDays[] = [];
    const details: ConnectorImportResult['details'] = [];
    const missingDays: object[] = [];
    for (const [place, source] of sources.entries()) {
      for (const table of SYNCED_TABLES.filter((name) => hasTable(source, name))) {
        const { result, days } = await planTable(db, source, table, owner);
        details.push({ file: path.basename(files[place] ?? ''), ...result });
        if (days) imports.push(days);
      }
      if (hasTable(source, 'missing_days')) {
        missingDays.push(...source.prepare('select * from missing_days').all());
      }
    }
    const newest = isoDaysAgo(NEWEST_DAYS);
    for (const days of imports) await days.bring((day) => day >= newest || day === '');
    await importMissingDays(db, missingDays, owner);
    return {
      rows: sumOf(details.map(({ rows }) => rows)),
      tables: details.filter(({ rows }) => rows > 0).length,
      details,
      finish: async (signal) => {
        try {
          for (const days of imports) await days.bring(() => true, signal);
        } finally {
          close();
        }
      },
    };
  } catch (error) {
    close();
    throw error;
  }
}

/** Those that a later sync could read aren't missing any more. */
async function importMissingDays(
  db: LocalDb,
  missing: readonly object[],
  { userId }: ImportOwner,
): Promise<void> {
  const parameters = [userId, JSON.stringify(missing)];
  const incoming = 'select * from json_populate_recordset(null::public.missing_days, $2::json)';
  await db.query(
    `delete from public.missing_days old where user_id = $1 and not exists (
       select 1 from (${incoming}) new where (new.source_table, new.app_id, new.metric_date)
         = (old.source_table, old.app_id, old.metric_date))`,
    parameters,
  );
  await db.query(
    `insert into public.missing_days (user_id, source_table, app_id, metric_date)
     select $1, source_table, app_id, metric_date from (${incoming}) new on conflict do nothing`,
    parameters,
  );
}
