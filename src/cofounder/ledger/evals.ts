/** How the changes to the owner's apps have ended. */

import { allRows } from '#common/all-rows.ts';
import type { ExperimentOutcome } from '#common/api/actions.ts';
import type { EvalsSummary, MeasuredExperiment } from '#common/api/observations.ts';
import { timeDaysAgo } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';

const DAYS = 90;
const MAX_DAYS = 365;

/** `appIds` are null for all of them. */
export async function buildEvalsSummary(
  ownerEmail: string,
  appIds: readonly string[] | null,
  days = DAYS,
): Promise<EvalsSummary> {
  const windowDays = Math.min(Math.max(Math.trunc(days) || DAYS, 1), MAX_DAYS);
  const rows = await loadMeasured(ownerEmail, appIds, windowDays);
  const { total, ...counts } = countsOf(rows);
  const decided = rows.filter(({ outcome }) => outcome && outcome !== 'too_early').length;
  return {
    windowDays,
    total,
    decided,
    tooEarly: total - decided,
    ...counts,
    byCategory: [...Map.groupBy(rows, (row) => row.category)].map(([category, own]) => ({
      category,
      ...countsOf(own),
    })),
    rows,
  };
}

function countsOf(rows: readonly MeasuredExperiment[]) {
  const endedAs = (end: ExperimentOutcome) => rows.filter(({ outcome }) => outcome === end).length;
  const [won, lost, neutral] = [endedAs('won'), endedAs('lost'), endedAs('neutral')];
  const winRatePct = won + lost > 0 ? Math.round((won / (won + lost)) * 100) : null;
  return { total: rows.length, won, lost, neutral, winRatePct };
}

/** The newest change first, each with its latest verdict. */
async function loadMeasured(
  ownerEmail: string,
  appIds: readonly string[] | null,
  days: number,
): Promise<MeasuredExperiment[]> {
  const since = timeDaysAgo(days);
  const experiments = await allRows((from, to) => {
    const own = supabase
      .from('cofounder_experiments')
      .select(
        'id, app_id, kind, title, status, changed_at, cofounder_experiment_observations(outcome, summary, observed_at)',
      )
      .eq('owner_email', ownerEmail)
      .gte('changed_at', since);
    return (appIds ? own.in('app_id', appIds) : own)
      .order('changed_at', { ascending: false })
      .order('id')
      .range(from, to);
  });
  return experiments.map(({ cofounder_experiment_observations: verdicts, ...experiment }) => {
    const latest = verdicts.toSorted((one, other) =>
      other.observed_at.localeCompare(one.observed_at),
    )[0];
    return {
      id: experiment.id,
      appId: experiment.app_id,
      category: experiment.kind,
      title: experiment.title ?? '',
      status: experiment.status,
      changedAt: experiment.changed_at ?? '',
      outcome: (latest?.outcome ?? null) as ExperimentOutcome | null,
      summary: latest?.summary ?? null,
    };
  });
}
