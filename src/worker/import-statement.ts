/** The statement that writes rows of the store into a table here, whatever the two have in common. */

import { createHash } from 'node:crypto';
import type { LocalDb } from '#server/database/connection.ts';
import { type ColumnInfo, describeTable } from './table-description.ts';

export type ImportPlan = {
  /** Its parameters are those of `MARK_SQL`, and the records. */
  sql: string;
  /** Changes when the same rows would be written otherwise. */
  way: string;
  /** What the store's own SQL makes of a row: the JSON that the statement takes. */
  record: string;
  /** Removes the owner's rows of all other days between those two, or wherever they lie. */
  removeOthers: (
    days: readonly string[],
    ends: { from: string | undefined; to: string | undefined } | null,
  ) => Promise<void>;
};

type Owner = { userId: string; email: string };

/** Takes note that a table's days are here. */
export const MARK_SQL = `
  insert into public.imported_days (user_id, target, day, stamp, digest)
  select $1::uuid, $2::text, day, stamp, digest
  from json_to_recordset($3::json) as marks (day text, stamp text, digest text)
  on conflict (user_id, target, day) do update
    set stamp = excluded.stamp, digest = excluded.digest`;

/** The reason in words when the table can't take the rows. */
export async function planImport(
  db: Pick<LocalDb, 'query'>,
  table: string,
  sourceColumns: readonly string[],
  { owner, isWhole }: { owner: Owner; isWhole: boolean },
): Promise<ImportPlan | string> {
  const description = await describeTable(db, table);
  if (!description) return 'table not in local schema';
  const columns = [...description.columns.values()];
  const ownerValues: Record<string, string | undefined> = {
    user_id: owner.userId,
    owner_email: owner.email,
  };
  const isWritable = (name: string) =>
    Object.hasOwn(ownerValues, name) || (name !== 'id' && sourceColumns.includes(name));

  const key = description.uniqueKeys.find((names) => names.every(isWritable));
  if (!key) return 'no unique key covered by the connector columns';

  const written = columns.filter(
    ({ name, notNull, hasDefault }) => isWritable(name) || (notNull && !hasDefault),
  );
  // By their places: the names would take two thirds of the text.
  const record = written.map((column, place) => {
    const given = ownerValues[column.name];
    return `'${place}', ${given ? quoted(given) : jsonValue(column, sourceColumns)}`;
  });
  const followsDays = key.includes('metric_date');
  const names = written.map(({ name }) => name);
  const sql = importSql(table, { key, written, followsDays, isWhole });
  const owners = names.filter((name) => Object.hasOwn(ownerValues, name));
  const isOwned = owners.map((name, place) => `"${name}" = $${place + 1}`).join(' and ');
  const owned = owners.map((name) => ownerValues[name]);
  return {
    sql,
    record: `json_object(${record.join(', ')})`,
    // Some tables know their owner by the e-mail address, which may change.
    way: createHash('sha256')
      .update(sql + owner.email)
      .digest('base64')
      .slice(0, 12),
    removeOthers: async (days, ends) => {
      if (!followsDays) {
        if (!isWhole || days.length > 0) return;
        await db.query(`delete from public."${table}" where ${isOwned}`, owned);
        return;
      }
      const { from = '', to = '' } = ends ?? { from: '-infinity', to: 'infinity' };
      if (!from || !to) return;
      const [first, last, all] = [1, 2, 3].map((place) => `$${owners.length + place}`);
      await db.query(
        `delete from public."${table}" where ${isOwned} and metric_date between ${first} and ${last}
           and metric_date <> all(${all}::date[])`,
        [...owned, from, to, days],
      );
    },
  };
}

/**
 * One statement, so that readers see a day as it was or as it is. Rows that are the same already stay
 * untouched: nothing clears away the space of replaced rows in an embedded database.
 */
function importSql(
  table: string,
  {
    key,
    written,
    followsDays,
    isWhole,
  }: { key: string[]; written: ColumnInfo[]; followsDays: boolean; isWhole: boolean },
): string {
  const list = (names: readonly string[], prefix = '') =>
    names.map((name) => `${prefix}"${name}"`).join(', ');
  const columns = written.map(({ name }) => name);
  const types = written.map(({ typeName }, place) => `"${place}" ${typeName}`);
  const values = columns.filter((name) => !key.includes(name));
  const assignments = values.map((name) => `"${name}" = excluded."${name}"`).join(', ');
  const isOwner = columns
    .filter((name) => name === 'user_id' || name === 'owner_email')
    .map((name) => `old."${name}" = (select "${name}" from incoming limit 1) and`);
  // With the ends an index finds them.
  const itsDays = `old.metric_date >= (select min(metric_date) from incoming)
      and old.metric_date <= (select max(metric_date) from incoming)
      and old.metric_date in (select metric_date from incoming) and`;
  const removal = `, removed as (
    delete from public."${table}" old
    where ${isOwner.join(' ')} ${followsDays ? itsDays : ''}
      (${list(key, 'old.')}) not in (select ${list(key)} from incoming)
  )`;
  return `
    with incoming as materialized (
      select distinct on (${list(key)}) ${list(columns)}
      from rows from (json_to_recordset($4::json) as (${types.join(', ')}))
        with ordinality as given (${list(columns)}, ordinality)
      order by ${list(key)}, ordinality desc
    ), marked as (${MARK_SQL})${followsDays || isWhole ? removal : ''}
    insert into public."${table}" as old (${list(columns)})
    select ${list(columns)} from incoming
    on conflict (${list(key)}) ${
      values.length === 0
        ? 'do nothing'
        : `do update set ${assignments}
           where (${list(values, 'old.')}) is distinct from (${list(values, 'excluded.')})`
    }`;
}

const quoted = (text: string) => `'${text.replaceAll("'", "''")}'`;

/** From SQLite's few types to the column's own; the database reads the rest by itself. */
function jsonValue({ name, dataType, notNull }: ColumnInfo, known: readonly string[]): string {
  const empty = notNull ? emptyValue(dataType) : 'null';
  if (!known.includes(name)) return empty;
  const value = notNull ? `coalesce(${name}, ${empty})` : name;
  if (dataType === 'boolean') return `${value} <> 0`;
  if (isJson(dataType)) return `json(iif(json_valid(${value}), ${value}, json_quote(${value})))`;
  if (!isNumber(dataType)) return value;
  // A column of integers doesn't take 12.0.
  const whole = `cast(${name} as integer)`;
  return `iif(typeof(${name}) = 'real' and ${name} = ${whole}, ${whole}, ${value})`;
}

const isJson = (dataType: string) => /^jsonb?$/.test(dataType);
const isNumber = (dataType: string) => /int|numeric|double|real/.test(dataType);

/** For columns that want a value where the source has none. */
function emptyValue(dataType: string): string {
  if (isNumber(dataType) || dataType === 'boolean') return '0';
  if (isJson(dataType)) return "json('{}')";
  return dataType === 'ARRAY' ? "json('[]')" : "''";
}
