/** How far a goal has come, wherever it is shown. */

import type { Goal, GoalMetric, GoalPace } from '#common/api/ledger.ts';
import { formatNumber, formatUsd } from '#renderer/ui/formatters.ts';

const MONEY_METRICS: readonly GoalMetric[] = ['mrr', 'revenue'];

/** "—" while nobody knows it. */
export const formatGoalMetricValue = (metric: GoalMetric, value: number | null): string =>
  MONEY_METRICS.includes(metric) ? formatUsd(value) : formatNumber(value);

export function progressOf({
  currentValue,
  baselineValue,
  pace,
}: Pick<Goal, 'currentValue' | 'baselineValue'> & { pace: GoalPace | null }) {
  const current = currentValue ?? baselineValue;
  const isKnown = current !== null;
  const share = Math.round((pace?.progressFraction ?? 0) * 100);
  return {
    current,
    /** Null while nobody knows. */
    percent: isKnown ? Math.min(Math.max(share, 0), 100) : null,
    isOffTrack: isKnown && pace?.onTrack === false,
  };
}

/** An agency has one for each of its apps, and looks at the first few. */
export const offTrackFirst = <Listed extends Parameters<typeof progressOf>[0]>(
  goals: readonly Listed[],
): Listed[] =>
  goals.toSorted(
    (one, other) => Number(progressOf(other).isOffTrack) - Number(progressOf(one).isOffTrack),
  );
