/** The end of a briefing: what the run has done, and what waits for the owner. */

import { isDraftReference } from '#common/action-types.ts';
import type { RunActionOutcome } from '../actor/actor-context.ts';

const HEADING = '## ⚡ Actions this run';

const AWAITING = '⏳ Awaiting your approval';

const LABELS: Readonly<Record<RunActionOutcome['status'], string>> = {
  applied: '✅ Applied',
  awaiting_approval: AWAITING,
  failed: '❌ Failed',
  blocked: '🔌 Blocked by a connection issue',
};

const TRACKERS = [
  { label: 'GitHub', type: 'github_issue' },
  { label: 'Linear', type: 'linear_issue' },
] as const;

export function withActionsThisRun(
  briefingMarkdown: string,
  outcomes: readonly RunActionOutcome[],
): string {
  const lines = outcomes.map(({ status, title, externalId, detail }) => {
    // A draft's id means nothing to the owner.
    const isDraft = isDraftReference(externalId);
    const label = isDraft ? '📝 Draft' : LABELS[status];
    const id = externalId && !isDraft ? ` (${externalId})` : '';
    return `- ${label} — ${title}${id}${detail ? ` — ${detail}` : ''}`;
  });
  return withLines(softenClaims(briefingMarkdown.trimEnd(), outcomes), lines);
}

/** They are told with what the run has done. */
export const withDeliveryFailures = (briefingMarkdown: string, failures: readonly string[]) =>
  withLines(
    briefingMarkdown,
    failures.map((failure) => `- ❌ ${failure}`),
  );

function withLines(text: string, lines: readonly string[]): string {
  if (lines.length === 0) return text;
  const heading = text.includes(`\n${HEADING}\n`) ? [] : ['', HEADING];
  return [text, ...heading, ...lines].join('\n');
}

/** Models like to call an issue filed that they have only proposed. */
function softenClaims(text: string, outcomes: readonly RunActionOutcome[]): string {
  return TRACKERS.filter(
    ({ type }) => !outcomes.some((one) => one.type === type && one.status === 'applied'),
  ).reduce(
    (softened, { label }) =>
      softened
        .replace(
          new RegExp(`\\b${label}\\s+issues?\\s+(?:filed|opened|created)\\b`, 'gi'),
          `${label} issue proposed (awaiting your approval)`,
        )
        .replace(
          new RegExp(
            `\\b(?:filed|opened|created)\\s+(?:(?:an?|the)\\s+)?${label}\\s+issue\\b`,
            'gi',
          ),
          `proposed a ${label} issue (awaiting your approval)`,
        ),
    text,
  );
}

/** For channels that carry these decisions as buttons. */
export function withoutAwaitingApprovalLines(briefingMarkdown: string): string {
  const lines = briefingMarkdown.split('\n').filter((line) => !line.startsWith(`- ${AWAITING} —`));
  const text = lines.join('\n').trimEnd();
  return text.endsWith(HEADING) ? text.slice(0, -HEADING.length).trimEnd() : text;
}
