/** Which remembered facts a prompt gets when there are more than it can hold. */

import type { MemoryFact } from '#common/api/memory.ts';
import { DAY_MS } from '#common/times.ts';

/** Places within the limit that only what the owner said can take. */
const OWNER_FACT_RESERVED_SLOTS = 5;
/** Places on top of the limit for the owner's rules. */
const OWNER_RULE_SLOTS = 10;
/** How many short-lived notes may compete. */
const JOURNAL_CONTEXT_SLOTS = 4;

const ASKED_APP_WEIGHT = 1.2;
const KIND_WEIGHTS: Readonly<Record<string, number>> = { anti_pattern: 1.25, constraint: 1.15 };

export function scoreFactForContext(fact: MemoryFact, now = Date.now()): number {
  const days = Math.max(0, (now - Date.parse(fact.updatedAt)) / DAY_MS);
  const recency = fact.expiresAt ? Math.exp(-days / 60) : Math.max(0.5, Math.exp(-days / 180));
  return fact.importance * fact.confidence * recency * (KIND_WEIGHTS[fact.kind] ?? 1);
}

type RankingOptions = {
  limit: number;
  appId?: string | null;
  reserved?: number;
  now?: number;
};

/** The owner's rules, then the best of what the owner said, then the best of the rest. */
export function rankFactsForContext(
  facts: readonly MemoryFact[],
  { limit, appId, reserved = OWNER_FACT_RESERVED_SLOTS, now = Date.now() }: RankingOptions,
): MemoryFact[] {
  const unique = facts.filter(
    (fact, index) => facts.findIndex((other) => other.id === fact.id) === index,
  );
  const scored = unique
    .map((fact) => ({ fact, score: scoreFactForContext(fact, now) }))
    .sort((one, other) => other.score - one.score);

  const rules = scored.filter(({ fact }) => fact.kind === 'constraint').slice(0, OWNER_RULE_SLOTS);
  const others = scored.filter((one) => !rules.includes(one));
  const rankForApp = ({ fact, score }: (typeof scored)[number]) =>
    appId && fact.appId === appId ? score * ASKED_APP_WEIGHT : score;
  const ownerPicks = others
    .filter(({ fact }) => isOwnerProvidedFact(fact))
    .sort((one, other) => rankForApp(other) - rankForApp(one))
    .slice(0, Math.min(Math.max(reserved, 0), limit));

  let journalEntries = 0;
  const rest = others.filter((one) => {
    if (ownerPicks.includes(one)) return false;
    const { expiresAt } = one.fact;
    if (!expiresAt) return true;
    if (Date.parse(expiresAt) <= now) return false;
    journalEntries += 1;
    return journalEntries <= JOURNAL_CONTEXT_SLOTS;
  });
  return [...rules, ...ownerPicks, ...rest.slice(0, limit - ownerPicks.length)]
    .sort((one, other) => other.score - one.score)
    .map(({ fact }) => fact);
}

function isOwnerProvidedFact(fact: MemoryFact): boolean {
  return fact.source === 'user';
}
