/** The remembered facts as a section of a prompt. */

import type { MemoryFact } from '#common/api/memory.ts';

export type PromptFact = Pick<MemoryFact, 'key' | 'value' | 'kind' | 'appId'>;

/** Whatever the owner forbade or demanded comes first. */
export function buildMemoryContext(facts: readonly PromptFact[]): string {
  const isRule = ({ kind }: PromptFact) => kind === 'anti_pattern' || kind === 'constraint';
  const others = facts.filter((fact) => !isRule(fact));
  const groups = [
    {
      title: '**HARD STOPS — never propose these:**',
      members: facts.filter(({ kind }) => kind === 'anti_pattern'),
    },
    {
      title:
        "**The owner's standing rules — follow them exactly, in the brief text and in every recommendation. They override the brief format and your own judgement. Never soften one to fit a one-line format:**",
      members: facts.filter(({ kind }) => kind === 'constraint'),
    },
    { title: 'App context from memory:', members: others.filter(({ appId }) => appId) },
    { title: 'User context from memory:', members: others.filter(({ appId }) => !appId) },
  ].filter(({ members }) => members.length > 0);
  if (groups.length === 0) return '';
  const lines = groups.flatMap(({ title, members }) => [
    title,
    ...members.map(({ key, value }) => `  - ${key}: ${value}`),
  ]);
  return `\n\n## What you already know\n${lines.join('\n')}`;
}
