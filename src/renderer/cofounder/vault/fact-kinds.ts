import type { FactKind } from '#common/api/memory.ts';

/** How much weight a fact has with the agent. */
export const KIND_LABELS: Readonly<Record<FactKind, { label: string; hint: string }>> = {
  observation: {
    label: 'Observation',
    hint: 'Background context — useful but not a directive.',
  },
  preference: {
    label: 'Preference',
    hint: 'Soft direction — the agent will prefer this when in doubt.',
  },
  constraint: {
    label: 'Constraint',
    hint: 'Hard rule — the agent must respect it in every recommendation.',
  },
  anti_pattern: {
    label: 'Anti-pattern',
    hint: 'Hard stop — the agent will refuse to propose this.',
  },
};
