/** What the agent proposed, what the owner decided and what it did. */

import type { ExternalAction } from '#common/action-schemas.ts';
import { type ActionStatus, getActionTitle } from '#common/action-types.ts';
import type { DecisionLogEntry } from '#common/api/decisions.ts';
import { isoDaysAgo } from '#common/days.ts';
import { supabase } from '#server/database/client.ts';
import { joinedParts, metricChange } from './metric-change.ts';

/** The view tells of every action, so that all of these are there. */
export type Decision = {
  action_id: string;
  app_id: string | null;
  action_type: string;
  payload: ExternalAction;
  status: ActionStatus;
  proposed_at: string;
};

/** Newest first. */
export async function loadDecisionLog(
  ownerEmail: string,
  appId: string,
  {
    limit = 20,
    offset = 0,
    lookbackDays = 60,
  }: { limit?: number; offset?: number; lookbackDays?: number } = {},
): Promise<DecisionLogEntry[]> {
  const { data: decisions } = await supabase
    .from('cofounder_decision_log')
    .select(
      'action_id, app_id, action_type, payload, status, proposed_at, reviewed_at, applied_at, outcome_summary, metric_before, metric_after',
    )
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .gte('proposed_at', isoDaysAgo(lookbackDays))
    .order('proposed_at', { ascending: false })
    .order('action_id')
    .range(offset, offset + limit - 1)
    .overrideTypes<Decision>();
  const { data: actions } = await supabase
    .from('cofounder_actions')
    .select('id, last_error, external_id')
    .in(
      'id',
      decisions.map((decision) => decision.action_id),
    );
  const actionOf = new Map(actions.map((action) => [action.id, action]));
  return decisions.map((decision) => {
    const action = actionOf.get(decision.action_id);
    const change = metricChange(decision.metric_before, decision.metric_after);
    return {
      actionId: decision.action_id,
      actionType: decision.action_type,
      status: decision.status,
      title: getActionTitle(decision.payload),
      proposedAt: decision.proposed_at,
      reviewedAt: decision.reviewed_at,
      appliedAt: decision.applied_at,
      outcomeSummary: decision.outcome_summary,
      measuredOutcome: change && joinedParts([change.downloads, change.asoScore, change.revenue]),
      lastError: action?.last_error ?? null,
      externalId: action?.external_id ?? null,
    };
  });
}
