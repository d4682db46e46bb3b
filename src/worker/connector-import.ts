/**
 * Copies the figures that local syncs keep in SQLite files into the agent's own database, where its
 * services look for them. The copy follows its source: a row that a correction took away goes here too.
 */

import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setImmediate } from 'node:timers/promises';
import { LOCAL_DATASETS } from '#common/datasets.ts';
import type { LocalDb } from '#server/database/connection.ts';
import { type ColumnInfo, describeTable } from './table-description.ts';

const SYNCED_TABLES = LOCAL_DATASETS.flatMap(({ tables }) => Object.keys(tables));

/**
 * Tables that the services know by another name. They hold the projects that a sync still reaches and no
 * others, so the copy lets go of every row that its source lacks.
 */
const WHOLE_COPIES = new Map([
  ['revenuecat_overview_metrics', 'revenuecat_overview_snapshots'],
  ['revenuecat_chart_points', 'revenuecat_chart_daily_metrics'],
]);

export type TableImportResult = {
  table: string;
  rows: number;
  /** Why the table was left alone. */
  skipped?: string;
};

export type ConnectorImportResult = {
  rows: number;
  /** How many tables brought rows. */
  tables: number;
  details: (TableImportResult & { file: string })[];
};

type ImportOwner = { userId: string; email: string };

type SourceRow = Record<string, unknown>;

/** A statement takes whole days, and further ones until it has so many rows. */
const BATCH = 500;

/** A writer's transaction may hold a file for a moment. */
const LOCK_WAIT_MS = 15_000;

/** A failure ends the import; what was written before it stays. */
export async function importConnector(
  db: LocalDb,
  connectorDbPaths: readonly string[],
  owner: ImportOwner,
): Promise<ConnectorImportResult> {
  const details: ConnectorImportResult['details'] = [];
  const missingDays: SourceRow[] = [];
  for (const file of connectorDbPaths.filter((each) => existsSync(each))) {
    const source = new DatabaseSync(file, { readOnly: true, timeout: LOCK_WAIT_MS });
    try {
      for (const table of SYNCED_TABLES.filter((name) => hasTable(source, name))) {
        const copy = WHOLE_COPIES.get(table);
        const rows = rowsByDay(source, table);
        const result = await importConnectorRows(db, copy ?? table, rows, owner, Boolean(copy));
        details.push({ file: path.basename(file), ...result });
      }
      if (hasTable(source, 'missing_days')) {
        missingDays.push(...source.prepare('select * from missing_days').all());
      }
    } finally {
      source.close();
    }
  }
  await importMissingDays(db, missingDays, owner);
  return {
    rows: details.reduce((sum, { rows }) => sum + rows, 0),
    tables: details.filter(({ rows }) => rows > 0).length,
    details,
  };
}

const hasTable = (source: DatabaseSync, table: string): boolean =>
  source.prepare("select 1 from sqlite_master where type = 'table' and name = ?").get(table) !==
  undefined;

/** Those that a later sync could read aren't missing any more. */
async function importMissingDays(
  db: LocalDb,
  missing: readonly SourceRow[],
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

function rowsByDay(source: DatabaseSync, table: string): Iterable<SourceRow> {
  const columns = source.prepare(`select name from pragma_table_info('${table}')`).all();
  // When a figure was read changes with each sync, and nobody here asks for it.
  const names = columns.map(({ name }) => String(name)).filter((name) => name !== 'last_synced_at');
  const order = names.includes('metric_date') ? 'order by metric_date' : '';
  return source.prepare(`select ${names.join(', ')} from ${table} ${order}`).iterate();
}

/**
 * Rows of one day must follow each other, the days in their order. Of a whole copy also the days go that
 * lie before or after those of the source.
 */
export async function importConnectorRows(
  db: Pick<LocalDb, 'query'>,
  table: string,
  sourceRows: Iterable<SourceRow>,
  owner: ImportOwner,
  isWhole = false,
): Promise<TableImportResult> {
  const written = await writtenStatements(db, table, owner);
  let plan: ImportPlan | string | null = null;
  let lastDay: unknown = isWhole ? '-infinity' : null;
  let rows = 0;
  for (const batch of batchesOf(sourceRows, isWhole)) {
    plan ??= await planImport(db, table, Object.keys(batch[0] ?? {}), { owner, isWhole });
    if (typeof plan === 'string') return { table, rows: 0, skipped: plan };
    // Some tables know their owner by the e-mail address, which may change.
    const digest = digestOf([plan.sql, owner.email, lastDay, batch]);
    let count = written.take(digest);
    if (count === null) {
      const records = plan.recordsOf(batch);
      const parameters = [JSON.stringify(records), ...(plan.followsDays ? [lastDay] : [])];
      count = records.length;
      await written.forgetRest();
      await db.query(plan.sql, parameters);
      await written.add(digest, count);
    }
    // An embedded database answers without ever going back to the event loop: others must get there too.
    await setImmediate();
    lastDay = batch.at(-1)?.metric_date;
    rows += count;
  }
  await written.forgetRest();
  if (isWhole && (!plan || plan.followsDays)) {
    const later = plan ? 'and metric_date > $2' : '';
    await db.query(`delete from public."${table}" where owner_email = $1 ${later}`, [
      owner.email,
      ...(plan ? [lastDay] : []),
    ]);
  }
  return { table, rows };
}

/**
 * Most figures are those of the last import. As long as the statements are the same from the first one
 * on, they needn't run again; after the first difference all do, since each builds on the one before.
 */
async function writtenStatements(
  db: Pick<LocalDb, 'query'>,
  table: string,
  { userId }: ImportOwner,
) {
  const { rows: known } = await db.query<{ digest: string; rows: number }>(
    `select digest, rows from public.imported_figures
     where user_id = $1 and source_table = $2 order by position`,
    [userId, table],
  );
  let position = 0;
  return {
    /** How many rows the next statement wrote, or null when it was another one. */
    take(digest: string): number | null {
      const next = known[position];
      if (next?.digest !== digest) return null;
      position += 1;
      return next.rows;
    },
    async forgetRest(): Promise<void> {
      if (known.length <= position) return;
      known.length = position;
      await db.query(
        `delete from public.imported_figures
         where user_id = $1 and source_table = $2 and position >= $3`,
        [userId, table, position],
      );
    },
    async add(digest: string, rows: number): Promise<void> {
      await db.query(
        `insert into public.imported_figures (user_id, source_table, position, digest, rows)
         values ($1, $2, $3, $4, $5)`,
        [userId, table, position, digest, rows],
      );
      position += 1;
    },
  };
}

const digestOf = (value: unknown) =>
  createHash('sha256').update(JSON.stringify(value)).digest('base64');

function* batchesOf(rows: Iterable<SourceRow>, isWhole: boolean): Iterable<SourceRow[]> {
  let batch: SourceRow[] = [];
  for (const row of rows) {
    const day = row.metric_date;
    // What a whole copy lacks is only known when all rows without days are together.
    const isNewDay = (day === undefined && !isWhole) || day !== batch.at(-1)?.metric_date;
    if (batch.length >= BATCH && isNewDay) {
      yield batch;
      batch = [];
    }
    batch.push(row);
  }
  if (batch.length > 0) yield batch;
}

type ImportPlan = {
  sql: string;
  /** Whether the statement's second parameter is the last day before its own rows. */
  followsDays: boolean;
  recordsOf: (batch: readonly SourceRow[]) => SourceRow[];
};

/** The reason in words when the table can't take the rows. */
async function planImport(
  db: Pick<LocalDb, 'query'>,
  table: string,
  sourceColumns: readonly string[],
  { owner, isWhole }: { owner: ImportOwner; isWhole: boolean },
): Promise<ImportPlan | string> {
  const description = await describeTable(db, table);
  if (!description) return 'table not in local schema';
  const columns = [...description.columns.values()];
  const ownerValues: SourceRow = { user_id: owner.userId, owner_email: owner.email };
  const isWritable = (name: string) =>
    Object.hasOwn(ownerValues, name) || (name !== 'id' && sourceColumns.includes(name));

  const key = description.uniqueKeys.find((names) => names.every(isWritable));
  if (!key) return 'no unique key covered by the connector columns';

  const written = columns.filter(
    ({ name, notNull, hasDefault }) => isWritable(name) || (notNull && !hasDefault),
  );
  const converters = written.map((column) => [column.name, converterOf(column)] as const);
  const recordOf = (row: SourceRow) => {
    const record: SourceRow = {};
    for (const [name, convert] of converters)
      record[name] = convert(ownerValues[name] ?? row[name]);
    return record;
  };
  const followsDays = key.includes('metric_date');
  return {
    sql: importSql(table, { key, columns: written.map(({ name }) => name), followsDays, isWhole }),
    followsDays,
    recordsOf: (batch) => {
      const byKey = new Map<string, SourceRow>();
      for (const record of batch.map(recordOf)) {
        byKey.set(JSON.stringify(key.map((name) => record[name])), record);
      }
      return [...byKey.values()];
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
    columns,
    followsDays,
    isWhole,
  }: { key: string[]; columns: string[]; followsDays: boolean; isWhole: boolean },
): string {
  const list = (names: readonly string[], prefix = '') =>
    names.map((name) => `${prefix}"${name}"`).join(', ');
  const values = columns.filter((name) => !key.includes(name));
  const assignments = values.map((name) => `"${name}" = excluded."${name}"`).join(', ');
  const isOwner = columns
    .filter((name) => name === 'user_id' || name === 'owner_email')
    .map((name) => `old."${name}" = (select "${name}" from incoming limit 1) and`);
  const itsDays = `old.metric_date > coalesce($2::date, (select min(metric_date) from incoming) - 1)
      and old.metric_date <= (select max(metric_date) from incoming) and`;
  const removal = `, removed as (
    delete from public."${table}" old
    where ${isOwner.join(' ')} ${followsDays ? itsDays : ''}
      (${list(key, 'old.')}) not in (select ${list(key)} from incoming)
  )`;
  return `
    with incoming as materialized (
      select ${list(columns)} from json_populate_recordset(null::public."${table}", $1::json)
    )${followsDays || isWhole ? removal : ''}
    insert into public."${table}" as old (${list(columns)})
    select ${list(columns)} from incoming
    on conflict (${list(key)}) ${
      values.length === 0
        ? 'do nothing'
        : `do update set ${assignments}
           where (${list(values, 'old.')}) is distinct from (${list(values, 'excluded.')})`
    }`;
}

/** From SQLite's few types to the column's own; the database reads the rest by itself. */
function converterOf({ dataType, notNull }: ColumnInfo): (value: unknown) => unknown {
  const empty = notNull ? emptyValue(dataType) : null;
  if (dataType === 'boolean') {
    return (value) => (typeof value === 'number' ? value !== 0 : (value ?? empty));
  }
  if (/^jsonb?$/.test(dataType)) {
    return (value) => (typeof value === 'string' ? parsed(value) : (value ?? empty));
  }
  return (value) => value ?? empty;
}

/** For columns that want a value where the source has none. */
function emptyValue(dataType: string): unknown {
  if (/int|numeric|double|real/.test(dataType)) return 0;
  if (dataType === 'boolean') return false;
  if (/^jsonb?$/.test(dataType)) return {};
  return dataType === 'ARRAY' ? [] : '';
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
