/** An owner's rules over the actions that the agent proposes. */

import type { ExternalAction } from '#common/action-schemas.ts';
import { getActionTitle } from '#common/action-types.ts';
import { shouldAutoApproveAction } from '#common/auto-approval.ts';
import {
  type CofounderPreferences,
  POLICY_EFFECTS,
  type PolicyRule,
} from '#common/cofounder-preferences.ts';
import { asRecord, type LooseRecord } from '#common/loose-values.ts';
import { cutText } from '#common/short-text.ts';

const MAX_RULES = 50;
const MAX_LABEL_CHARS = 200;
const MAX_LIST_ITEMS = 20;

export function normalizePolicyRules(raw: unknown): PolicyRule[] {
  const records = Array.isArray(raw) ? raw.map(asRecord).filter((rule) => rule !== null) : [];
  return records.slice(0, MAX_RULES).map(normalizeRule);
}

function normalizeRule(rule: LooseRecord): PolicyRule {
  const texts = (value: unknown) => (Array.isArray(value) ? value.map(String) : []);
  const keywords = texts(rule.keywords).map((keyword) => keyword.toLowerCase().trim());
  return {
    id: typeof rule.id === 'string' && rule.id ? rule.id : crypto.randomUUID(),
    label: cutText(String(rule.label ?? ''), MAX_LABEL_CHARS),
    effect: POLICY_EFFECTS.find((effect) => effect === rule.effect) ?? 'require_approval',
    actionTypes: texts(rule.actionTypes).slice(0, MAX_LIST_ITEMS),
    keywords: keywords.filter(Boolean).slice(0, MAX_LIST_ITEMS),
    enabled: rule.enabled !== false,
  };
}

/** The stronger effect decides, and of equal ones the first rule. */
const PRECEDENCE = { block: 3, require_approval: 2, log: 1 } as const;

/** The rule that decides about an action, or null. */
export function evaluateActionPolicies(
  action: ExternalAction,
  rules: readonly PolicyRule[],
): PolicyRule | null {
  const text = searchedText(action);
  const matching = rules.filter(
    ({ enabled, actionTypes, keywords }) =>
      enabled &&
      (actionTypes.length === 0 || actionTypes.includes(action.type)) &&
      (keywords.length === 0 || keywords.some((keyword) => text.includes(keyword))),
  );
  const [strongest = null] = matching.toSorted(
    (one, other) => PRECEDENCE[other.effect] - PRECEDENCE[one.effect],
  );
  return strongest;
}

type Autonomy = Pick<
  CofounderPreferences,
  'agentMode' | 'autopilotLevel' | 'autoApproveTypes' | 'policyRules'
>;

/** Whether the owner wants it done without being asked again. */
export function runsUnasked(action: ExternalAction, preferences: Autonomy): boolean {
  const rule = evaluateActionPolicies(action, preferences.policyRules);
  return (
    preferences.agentMode === 'write' &&
    (!rule || rule.effect === 'log') &&
    shouldAutoApproveAction(preferences, action.type)
  );
}

function searchedText(action: ExternalAction): string {
  const { rationale, summary, headline, bodyMarkdown }: LooseRecord = action;
  const texts = [rationale, summary, headline, bodyMarkdown].filter(
    (text) => typeof text === 'string',
  );
  return `${getActionTitle(action)} ${texts.join(' ')}`.toLowerCase();
}
