/** What an import must know of a local table: imports write what source and table have in common. */

import type { Statements } from '#server/database/connection.ts';

export type ColumnInfo = {
  name: string;
  dataType: string;
  /** As statements call the type, also that of a list's elements. */
  typeName: string;
  notNull: boolean;
  hasDefault: boolean;
};

export type TableDescription = {
  columns: ReadonlyMap<string, ColumnInfo>;
  /** The columns of each unique index that covers all rows, the shortest first. */
  uniqueKeys: readonly string[][];
};

const COLUMNS_SQL = `
  select column_name::text as "name", data_type::text as "dataType",
         udt_name::text as "typeName",
         is_nullable = 'NO' as "notNull", column_default is not null as "hasDefault"
  from information_schema.columns
  where table_schema = 'public' and table_name = $1
  order by ordinal_position`;

const UNIQUE_KEYS_SQL = `
  select (
    select array_agg(a.attname::text order by k.position)
    from unnest(i.indkey::int2[]) with ordinality as k (number, position)
    join pg_attribute a on a.attrelid = i.indrelid and a.attnum = k.number
  ) as columns
  from pg_index i
  join pg_class t on t.oid = i.indrelid
  join pg_namespace n on n.oid = t.relnamespace
  where n.nspname = 'public' and t.relname = $1
    and i.indisunique and i.indpred is null and i.indexprs is null
  order by i.indnkeyatts, i.indexrelid`;

/** Null when there is no such table. */
export async function describeTable(
  db: Pick<Statements, 'query'>,
  table: string,
): Promise<TableDescription | null> {
  const columns = await db.query<ColumnInfo>(COLUMNS_SQL, [table]);
  if (columns.rows.length === 0) return null;
  const keys = await db.query<{ columns: string[] }>(UNIQUE_KEYS_SQL, [table]);
  return {
    columns: new Map(columns.rows.map((column) => [column.name, column])),
    uniqueKeys: keys.rows.map((key) => key.columns),
  };
}
