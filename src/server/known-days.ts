/** From which day to which an owner's synced figures reach. */

import type { TableName, TableRow } from '#common/database.ts';
import type { DayWindow } from '#common/days.ts';
import { PLAY_INSTALLS } from '#common/google-play-figures.ts';
import { supabase } from './database/client.ts';

type DayTable = {
  [Table in TableName]: TableRow<Table> extends { metric_date: string } ? Table : never;
}[TableName];

/** Other reports write rows of this table too: a day is known when one of these is told. */
const TOLD_BY: { readonly [Table in DayTable]?: readonly (keyof TableRow<Table>)[] } = {
  google_play_daily_metrics: PLAY_INSTALLS,
};

/**
 * Of the rows with these values, such as an owner's `user_id`. Syncs store complete days only, so the
 * newest row is that of the newest complete day.
 */
export async function knownDaysIn<Table extends DayTable>(
  table: Table,
  of: Partial<TableRow<Table>>,
  toldBy: readonly (keyof TableRow<Table>)[] = TOLD_BY[table] ?? [],
): Promise<DayWindow | null> {
  const [from, to] = await Promise.all(
    [true, false].map(async (ascending) => {
      // All have this column, which the compiler can't see in a union of tables.
      const rows = supabase
        .from(table as 'asc_daily_metrics')
        .select('metric_date')
        .match(of);
      if (toldBy.length > 0) {
        rows.or(toldBy.map((column) => `${String(column)}.not.is.null`).join());
      }
      const { data } = await rows.order('metric_date', { ascending }).limit(1);
      return data[0]?.metric_date;
    }),
  );
  return from && to ? { from, to } : null;
}
