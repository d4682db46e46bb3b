/** What was measured of applied actions, for their cards and for the agent. */

import type { ActionOutcome, ExperimentOutcome } from '#common/api/actions.ts';
import { fieldsOf, trimmedText } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';

export type RecentActionOutcome = {
  title: string;
  outcome: string;
  summary: string;
  observedAt: string;
};

const OUTCOME_ICON: Readonly<Record<string, string>> = { won: '✅', lost: '❌', neutral: '➖' };
export const OUTCOME_WORD = {
  won: 'worked',
  lost: 'underperformed',
  neutral: 'no measurable change',
} as const;

/** By the action's id. One that nothing was measured of has none. */
export const getOutcomesForActions = (
  ownerEmail: string,
  actionIds: readonly string[],
): Promise<ReadonlyMap<string, ActionOutcome>> =>
  optional('the outcomes of actions', new Map(), readOutcomes(ownerEmail, actionIds));

async function readOutcomes(
  ownerEmail: string,
  actionIds: readonly string[],
): Promise<Map<string, ActionOutcome>> {
  const outcomes = new Map<string, ActionOutcome>();
  if (actionIds.length === 0) return outcomes;
  const { data: experiments } = await supabase
    .from('cofounder_experiments')
    .select('id, source_id')
    .eq('owner_email', ownerEmail)
    .eq('source_type', 'action')
    .in('source_id', actionIds);
  if (experiments.length === 0) return outcomes;
  const actionOf = new Map(experiments.map(({ id, source_id }) => [id, source_id]));
  const { data: observations } = await supabase
    .from('cofounder_experiment_observations')
    .select('experiment_id, outcome, summary, metric_after')
    .in('experiment_id', [...actionOf.keys()])
    .order('observed_at', { ascending: false })
    .overrideTypes<{ outcome: ExperimentOutcome }>();
  for (const { experiment_id, outcome, summary, metric_after } of observations) {
    const actionId = actionOf.get(experiment_id);
    // The newest counts.
    if (!actionId || outcomes.has(actionId)) continue;
    const { metric, deltaPct } = fieldsOf(metric_after);
    outcomes.set(actionId, {
      outcome,
      decided: outcome !== 'too_early',
      summary: summary ?? '',
      metric: trimmedText(metric),
      deltaPct: typeof deltaPct === 'number' ? deltaPct : null,
    });
  }
  return outcomes;
}

/** Those that were decided, of releases and other changes too; the newest first. */
export async function getRecentActionOutcomes(
  ownerEmail: string,
  appId: string,
  limit = 5,
): Promise<RecentActionOutcome[]> {
  const { data } = await supabase
    .from('cofounder_experiment_observations')
    .select('outcome, summary, observed_at, cofounder_experiments!inner(title)')
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .in('outcome', Object.keys(OUTCOME_WORD))
    .order('observed_at', { ascending: false })
    .limit(limit);
  return data.map(({ outcome, summary, observed_at, cofounder_experiments: { title } }) => ({
    title: title || '(action)',
    outcome,
    summary: summary ?? '',
    observedAt: observed_at,
  }));
}

export function formatActionOutcomesForContext(rows: readonly RecentActionOutcome[]): string {
  if (rows.length === 0) return '';
  const words: Readonly<Record<string, string>> = OUTCOME_WORD;
  const lines = rows.map(
    ({ title, outcome, summary }) =>
      `- ${OUTCOME_ICON[outcome] ?? '•'} **${title}** — ${words[outcome] ?? outcome}: ${summary}`,
  );
  return `${INTRODUCTION}\n${lines.join('\n')}`;
}

const INTRODUCTION = `

## 🎯 Outcome of past actions (measured)
What actually happened after actions you shipped — predicted impact vs measured movement. Close the loop honestly: celebrate what worked, own what didn't, and let the misses recalibrate your next estimate.`;
