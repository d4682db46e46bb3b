/** What became of the actions that the agent proposed, and new ones that say the same again. */

import type { ExternalAction } from '#common/action-schemas.ts';
import { type ActionStatus, getActionTitle, isDraftReference } from '#common/action-types.ts';
import { allRows } from '#common/all-rows.ts';
import type { Scorecard, ScoredDecision } from '#common/api/decisions.ts';
import { timeDaysAgo } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import type { Decision } from '../ledger/decision-log.ts';
import { joinedParts, metricChange } from '../ledger/metric-change.ts';
import { compareTexts } from '../memory/facts-and-episodes/alike-texts.ts';
import type { SkippedAction } from './action-model/action-queue.ts';
import { OUTCOME_WORD } from './action-outcomes.ts';

const WINDOW_DAYS = { default: 30, min: 7, max: 180 };
const SHOWN_DECISIONS = 20;

/** Without a verdict, smaller changes decide nothing. */
const MIN_CONVERSION = 0.02;
const MIN_REVENUE = 1;
const MIN_DOWNLOADS_PCT = 2;

type Direction = ScoredDecision['direction'];
type Measured = {
  status: string;
  observed_outcome: string | null;
  metric_before: unknown;
  metric_after: unknown;
};

/** By the word that a measured outcome begins with. */
const VERDICTS: ReadonlyMap<string | undefined, Direction> = new Map([
  [OUTCOME_WORD.won, 'positive'],
  [OUTCOME_WORD.lost, 'negative'],
  [OUTCOME_WORD.neutral, 'neutral'],
]);

/** Of one app, of the apps of a seat, or of all. */
export async function buildScorecard({
  ownerEmail,
  appIds = null,
  windowDays: asked = WINDOW_DAYS.default,
}: {
  ownerEmail: string;
  appIds?: readonly string[] | null;
  windowDays?: number;
}): Promise<Scorecard> {
  const windowDays = Math.min(Math.max(asked, WINDOW_DAYS.min), WINDOW_DAYS.max);
  const since = timeDaysAgo(windowDays);
  const count = async (status?: ActionStatus) => {
    const rows = supabase
      .from('cofounder_actions')
      .select('id', { count: 'exact', head: true })
      .match({ owner_email: ownerEmail, ...(status && { status }) })
      .gte('created_at', since)
      .or('external_id.is.null,external_id.not.like.%draft:%');
    return (await (appIds ? rows.in('app_id', appIds) : rows)).count ?? 0;
  };
  const newestFirst = () => {
    const rows = supabase
      .from('cofounder_decision_log')
      .select(
        'action_id, app_id, action_type, payload, status, proposed_at, applied_at, observed_outcome, metric_before, metric_after',
      )
      .eq('owner_email', ownerEmail)
      .gte('proposed_at', since);
    return (appIds ? rows.in('app_id', appIds) : rows)
      .order('proposed_at', { ascending: false })
      .order('action_id')
      .overrideTypes<Decision>();
  };
  // What is only kept here was not applied.
  const { data: drafts } = await supabase
    .from('cofounder_actions')
    .select('id')
    .eq('owner_email', ownerEmail)
    .gte('created_at', since)
    .like('external_id', '%draft:%');
  const kept = new Set(drafts.map(({ id }) => id));
  const isDecided = ({ action_id }: Pick<Decision, 'action_id'>) => !kept.has(action_id);
  const [all, approvedPending, rejected, { data: newest }, carriedOut] = await Promise.all([
    count(),
    count('approved'),
    count('rejected'),
    newestFirst().limit(SHOWN_DECISIONS + kept.size),
    readOutcomes(ownerEmail, appIds, since),
  ]);
  const applied = carriedOut
    .filter(isDecided)
    .map((row) => ({ actionType: row.action_type, ...classifyOutcome(row) }));
  const [positive, negative, neutral] = countsOf(applied);
  return {
    windowDays,
    totals: {
      proposed: all - applied.length - approvedPending - rejected,
      applied: applied.length,
      approvedPending,
      rejected,
      measured: positive + negative + neutral,
      positive,
      negative,
      neutral,
    },
    byType: [...Map.groupBy(applied, ({ actionType }) => actionType)]
      .map(([actionType, own]) => {
        const [up, down, same] = countsOf(own);
        return { actionType, applied: own.length, positive: up, negative: down, neutral: same };
      })
      .sort((one, other) => other.applied - one.applied),
    recent: newest
      .filter(isDecided)
      .slice(0, SHOWN_DECISIONS)
      .map((row) => ({
        actionId: row.action_id,
        appId: row.app_id,
        actionType: row.action_type,
        title: getActionTitle(row.payload),
        status: row.status,
        proposedAt: row.proposed_at,
        appliedAt: row.applied_at,
        ...classifyOutcome(row),
      })),
  };
}

/** Of all that was applied. For thousands, the decision log would look up each one's outcome by itself. */
async function readOutcomes(ownerEmail: string, appIds: readonly string[] | null, since: string) {
  const [actions, episodes] = await Promise.all([
    allRows((from, to) => {
      const rows = supabase
        .from('cofounder_actions')
        .select('id, action_type, status')
        .match({ owner_email: ownerEmail, status: 'applied' })
        .gte('created_at', since);
      return (appIds ? rows.in('app_id', appIds) : rows).order('id').range(from, to);
    }),
    allRows((from, to) =>
      supabase
        .from('cofounder_memory_episodes')
        .select('action_id, observed_outcome, metric_before, metric_after')
        .eq('owner_email', ownerEmail)
        .not('action_id', 'is', null)
        .gte('created_at', since)
        .order('created_at')
        .order('id')
        .range(from, to),
    ),
  ]);
  const latest = new Map(episodes.map((episode) => [episode.action_id, episode]));
  const none = { observed_outcome: null, metric_before: null, metric_after: null };
  return actions.map(({ id, ...action }) => ({
    ...action,
    ...(latest.get(id) ?? none),
    action_id: id,
  }));
}

function countsOf(
  decisions: readonly Pick<ScoredDecision, 'direction'>[],
): [number, number, number] {
  const count = (direction: Direction) =>
    decisions.filter((decision) => decision.direction === direction).length;
  return [count('positive'), count('negative'), count('neutral')];
}

function classifyOutcome({
  status,
  observed_outcome,
  metric_before,
  metric_after,
}: Measured): Pick<ScoredDecision, 'direction' | 'measuredOutcome'> {
  const change = status === 'applied' ? metricChange(metric_before, metric_after) : null;
  const measuredOutcome =
    change && joinedParts([change.revenue, change.downloads, change.asoScore, change.conversion]);
  if (!change || !measuredOutcome) return { direction: 'pending', measuredOutcome: null };
  const verdict = VERDICTS.get(observed_outcome?.split(':')[0]);
  if (verdict) return { direction: verdict, measuredOutcome };
  const deciding = [
    { value: change.conversion?.value ?? 0, min: MIN_CONVERSION },
    { value: change.revenue?.value ?? 0, min: MIN_REVENUE },
    { value: change.downloads?.value ?? 0, min: MIN_DOWNLOADS_PCT },
  ].find(({ value, min }) => Math.abs(value) >= min);
  const direction = !deciding ? 'neutral' : deciding.value > 0 ? 'positive' : 'negative';
  return { direction, measuredOutcome };
}

const RECENT_WINDOW_DAYS = 30;
const MAX_RECENT_CANDIDATES = 40;

/** Drops what says the same as another action of the last weeks. */
export async function filterSemanticDuplicateActions({
  ownerEmail,
  appId,
  actions,
}: {
  ownerEmail: string;
  appId: string;
  actions: readonly ExternalAction[];
}): Promise<{ kept: ExternalAction[]; skipped: SkippedAction[] }> {
  const all = { kept: [...actions], skipped: [] };
  if (actions.length === 0) return all;
  const { data } = await supabase
    .from('cofounder_actions')
    .select('action_type, payload, status, external_id')
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .in('status', ['proposed', 'approved', 'applied', 'rejected'])
    .in(
      'action_type',
      actions.map(({ type }) => type),
    )
    .gte('created_at', timeDaysAgo(RECENT_WINDOW_DAYS))
    .order('created_at', { ascending: false })
    .limit(MAX_RECENT_CANDIDATES)
    .overrideTypes<{ payload: ExternalAction }>();
  const recent = data.filter((row) => !isDraftReference(row.external_id));
  if (recent.length === 0) return all;
  const textOf = (action: ExternalAction) => `${action.type}: ${getActionTitle(action)}`;
  const { similarities, sameFrom } = await compareTexts(
    ownerEmail,
    actions.map(textOf),
    recent.map(({ payload }) => textOf(payload)),
  );
  const kept: ExternalAction[] = [];
  const skipped: SkippedAction[] = [];
  for (const [place, action] of actions.entries()) {
    const [closest] = recent
      .map((row, index) => ({
        row,
        similarity: row.action_type === action.type ? (similarities[place]?.[index] ?? 0) : 0,
      }))
      .sort((one, other) => other.similarity - one.similarity);
    if (!closest || closest.similarity < sameFrom) {
      kept.push(action);
      continue;
    }
    const { status, payload } = closest.row;
    const percent = Math.round(closest.similarity * 100);
    skipped.push({
      action,
      reason: `Semantically duplicates a recent ${status} action (${percent}% similar): "${getActionTitle(payload)}"`,
    });
  }
  return { kept, skipped };
}
