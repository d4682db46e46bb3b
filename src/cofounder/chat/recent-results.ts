/** What the agent's applied actions of the last weeks brought. */

import { clipText } from '#common/short-text.ts';
import { timeDaysAgo } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';

export type RecentActionOutcome = {
  title: string;
  changedAt: string;
  /** The newest measurement; null while there is none. */
  outcome: string | null;
  summary: string | null;
};

const LOOKBACK_DAYS = 30;
const SHOWN_RESULTS = 3;

const LABELS: Readonly<Record<string, string>> = {
  won: '✅ worked',
  lost: '❌ underperformed',
  neutral: '➖ no clear change',
  inconclusive: '❔ inconclusive',
  too_early: '⏳ too early',
};
const DECIDED = new Set(['won', 'lost', 'neutral', 'inconclusive']);

export async function loadRecentActionOutcomes(
  ownerEmail: string,
  appId: string,
  limit = SHOWN_RESULTS,
): Promise<RecentActionOutcome[]> {
  const since = timeDaysAgo(LOOKBACK_DAYS);
  const { data: experiments } = await supabase
    .from('cofounder_experiments')
    .select('id, title, changed_at')
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .eq('source_type', 'action')
    .gte('changed_at', since)
    .order('changed_at', { ascending: false })
    .overrideTypes<{ changed_at: string }>();
  if (experiments.length === 0) return [];
  const { data: observations } = await supabase
    .from('cofounder_experiment_observations')
    .select('experiment_id, outcome, summary')
    .in(
      'experiment_id',
      experiments.map(({ id }) => id),
    )
    .order('observed_at', { ascending: false });
  const rows = experiments.map(({ id, title, changed_at: changedAt }) => {
    const newest = observations.find((one) => one.experiment_id === id);
    return {
      title: title ?? '',
      changedAt,
      outcome: newest?.outcome ?? null,
      summary: newest?.summary ?? null,
    };
  });
  return pickRecentOutcomes(rows, limit);
}

/** Those with a result first, the newest change first among them and among the others. */
export function pickRecentOutcomes(
  rows: readonly RecentActionOutcome[],
  limit = SHOWN_RESULTS,
): RecentActionOutcome[] {
  const isOpen = ({ outcome }: RecentActionOutcome) => Number(!DECIDED.has(outcome ?? ''));
  return rows
    .toSorted(
      (one, other) =>
        isOpen(one) - isOpen(other) || Date.parse(other.changedAt) - Date.parse(one.changedAt),
    )
    .slice(0, limit);
}

export function formatRecentResults(rows: readonly RecentActionOutcome[]): string {
  if (rows.length === 0) return '';
  const lines = rows.slice(0, SHOWN_RESULTS).map(({ title, changedAt, outcome, summary }) => {
    const day = new Date(changedAt).toISOString().slice(5, 10);
    const label = outcome ? (LABELS[outcome] ?? outcome) : '⏳ measuring';
    const detail = outcome && summary ? `: ${clipText(summary, 90)}` : '';
    return `- ${clipText(title, 70)} (${day}) → ${label}${detail}`;
  });
  return `\n\n## Recent results\nActions that were applied, and what they did. Cite them where they matter; don't recap them unasked.\n${lines.join('\n')}`;
}
