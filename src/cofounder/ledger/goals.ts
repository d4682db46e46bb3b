/** What the owner is aiming at, in figures with a deadline. */

import type { Goal, GoalChanges, GoalInput, GoalStatus } from '#common/api/ledger.ts';
import { unlessRefused } from '#common/database.ts';
import { supabase } from '#server/database/client.ts';
import { quotedValue } from '#server/database/filter-text.ts';

const COLUMNS =
  'id, ownerEmail:owner_email, scope, appId:app_id, label, metric, targetValue:target_value, baselineValue:baseline_value, currentValue:current_value, deadline, status, offTrack:off_track, lastProgressAt:last_progress_at, createdAt:created_at, updatedAt:updated_at';

const goals = () => supabase.from('cofounder_goals');

/** Newest first; with an app its own and those of the portfolio. */
export async function listGoals(
  ownerEmail: string,
  { appId, status }: { appId?: string | null; status?: GoalStatus | undefined } = {},
): Promise<Goal[]> {
  const listed = goals().select(COLUMNS).eq('owner_email', ownerEmail).overrideTypes<Goal>();
  if (appId) listed.or(`scope.eq.portfolio,app_id.eq.${quotedValue(appId)}`);
  if (status) listed.eq('status', status);
  const { data } = await listed.order('created_at', { ascending: false });
  return data;
}

/** Null when the owner is already aiming at the same metric there. */
export async function createGoal(input: GoalInput & { ownerEmail: string }): Promise<Goal | null> {
  const baseline = input.baselineValue ?? null;
  const insertion = goals()
    .insert({
      owner_email: input.ownerEmail,
      scope: input.scope,
      app_id: input.scope === 'portfolio' ? null : (input.appId ?? null),
      label: input.label ?? null,
      metric: input.metric,
      target_value: input.targetValue,
      baseline_value: baseline,
      current_value: baseline,
      deadline: input.deadline,
    })
    .select(COLUMNS)
    .overrideTypes<Goal>()
    .single();
  return (await unlessRefused('there already', insertion))?.data ?? null;
}

/** Null when the owner has none with this id, "taken" when another active one has the metric. */
export async function updateGoal(
  id: string,
  ownerEmail: string,
  changes: GoalChanges,
): Promise<Goal | 'taken' | null> {
  const { label, targetValue, baselineValue, currentValue, deadline, status } = changes;
  const change = goals()
    .update({
      ...(label !== undefined && { label }),
      ...(targetValue !== undefined && { target_value: targetValue }),
      ...(baselineValue !== undefined && { baseline_value: baselineValue }),
      ...(currentValue !== undefined && {
        current_value: currentValue,
        last_progress_at: new Date().toISOString(),
      }),
      ...(deadline !== undefined && { deadline }),
      ...(status && { status }),
      updated_at: new Date().toISOString(),
    })
    .eq('id', id)
    .eq('owner_email', ownerEmail)
    .select(COLUMNS)
    .overrideTypes<Goal>()
    .maybeSingle();
  const found = unlessRefused('no such value', change).then((answer) => ({
    goal: answer?.data ?? null,
  }));
  const answer = await unlessRefused('there already', found);
  return answer ? answer.goal : 'taken';
}
