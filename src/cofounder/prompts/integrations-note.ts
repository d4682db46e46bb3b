/** Which outside services the agent may propose actions for, and how to choose among them. */

import { CODING_AGENTS } from '#common/action-types.ts';
import type { CofounderPreferences } from '#common/cofounder-preferences.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import type { PromptFact } from './memory-context.ts';

const TRACKERS = {
  linear: { name: 'Linear', action: 'linear_issue' },
  github: { name: 'GitHub', action: 'github_issue' },
} as const;

type Tracker = keyof typeof TRACKERS;

export function buildEnabledIntegrationsNote(
  { enabledIntegrations }: Pick<CofounderPreferences, 'enabledIntegrations'>,
  memoryFacts: readonly PromptFact[],
  platform: StorePlatform = 'apple',
): string {
  const heading = '\n\n## Enabled integrations\n';
  if (enabledIntegrations.length === 0) {
    return `${heading}No integrations are enabled. Do not propose any external actions.`;
  }
  const isEnabled = (provider: string) => enabledIntegrations.includes(provider);
  return [
    `${heading}Only propose external actions for these: ${enabledIntegrations.join(', ')}.`,
    trackerRouting((['linear', 'github'] as const).filter(isEnabled), memoryFacts),
    platform === 'apple' && isEnabled('asc_write') ? STORE_REPLIES : '',
    engineeringDelegation(
      enabledIntegrations.filter((id) => CODING_AGENTS.some((agent) => agent === id)),
    ),
  ].join('');
}

function trackerRouting(trackers: readonly Tracker[], memoryFacts: readonly PromptFact[]): string {
  const [first, second] = trackers;
  if (!first) return '';
  const heading = '\n\n## Issue tracker routing\n';
  if (!second) {
    const other = TRACKERS[first === 'linear' ? 'github' : 'linear'];
    const { name, action } = TRACKERS[first];
    return `${heading}Only ${name} is connected. Every engineering follow-up must be a \`${action}\`. Never propose a \`${other.action}\`.`;
  }
  const stated = memoryFacts
    .find((fact) => fact.key === 'preferred_issue_tracker')
    ?.value.trim()
    .toLowerCase();
  const preferred = trackers.find((tracker) => tracker === stated);
  if (preferred) {
    const other = TRACKERS[preferred === 'linear' ? 'github' : 'linear'];
    const { name, action } = TRACKERS[preferred];
    return `${heading}The owner prefers ${name}. Every engineering follow-up must be a \`${action}\`. Use a \`${other.action}\` only when the action is explicitly about ${other.name} itself, as fixing CI on the public repository is about GitHub.`;
  }
  return `${heading}Linear and GitHub are both connected, and the owner has stated no preference.
- Code-shaped work (pull requests, bugs in the repository, releases, CI) goes to \`github_issue\`.
- Product-shaped work (specs, scope, sprint planning, tracking across teams) goes to \`linear_issue\`.
- Never default to Linear by habit. Mix both in one run when the actions differ in nature. When unsure, alternate from run to run.
- When the owner states a preference, or keeps rejecting one tracker, consider saving it as the memory fact \`preferred_issue_tracker\` with \`upsert_memory_fact\`.`;
}

const STORE_REPLIES = `

## ASC write
App Store Connect is linked. An unanswered review gets an \`asc_review_reply\` with the exact \`reviewId\` from the briefing data, never an issue.`;

function engineeringDelegation(agents: readonly string[]): string {
  if (agents.length === 0) return '';
  const provider =
    agents.length === 1
      ? `\`${agents[0]}\``
      : `one of ${agents.map((id) => `\`${id}\``).join(', ')}`;
  return `

## Engineering delegation
A coding agent is connected (${agents.join(', ')}). When a competitor already ships a feature that the app lacks, or reviews repeatedly ask for one concrete, well-scoped build, you may propose an \`engineering_delegate\` action:
- \`provider\` is ${provider}.
- \`brief\` stands by itself: what to build, the acceptance criteria, and the delivery, by default a draft pull request with the tests run and no merge.
- \`featureGap\` and \`evidence\` come from the real competitor or review data, never invented. A report of the engineering intelligence specialist is the preferred source: carry over its \`sourceAgentId\` and \`sourceAgentTitle\`.
- \`constraints\` state product requirements only. Name no SDK and no library: the coding agent reads the repository.
- At most one delegation a run, for the gap with the highest impact. Vague research is a tracker issue, not a delegation.
- A delegation starts real work on the owner's code. It always waits for explicit approval, whatever the autopilot level.`;
}
