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

/** `information_schema` has the same, but takes ten times as long, and each start asks for a dozen tables. */
const COLUMNS_SQL = `
  select attname::text as "name", typname::text as "typeName",
         case typcategory when 'A' then 'ARRAY' else format_type(atttypid, null) end as "dataType",
         attnotnull as "notNull", atthasdef as "hasDefault"
  from pg_attribute join pg_type on pg_type.oid = atttypid
  where attrelid = to_regclass('public.' || quote_ident($1)) and attnum > 0 and not attisdropped
  order by attnum`;

const UNIQUE_KEYS_SQL = `
  select (
    select array_agg(attname::text order by array_position(indkey::int2[], attnum))
    from pg_attribute where attrelid = indrelid and attnum = any(indkey)
  ) as columns
  from pg_index
  where indrelid = to_regclass('public.' || quote_ident($1))
    and indisunique and indpred is null and indexprs is null
  order by indnkeyatts, indexrelid`;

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
