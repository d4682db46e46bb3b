/** A task as every coding agent gets it. */

import { createHash } from 'node:crypto';
import type { ActionOf, ExternalAction } from '#common/action-schemas.ts';
import type { CODING_AGENTS } from '#common/action-types.ts';
import { type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { providerLabel } from '#common/providers.ts';

export type DelegatedTask = ActionOf<'engineering_delegate'>;

type CodingAgent = (typeof CODING_AGENTS)[number];

const GUARDRAILS = [
  'Explore the target repository before you write code: its manifests and its `services/`, `stores/` and `providers/` folders. Match the patterns that are there.',
  'Reuse the dependencies of the project. Add no competing in-app-purchase or monetization SDK when one exists, or when RevenueCat is indicated.',
  'Open a draft pull request. Never merge it, and never deploy.',
  "Run the project's tests and its linter before you open the pull request.",
  'When the task is ambiguous, or too large for one pull request, open an issue with an outline of your plan instead.',
];

export function buildDelegatePrompt(task: DelegatedTask, repoContext?: unknown): string {
  const { title, featureGap, evidence, repo, brief, constraints = [] } = task;
  const guardrails = [...constraints, ...GUARDRAILS].map((guardrail) => `- ${guardrail}`);
  return [
    '# Engineering task from Launchmate',
    `## ${title}`,
    featureGap && `**Feature gap:** ${featureGap}`,
    evidence && `**Why now (evidence):** ${evidence}`,
    repo && `**Target repo:** ${repo}`,
    trimmedText(repoContext),
    `## Task\n${brief.trim()}`,
    ['## Guardrails (hard)', ...guardrails].join('\n'),
  ]
    .filter(Boolean)
    .join('\n\n');
}

/** A task that is handed over again goes on in its old session. Travels in headers, so it is plain ASCII. */
export function delegateSessionKey(appId: unknown, title: string): string {
  const words = title.toLowerCase().match(/[a-z0-9]+/g) ?? [];
  const mark = createHash('sha256').update(title).digest('hex').slice(0, 8);
  return ['orvanta', appId ?? 'app', ...words.slice(0, 12), mark].join('-');
}

export function assertTaskFor(
  agent: CodingAgent,
  action: ExternalAction,
): asserts action is DelegatedTask {
  const executor = `${providerLabel(agent)}Provider`;
  if (action.type !== 'engineering_delegate') {
    throw new Error(`${executor} does not handle action type: ${action.type}`);
  }
  if (action.provider !== agent) {
    throw new Error(`${executor} received an action routed to ${action.provider}`);
  }
}

/** Throws what the owner can mend by connecting the agent anew. */
export function keyOf({ apiKey, token, accessToken }: LooseRecord): string {
  const key = trimmedText(apiKey) ?? trimmedText(token) ?? trimmedText(accessToken);
  if (key) return key;
  throw new Error('missing credentials — reconnect from Integrations');
}
