/**
 * Each file of the store notes when the rows of a day were last written, and how many there are: nobody need
 * read them to learn what is new, or to count them. Triggers do it, whoever writes.
 */

import type { DatabaseSync } from 'node:sqlite';
import { storedDay, WRITTEN_DAYS } from '#common/datasets.ts';
import type { DayWindow } from '#common/days.ts';
import { quoted, tableColumns } from './columns.ts';

/** A stamp never comes back, also not with an older copy of the file. */
const TABLE = `
CREATE TABLE IF NOT EXISTS ${WRITTEN_DAYS} (
  source_table TEXT NOT NULL,
  day TEXT NOT NULL,
  stamp INTEGER NOT NULL,
  row_count INTEGER NOT NULL,
  PRIMARY KEY (source_table, day)
) WITHOUT ROWID`;

/** What the store keeps for itself. */
const OWN_TABLES = [WRITTEN_DAYS, 'local_meta', 'missing_days', 'read_reports'];

/** Those that hold the user's data. */
export function listDataTables(db: DatabaseSync): string[] {
  const tables = db
    .prepare(
      `SELECT name FROM sqlite_master
       WHERE type = 'table' AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\'
         AND name NOT IN (SELECT value FROM json_each(?)) ORDER BY name`,
    )
    .all(JSON.stringify(OWN_TABLES));
  return tables.map(({ name }) => String(name));
}

export const listUnwatchedTables = (db: DatabaseSync): string[] =>
  listDataTables(db).filter((table) => !isWatched(db, table));

/** From now on, for every table that isn't watched yet; within the caller's transaction. */
export function watchWrittenDays(db: DatabaseSync): void {
  db.exec(TABLE);
  for (const table of listUnwatchedTables(db)) watch(db, table);
}

/** Null for a table that nobody watches yet. */
export function countWrittenRows(db: DatabaseSync, table: string): number | null {
  if (!isWatched(db, table)) return null;
  const sum = `SELECT sum(row_count) AS "rows" FROM ${WRITTEN_DAYS} WHERE source_table = ?`;
  return Number(db.prepare(sum).get(table)?.rows ?? 0);
}

/**
 * Writes rows of these days, of tables that are watched. The days are counted afterwards, which takes a
 * fraction of what the triggers would. Within the caller's transaction.
 */
export function writeDays(
  db: DatabaseSync,
  tables: readonly string[],
  { from, to }: DayWindow,
  write: () => void,
): void {
  for (const table of tables) {
    for (const event of EVENTS) db.exec(`DROP TRIGGER ${quoted(triggerOf(table, event))}`);
  }
  write();
  for (const table of tables) {
    const days = { table, from, to };
    // Days that have lost their rows were written, too.
    db.prepare(
      `UPDATE ${WRITTEN_DAYS} SET stamp = random(), row_count = 0
       WHERE source_table = :table AND day BETWEEN :from AND :to`,
    ).run(days);
    db.prepare(
      `INSERT OR REPLACE INTO ${WRITTEN_DAYS}
       SELECT :table, metric_date, random(), count(*) FROM ${quoted(table)}
       WHERE metric_date BETWEEN :from AND :to GROUP BY metric_date`,
    ).run(days);
    createTriggers(db, table);
  }
}

const EVENTS = ['insert', 'update', 'delete'] as const;

const triggerOf = (table: string, event: string) => `${table}_after_${event}`;

const isWatched = (db: DatabaseSync, table: string): boolean =>
  db
    .prepare("SELECT 1 FROM sqlite_master WHERE type = 'trigger' AND name = ?")
    .get(triggerOf(table, 'delete')) !== undefined;

function watch(db: DatabaseSync, table: string): void {
  db.prepare(`DELETE FROM ${WRITTEN_DAYS} WHERE source_table = ?`).run(table);
  db.prepare(
    `INSERT INTO ${WRITTEN_DAYS}
     SELECT ?, ${storedDay(tableColumns(db, table))} AS day, random(), count(*)
     FROM ${quoted(table)} GROUP BY day`,
  ).run(table);
  createTriggers(db, table);
}

function createTriggers(db: DatabaseSync, table: string): void {
  const columns = tableColumns(db, table);
  const name = `'${table.replaceAll("'", "''")}'`;
  // An UPDATE would take five times as long.
  const count = (row: 'new.' | 'old.', change: 1 | -1) => `
    INSERT INTO ${WRITTEN_DAYS} VALUES (${name}, ${storedDay(columns, row)}, random(), ${change})
    ON CONFLICT DO UPDATE SET stamp = excluded.stamp, row_count = row_count + (${change});`;
  const steps = {
    insert: count('new.', 1),
    update: count('old.', -1) + count('new.', 1),
    delete: count('old.', -1),
  };
  for (const event of EVENTS) {
    db.exec(
      `CREATE TRIGGER ${quoted(triggerOf(table, event))} AFTER ${event} ON ${quoted(table)}
       BEGIN ${steps[event]} END`,
    );
  }
}
