/** Whether a goal will be reached in time, and what prompts are told of it. */

import type { Goal, GoalPace } from '#common/api/ledger.ts';
import { per } from '#common/per.ts';
import { DAY_MS } from '#common/times.ts';

/** Before that a projection would be a guess. */
const LEAST_TIME_FRACTION = 0.02;
const TOLERANCE = 0.1;

const REVENUE_METRIC = /mrr|revenue|proceeds|\barr\b/i;

type Paced = Pick<
  Goal,
  'metric' | 'targetValue' | 'baselineValue' | 'currentValue' | 'deadline' | 'createdAt'
> &
  Partial<Pick<Goal, 'lastProgressAt'>>;

/** Downloads add up from the goal's first day on; the others were at some level by then, which is no progress. */
export const baselineOf = ({
  metric,
  baselineValue,
  currentValue,
}: Pick<Paced, 'metric' | 'baselineValue' | 'currentValue'>): number | null =>
  baselineValue ?? (metric === 'downloads' ? null : currentValue);

/** Null for a deadline that wasn't after the goal's beginning. */
export function computeGoalPace(goal: Paced, now = Date.now()): GoalPace | null {
  const created = Date.parse(goal.createdAt);
  const due = Date.parse(`${goal.deadline}T00:00:00Z`);
  if (due <= created) return null;
  const base = baselineOf(goal) ?? 0;
  const current = goal.currentValue ?? base;
  const span = goal.targetValue - base;
  // While no newer figures come, the value is one of then: to hold it against today would be a fall.
  const measuredAt = now < due ? Math.min(Date.parse(goal.lastProgressAt ?? '') || now, now) : now;
  const timeFraction = Math.min(Math.max((measuredAt - created) / (due - created), 0), 1.5);
  // A target that was reached at the beginning is measured as a whole.
  const progressFraction =
    span > 0 ? (current - base) / span : (per(current, goal.targetValue) ?? 1);
  const hasBegun = timeFraction > LEAST_TIME_FRACTION;
  const ratePerMs = (current - base) / (measuredAt - created);
  const reachedAt = measuredAt + (goal.targetValue - current) / ratePerMs;
  return {
    progressFraction,
    timeFraction,
    projectedValue: hasBegun ? base + (current - base) / timeFraction : null,
    // What is reached stays reached, also long after the deadline.
    onTrack: progressFraction >= Math.min(timeFraction - TOLERANCE, 1),
    daysToDeadline: Math.round((due - now) / DAY_MS),
    projectedMissDays:
      hasBegun && ratePerMs > 0 && span > 0 ? Math.round((reachedAt - due) / DAY_MS) : null,
  };
}

/** `revenueScope` says what a goal's revenue leaves out. */
export function formatGoalsForContext(
  goals: readonly Goal[],
  { revenueScope }: { revenueScope?: string | null } = {},
): string {
  if (goals.length === 0) return '';
  const lines = goals.flatMap((goal) => {
    const isScoped = revenueScope && REVENUE_METRIC.test(goal.metric);
    return isScoped ? [lineOf(goal), `  → SCOPE (HARD): ${revenueScope}`] : [lineOf(goal)];
  });
  return `\n\n## The owner's goals (rank what you recommend by them)\n${lines.join('\n')}`;
}

function lineOf(goal: Goal): string {
  const { label, metric, scope, currentValue, baselineValue, targetValue, deadline } = goal;
  const pace = computeGoalPace(goal);
  const current = currentValue ?? baselineValue;
  return [
    `- ${label || metric.replaceAll('_', ' ')}${scope === 'portfolio' ? ' (all apps)' : ''}`,
    `: currently ${current === null ? 'unknown' : amountOf(metric, current)}`,
    `, target ${amountOf(metric, targetValue)} by ${deadline}`,
    pace &&
      current !== null &&
      ` (${Math.round(100 * pace.progressFraction)}% reached, ${pace.onTrack ? 'on track' : 'off track'})`,
  ]
    .filter(Boolean)
    .join('');
}

export function amountOf(metric: Goal['metric'], value: number): string {
  const text = value.toLocaleString('en-US', { maximumFractionDigits: 2 });
  return REVENUE_METRIC.test(metric) ? `$${text}` : text;
}
