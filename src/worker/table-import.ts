/** Brings the days of one table that aren't here as they are in the store. */

import { createHash } from 'node:crypto';
import type { DatabaseSync } from 'node:sqlite';
import { setImmediate } from 'node:timers/promises';
import { storedDay, WRITTEN_DAYS } from '#common/datasets.ts';
import { isoDaysAgo } from '#common/days.ts';
import { sumOf } from '#common/figures.ts';
import type { LocalDb } from '#server/database/connection.ts';
import { type ImportPlan, MARK_SQL, planImport } from './import-statement.ts';

/**
 * Tables that the services know by another name. They hold the projects that a sync still reaches and no
 * others, so the copy lets go of every row that its source lacks.
 */
const WHOLE_COPIES = new Map([
  ['revenuecat_overview_metrics', 'revenuecat_overview_snapshots'],
  ['revenuecat_chart_points', 'revenuecat_chart_daily_metrics'],
]);

/** The largest table, of which nobody here asks for more than 90 days. */
const SHORT_HISTORY = new Map([['apple_ads_search_term_daily_metrics', 91]]);

/** A statement takes whole days, and further ones until it has so many rows. */
const BATCH = 500;

export type ImportOwner = { userId: string; email: string };

export type TableImportResult = {
  table: string;
  /** Also those that were here already. */
  rows: number;
  /** Why the table was left alone. */
  skipped?: string;
};

export type TableDays = {
  /** Those that aren't here yet, the newest first. */
  bring: (isWanted: (day: string) => boolean, signal?: AbortSignal) => Promise<void>;
};

export const hasTable = (source: DatabaseSync, table: string): boolean =>
  source.prepare("select 1 from sqlite_master where type = 'table' and name = ?").get(table) !==
  undefined;

export async function planTable(
  db: LocalDb,
  source: DatabaseSync,
  table: string,
  owner: ImportOwner,
): Promise<{ result: TableImportResult; days: TableDays | null }> {
  const copy = WHOLE_COPIES.get(table);
  const target = copy ?? table;
  const described = source.prepare(`select name from pragma_table_info('${table}')`).all();
  // When a figure was read changes with each sync, and nobody here asks for it.
  const columns = described
    .map(({ name }) => String(name))
    .filter((name) => name !== 'last_synced_at');
  const plan = await planImport(db, target, columns, { owner, isWhole: Boolean(copy) });
  if (typeof plan === 'string') {
    return { result: { table: target, rows: 0, skipped: plan }, days: null };
  }
  const history = SHORT_HISTORY.get(table);
  const first = history ? isoDaysAgo(history) : '';
  const days = daysOf(source, table, storedDay(columns)).filter(({ day }) => day >= first);
  const followed = { table, target, columns, plan, days, isAlone: Boolean(copy ?? history) };
  return {
    result: { table: target, rows: sumOf(days.map(({ rows }) => rows)) },
    days: await followDays(db, source, owner, followed),
  };
}

type Followed = {
  table: string;
  /** The table's name here. */
  target: string;
  columns: readonly string[];
  plan: ImportPlan;
  /** Those of the source, the newest first. */
  days: readonly SourceDay[];
  /** Whether the copy holds no days before or after them. */
  isAlone: boolean;
};

async function followDays(
  db: LocalDb,
  source: DatabaseSync,
  { userId }: ImportOwner,
  { table, target, columns, plan, days, isAlone }: Followed,
): Promise<TableDays> {
  const known = await knownDays(db, target, userId);
  const stampOf = ({ stamp }: SourceDay) => stamp && `${stamp} ${plan.way}`;
  let waiting = days.filter((one) => !one.stamp || known.get(one.day)?.stamp !== stampOf(one));
  const gone = new Set(known.keys()).difference(new Set(days.map(({ day }) => day)));
  let mayHaveOthers = known.size === 0 || gone.size > 0;

  async function removeOthers(): Promise<void> {
    const ends = isAlone ? null : { from: days.at(-1)?.day, to: days[0]?.day };
    await plan.removeOthers(
      days.map(({ day }) => day),
      ends,
    );
    await db.query(
      'delete from public.imported_days where user_id = $1 and target = $2 and day = any($3)',
      [userId, target, [...gone]],
    );
    mayHaveOthers = false;
  }

  const dayOfRow = storedDay(columns);
  // As text from the start: as objects the rows of one day would take a hundred megabytes.
  const select = source.prepare(
    `select ${dayOfRow} as day, json_group_array(${plan.record}) as records
     from ${table} where ${dayOfRow} in (select value from json_each(?)) group by 1`,
  );
  async function bringBatch(batch: readonly SourceDay[]): Promise<void> {
    const found = select.all(JSON.stringify(batch.map(({ day }) => day)));
    const records = new Map(found.map((one) => [one.day, String(one.records)]));
    const recordsOf = ({ day }: Pick<SourceDay, 'day'>) => records.get(day) ?? '[]';
    const marks = batch.map((one) => {
      return { day: one.day, stamp: stampOf(one), digest: digestOf(plan.way, recordsOf(one)) };
    });
    // A sync writes its days again, and most are as they were.
    const changed = marks.filter(({ day, digest }) => known.get(day)?.digest !== digest);
    const marked = [userId, target, JSON.stringify(marks)];
    // With dozens of apps a day takes half a second, and pages of the window are asked for meanwhile.
    if (changed.length === 0) await db.queryLater(MARK_SQL, marked);
    else await db.queryLater(plan.sql, [...marked, joined(changed.map(recordsOf))]);
  }

  return {
    bring: async (isWanted, signal) => {
      if (mayHaveOthers) await removeOthers();
      const wanted = waiting.filter(({ day }) => isWanted(day));
      waiting = waiting.filter(({ day }) => !isWanted(day));
      for (const batch of batchesOf(wanted)) {
        if (signal?.aborted) return;
        await bringBatch(batch);
        // An embedded database answers without ever going back to the event loop: others must get there too.
        await setImmediate();
      }
    },
  };
}

const digestOf = (way: string, records: string) =>
  createHash('sha256').update(way).update(records).digest('base64');

/** Several lists as one. One alone needs no copy, which may take megabytes. */
function joined(lists: readonly string[]): string {
  const [only, ...others] = lists.filter((list) => list !== '[]');
  if (!only) return '[]';
  if (others.length === 0) return only;
  return `[${[only, ...others].map((list) => list.slice(1, -1)).join()}]`;
}

/** `stamp` changes when somebody writes rows of the day; null where the file doesn't tell. */
type SourceDay = { day: string; stamp: string | null; rows: number };

/** Those that have rows, the newest first. */
function daysOf(source: DatabaseSync, table: string, dayOfRow: string): SourceDay[] {
  const isNoted =
    hasTable(source, WRITTEN_DAYS) &&
    source
      .prepare("select 1 from sqlite_master where type = 'trigger' and tbl_name = ?")
      .get(table) !== undefined;
  const days = isNoted
    ? source
        .prepare(
          `select day, cast(stamp as text) as stamp, row_count as "rows" from ${WRITTEN_DAYS}
           where source_table = ? and row_count > 0 order by day desc`,
        )
        .all(table)
    : source
        .prepare(
          `select ${dayOfRow} as day, null as stamp, count(*) as "rows" from ${table}
           group by 1 order by 1 desc`,
        )
        .all();
  return days as SourceDay[];
}

function* batchesOf(days: readonly SourceDay[]): Iterable<SourceDay[]> {
  let batch: SourceDay[] = [];
  let rows = 0;
  for (const day of days) {
    batch.push(day);
    rows += day.rows;
    if (rows < BATCH) continue;
    yield batch;
    batch = [];
    rows = 0;
  }
  if (batch.length > 0) yield batch;
}

/** One that is here already. */
type KnownDay = { day: string; stamp: string | null; digest: string };

async function knownDays(
  db: LocalDb,
  target: string,
  userId: string,
): Promise<Map<string, KnownDay>> {
  const { rows } = await db.query<KnownDay>(
    'select day, stamp, digest from public.imported_days where user_id = $1 and target = $2',
    [userId, target],
  );
  return new Map(rows.map((row) => [row.day, row]));
}
