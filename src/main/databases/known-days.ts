/** From which day to which a table of the connector store reaches. */

import type { DayWindow } from '#common/days.ts';
import { PLAY_INSTALLS } from '#common/google-play-figures.ts';
import type { StoreReader } from './store-reader.ts';

/** Other reports write rows of this table too: a day is known when one of these is told. */
const TOLD_BY: Readonly<Record<string, readonly string[]>> = {
  google_play_daily_metrics: PLAY_INSTALLS,
};

/**
 * Of the rows with these values, such as a `package_name`. Syncs store complete days only, so the newest
 * row is that of the newest complete day.
 */
export function knownDaysIn(
  store: StoreReader,
  table: string,
  of: Readonly<Record<string, string>> = {},
  toldBy: readonly string[] = TOLD_BY[table] ?? [],
): DayWindow | null {
  if (!store.has(table)) return null;
  const conditions = Object.keys(of).map((column) => `${column} = :${column}`);
  if (toldBy.length > 0) {
    conditions.push(`(${toldBy.map((column) => `${column} IS NOT NULL`).join(' OR ')})`);
  }
  const where = conditions.length > 0 ? `WHERE ${conditions.join(' AND ')}` : '';
  const end = (order: 'ASC' | 'DESC') =>
    store.get<{ day: string }>(
      `SELECT metric_date AS day FROM ${table} ${where} ORDER BY metric_date ${order} LIMIT 1`,
      of,
    )?.day;
  const [from, to] = [end('ASC'), end('DESC')];
  return from && to ? { from, to } : null;
}
