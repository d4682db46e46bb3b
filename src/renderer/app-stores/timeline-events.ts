/** What has changed in the stores, of the owner's apps and of those that they watch. */

import { allRows } from '#common/all-rows.ts';
import type { TableRow } from '#common/database.ts';
import { supabase } from '#renderer/data/session.ts';

type TimelineTable = 'app_timeline_events' | 'competitor_timeline_events';

export const TIMELINE_DAYS = 120;

/** Newest first; of every country where none is named. */
export async function getTimeline<Table extends TimelineTable>(
  table: Table,
  userId: string,
  userAppId: string,
  country?: string,
): Promise<TableRow<Table>[]> {
  const start = new Date();
  start.setDate(start.getDate() - TIMELINE_DAYS);
  const rows = await allRows((from, to) => {
    const events = supabase
      .from<TimelineTable>(table)
      .select()
      .eq('user_id', userId)
      .eq('user_app_id', userAppId)
      .gte('occurred_at', start.toISOString())
      .order('occurred_at', { ascending: false })
      .order('id')
      .range(from, to);
    return country ? events.eq('country', country.toLowerCase()) : events;
  });
  return rows as TableRow<Table>[];
}
