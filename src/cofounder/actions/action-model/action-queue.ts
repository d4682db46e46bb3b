/** The proposals that wait in `cofounder_actions`, and new ones that repeat them. */

import type { ExternalAction } from '#common/action-schemas.ts';
import { actionClaim, getActionTitle, isSameChange } from '#common/action-types.ts';
import { supabase } from '#server/database/client.ts';

export type PendingActionSummary = {
  id: string;
  actionType: string;
  displayTitle: string;
  /** What it would change: nothing else may do so beside it. */
  claim: string;
  lastError: string | null;
  createdAt: string;
  status: 'proposed' | 'approved';
};

/** A proposal that was left out, and why. */
export type SkippedAction = { action: ExternalAction; reason: string };

/** The newest first. */
export async function listPendingActionsForApp(
  ownerEmail: string,
  appId: string,
  limit = 30,
): Promise<PendingActionSummary[]> {
  const { data } = await supabase
    .from('cofounder_actions')
    .select('id, action_type, payload, last_error, created_at, status')
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .in('status', ['proposed', 'approved'])
    .order('created_at', { ascending: false })
    .limit(limit)
    .overrideTypes<{ payload: ExternalAction; status: 'proposed' | 'approved' }>();
  return data.map((row) => ({
    id: row.id,
    actionType: row.action_type,
    displayTitle: getActionTitle(row.payload),
    claim: actionClaim(row.payload),
    lastError: row.last_error,
    createdAt: row.created_at,
    status: row.status,
  }));
}

/** Makes room for the same change once more: what was done stays as history. */
export async function fileAway(id: string, fingerprint: string): Promise<void> {
  await supabase
    .from('cofounder_actions')
    .update({ fingerprint: `${fingerprint}:${id}` })
    .eq('id', id);
}

type Replacing = {
  id: string;
  ownerEmail: string;
  appId: string;
  action: ExternalAction;
  /** Of those that it replaces; approved ones only where they have failed, and would set the same. */
  status: 'proposed' | 'approved';
};

/** Takes out of the queue what would change the same as this action. */
export async function supersedeOthers(
  { id: ownId, ownerEmail, appId, action, status }: Replacing,
  reason: string,
): Promise<void> {
  const { data } = await supabase
    .from('cofounder_actions')
    .select('id, payload, last_error')
    .match({ owner_email: ownerEmail, app_id: appId, action_type: action.type, status })
    .neq('id', ownId)
    .overrideTypes<{ payload: ExternalAction }>();
  const others = data.filter(
    ({ payload, last_error }) =>
      isSameChange(payload, action) && (status === 'proposed' || last_error !== null),
  );
  if (others.length === 0) return;
  await supabase
    .from('cofounder_actions')
    .update({ status: 'superseded', last_error: reason })
    .in(
      'id',
      others.map(({ id }) => id),
    )
    .eq('status', status);
}

/** Leaves out what would change the same as one that waits, or as an earlier one of the new. */
export function filterDuplicateProposedActions(
  actions: readonly ExternalAction[],
  pending: readonly PendingActionSummary[],
): { kept: ExternalAction[]; skipped: SkippedAction[] } {
  const kept: ExternalAction[] = [];
  const skipped: SkippedAction[] = [];
  for (const action of actions) {
    const claim = actionClaim(action);
    const same = pending.find((each) => each.actionType === action.type && each.claim === claim);
    const earlier = kept.find((each) => each.type === action.type && actionClaim(each) === claim);
    if (same) {
      const reason = `Already pending (action ${same.id.slice(0, 8)}…): "${same.displayTitle}"`;
      skipped.push({ action, reason });
    } else if (earlier) {
      const reason = `Contradicts or repeats "${getActionTitle(earlier)}" of the same briefing`;
      skipped.push({ action, reason });
    } else kept.push(action);
  }
  return { kept, skipped };
}
