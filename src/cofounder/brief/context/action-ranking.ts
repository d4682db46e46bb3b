/**
 * Which recommendation the owner sees first: what is critical, then by what each says of itself, not by the
 * model's order.
 */

import type { PrioritizedAction } from '#common/daily-report-schemas.ts';
import { rounded } from '#common/rounded.ts';

const PRIORITY_WEIGHT = { critical: 1, high: 0.75, medium: 0.5, low: 0.25 } as const;
const CONFIDENCE_WEIGHT = { high: 1, medium: 0.85, low: 0.6 } as const;
const EFFORT_DIVISOR = { S: 1, M: 1.6, L: 2.5 } as const;

/** A change of this size counts half; none counts fully. */
const NOTABLE_IMPACT = { pct: 15, abs: 100, rank: 10, usd: 200 } as const;

/** What the work that it waits for takes away. */
const BLOCKED_FACTOR = 0.6;
const MAX_CALIBRATION = 1.7;

type Scored = Pick<
  PrioritizedAction,
  'priority' | 'impactConfidence' | 'effort' | 'impactValue' | 'impactUnit'
>;

/** From 0 to 100. */
export function computeActionScore(action: Scored, calibration = 1): number {
  const { priority, impactConfidence = 'medium', effort = 'M' } = action;
  const weight = PRIORITY_WEIGHT[priority];
  const impact = impactOf(action);
  const base = impact === null ? weight : 0.4 * weight + 0.6 * (0.3 + 0.7 * impact);
  const learned = Math.min(Math.max(calibration, 0.3), MAX_CALIBRATION);
  const raw = (base * CONFIDENCE_WEIGHT[impactConfidence] * learned) / EFFORT_DIVISOR[effort];
  return rounded(Math.min(raw / MAX_CALIBRATION, 1) * 100, 1);
}

/** From 0 to 1, or null where the action doesn't say what should change. */
function impactOf({ impactValue, impactUnit = 'pct' }: Scored): number | null {
  if (impactValue === undefined) return null;
  const size = Math.abs(impactValue);
  return size / (size + NOTABLE_IMPACT[impactUnit]);
}

export function rankActions(
  actions: readonly PrioritizedAction[],
  calibrationOf: (action: PrioritizedAction) => number = () => 1,
): PrioritizedAction[] {
  const proposed = new Set(actions.map(({ group }) => group).filter(Boolean));
  const scored = actions.map((action) => {
    const isBlocked = action.dependsOn?.some((group) => proposed.has(group));
    const score = computeActionScore(action, calibrationOf(action));
    return { action, score: isBlocked ? score * BLOCKED_FACTOR : score };
  });
  const isCritical = ({ action }: (typeof scored)[number]) =>
    Number(action.priority === 'critical');
  return scored
    .sort((first, second) => isCritical(second) - isCritical(first) || second.score - first.score)
    .map(({ action, score }) => ({ ...action, priorityScore: rounded(score, 1) }));
}
