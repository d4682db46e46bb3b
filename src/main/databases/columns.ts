/** The tables of the stored files, which earlier versions may have made with fewer columns. */

import { DatabaseSync } from 'node:sqlite';

/**
 * Makes the tables of a script. One that is there already gains the columns that it lacks: a new column is
 * written into the script and nowhere else. `fill` has what such a column begins with, by "table.column", in the
 * order in which it is run. One that is `WITHOUT ROWID` by now gets its rows into the order of their keys.
 */
export function makeTables(
  db: DatabaseSync,
  script: string,
  fill: Readonly<Record<string, string>> = {},
): void {
  const added = new Set<string>();
  const wanted = new DatabaseSync(':memory:');
  try {
    wanted.exec(script);
    const tables = wanted.prepare("SELECT name, sql FROM sqlite_schema WHERE type = 'table'").all();
    for (const { name, sql } of tables) {
      const table = String(name);
      const present = tableColumns(db, table);
      if (present.length === 0) continue;
      for (const column of columnsOf(wanted, table)) {
        if (present.includes(column.name)) continue;
        if (addColumn(db, table, column)) added.add(`${table}.${column.name}`);
      }
      if (isSorted(wanted, table)) sortRows(db, table, String(sql));
    }
  } finally {
    wanted.close();
  }
  db.exec(script);
  for (const [column, statement] of Object.entries(fill)) if (added.has(column)) db.exec(statement);
}

/** False where another process has added it meanwhile. */
function addColumn(db: DatabaseSync, table: string, column: Column): boolean {
  try {
    db.exec(`ALTER TABLE ${quoted(table)} ADD COLUMN ${definitionOf(column)}`);
    return true;
  } catch (error) {
    if (!tableColumns(db, table).includes(column.name)) throw error;
    return false;
  }
}

type Column = {
  name: string;
  type: string;
  notnull: number;
  dflt_value: string | null;
  /** Its place in the primary key, 0 for none. */
  pk: number;
};

const isSorted = (db: DatabaseSync, table: string): boolean =>
  db
    .prepare("SELECT 1 FROM pragma_table_list WHERE schema = 'main' AND name = ? AND wr")
    .get(table) !== undefined;

function sortRows(db: DatabaseSync, table: string, definition: string): void {
  if (isSorted(db, table)) return;
  db.exec('BEGIN IMMEDIATE');
  try {
    // Another process may have done it meanwhile.
    if (!isSorted(db, table)) rebuild(db, table, definition);
    db.exec('COMMIT');
  } catch (error) {
    if (db.isTransaction) db.exec('ROLLBACK');
    throw error;
  }
}

function rebuild(db: DatabaseSync, table: string, definition: string): void {
  const unsorted = quoted(`unsorted ${table}`);
  const others = db
    .prepare(
      "SELECT sql FROM sqlite_schema WHERE tbl_name = ? AND type <> 'table' AND sql IS NOT NULL",
    )
    .all(table);
  db.exec(`ALTER TABLE ${quoted(table)} RENAME TO ${unsorted}; ${definition}`);
  const columns = columnsOf(db, table);
  const list = (some: readonly Column[], separator = ', ') =>
    some.map(({ name }) => quoted(name)).join(separator);
  const key = columns.filter(({ pk }) => pk > 0).sort((one, other) => one.pk - other.pk);
  const needed = key.filter((column) => column.dflt_value === null);
  // Nothing where something must stand gives way to what stands there by default.
  db.exec(`
    INSERT OR REPLACE INTO ${quoted(table)} (${list(columns)})
      SELECT ${list(columns)} FROM ${unsorted}
      WHERE ${list(needed, ' IS NOT NULL AND ')} IS NOT NULL ORDER BY ${list(key)};
    DROP TABLE ${unsorted};
    ${others.map(({ sql }) => sql).join(';')}`);
}

const columnsOf = (db: DatabaseSync, table: string, schema = 'main') =>
  db.prepare(`PRAGMA ${schema}.table_info(${quoted(table)})`).all() as Column[];

/** Rows that are there already have nothing where nothing stands by default. */
const definitionOf = ({ name, type, notnull, dflt_value: usual }: Column) =>
  `${quoted(name)} ${type}${usual === null ? '' : `${notnull ? ' NOT NULL' : ''} DEFAULT ${usual}`}`;

export const tableColumns = (db: DatabaseSync, table: string, schema?: string): string[] =>
  columnsOf(db, table, schema).map(({ name }) => name);

export const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`;
