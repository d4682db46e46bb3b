/**
 * Days that a table lacks because they could not be read. A day without a row may also have had no
 * sales, so the store keeps them beside the figures: nobody may take them for zero.
 */

import type { DatabaseSync } from 'node:sqlite';
import type { DayWindow } from '#common/days.ts';
import type { MissingDays } from '#common/missing-days.ts';
import { inTransaction } from '#main/databases/connector-store.ts';
import type { StoreReader } from '#main/databases/store-reader.ts';

const TABLE = `
CREATE TABLE IF NOT EXISTS missing_days (
  source_table TEXT NOT NULL,
  app_id TEXT NOT NULL,
  metric_date TEXT NOT NULL,
  PRIMARY KEY (source_table, app_id, metric_date)
)`;

type Figures = {
  table: string;
  /** What lacks the days, where the table also holds figures of other reports. */
  name?: string;
  appColumn: 'app_apple_id' | 'package_name';
  /** Null on days that the table knows other things of. */
  measure?: string;
};

/** An empty app id stands for all apps: their figures come in one report. */
export type MissingDay = { appId: string; day: string };

/** Takes the place of what was noted from the day `from` on. A day of an earlier sync isn't missing. */
export function noteMissingDays(
  db: DatabaseSync,
  { table, name = table, appColumn, measure = 'metric_date' }: Figures,
  from: string,
  missing: Iterable<MissingDay>,
): void {
  db.exec(TABLE);
  inTransaction(db, () => {
    db.prepare('DELETE FROM missing_days WHERE source_table = ? AND metric_date >= ?').run(
      name,
      from,
    );
    const insert = db.prepare(
      `INSERT INTO missing_days SELECT '${name}', :appId, :day WHERE NOT EXISTS (
         SELECT 1 FROM ${table}
         WHERE metric_date = :day AND :appId IN ('', ${appColumn}) AND ${measure} IS NOT NULL)
       ON CONFLICT DO NOTHING`,
    );
    for (const { appId, day } of missing) insert.run({ appId, day });
  });
}

/** Of those of the tables that lack any. An empty app id asks for all apps. */
export function readMissingDays(
  store: StoreReader,
  tables: readonly string[],
  { appId, days }: { appId: string; days: DayWindow | null },
): MissingDays[] {
  if (!days || !store.has('missing_days')) return [];
  return tables.flatMap((table) => {
    const rows = store.all<{ day: string }>(
      `SELECT DISTINCT metric_date AS day FROM missing_days
       WHERE source_table = :table AND (:appId = '' OR app_id IN ('', :appId))
         AND metric_date BETWEEN :from AND :to ORDER BY day`,
      { table, appId, ...days },
    );
    return rows.length > 0 ? [{ table, days: rows.map(({ day }) => day) }] : [];
  });
}
