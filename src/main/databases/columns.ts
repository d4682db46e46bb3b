/** The tables of the stored files, which earlier versions may have made with fewer columns. */

import { DatabaseSync } from 'node:sqlite';

/**
 * Makes the tables of a script. One that is there already gains the columns that it lacks: a new column is
 * written into the script and nowhere else. `fill` has what such a column begins with, by "table.column", in the
 * order in which it is run.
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
    const tables = wanted.prepare("SELECT name FROM sqlite_schema WHERE type = 'table'").all();
    for (const { name } of tables) {
      const table = String(name);
      const present = tableColumns(db, table);
      if (present.length === 0) continue;
      for (const column of columnsOf(wanted, table)) {
        if (present.includes(column.name)) continue;
        db.exec(`ALTER TABLE ${quoted(table)} ADD COLUMN ${definitionOf(column)}`);
        added.add(`${table}.${column.name}`);
      }
    }
  } finally {
    wanted.close();
  }
  db.exec(script);
  for (const [column, statement] of Object.entries(fill)) if (added.has(column)) db.exec(statement);
}

type Column = { name: string; type: string; notnull: number; dflt_value: string | null };

const columnsOf = (db: DatabaseSync, table: string, schema = 'main') =>
  db.prepare(`PRAGMA ${schema}.table_info(${quoted(table)})`).all() as Column[];

/** Rows that are there already have nothing where nothing stands by default. */
const definitionOf = ({ name, type, notnull, dflt_value: usual }: Column) =>
  `${quoted(name)} ${type}${usual === null ? '' : `${notnull ? ' NOT NULL' : ''} DEFAULT ${usual}`}`;

export const tableColumns = (db: DatabaseSync, table: string, schema?: string): string[] =>
  columnsOf(db, table, schema).map(({ name }) => name);

export const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`;
