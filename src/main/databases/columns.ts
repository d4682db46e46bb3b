/** Looking at and adding the columns of stored tables. */

import type { DatabaseSync } from 'node:sqlite';

export function ensureColumn(
  db: DatabaseSync,
  table: string,
  column: string,
  definition: string,
): void {
  if (tableColumns(db, table).includes(column)) return;
  db.exec(`ALTER TABLE ${quoted(table)} ADD COLUMN ${quoted(column)} ${definition}`);
}

export function tableColumns(db: DatabaseSync, table: string, schema = 'main'): string[] {
  const columns = db.prepare(`PRAGMA ${schema}.table_info(${quoted(table)})`).all();
  return columns.map((column) => String(column.name));
}

export const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`;
