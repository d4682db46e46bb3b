/** Proposals that the owner has left lying for days. */

import { fieldsOf, trimmedText } from '#common/loose-values.ts';
import { DAY_MS, timeDaysAgo } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';

export type StaleAction = {
  id: string;
  actionType: string;
  priority: string;
  action: string;
  rationale: string;
  proposedAt: string;
  /** Whole days since then. */
  staleDays: number;
  lastError: string | null;
  status: string;
};

const STALE_AFTER_DAYS = 2;
const MAX_ACTIONS = 10;

/** Newest first. */
export async function loadStaleActions(
  ownerEmail: string,
  appId: string,
  now = new Date(),
): Promise<StaleAction[]> {
  const { data } = await supabase
    .from('cofounder_actions')
    .select('id, action_type, payload, created_at, last_error, status')
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .in('status', ['proposed', 'approved'])
    .lt('created_at', timeDaysAgo(STALE_AFTER_DAYS, now))
    .order('created_at', { ascending: false })
    .limit(MAX_ACTIONS);
  return data.map((row) => {
    const { priority, action, title, rationale } = fieldsOf(row.payload);
    return {
      id: row.id,
      actionType: row.action_type,
      priority: trimmedText(priority) ?? 'medium',
      action: trimmedText(action) ?? trimmedText(title) ?? row.action_type,
      rationale: trimmedText(rationale) ?? '',
      proposedAt: row.created_at,
      staleDays: Math.floor((now.getTime() - Date.parse(row.created_at)) / DAY_MS),
      lastError: row.last_error,
      status: row.status,
    };
  });
}
