/** What a briefing says of the tasks that coding agents work on. */

import type { DelegationRunSummary } from '#common/api/actions.ts';
import { pollDelegationRuns } from './polling.ts';

const STATE_LABEL: Readonly<Record<DelegationRunSummary['state'], string>> = {
  queued: '⏳ queued',
  running: '🛠️ in progress',
  completed: '✅ delivered',
  failed: '❌ failed',
  cancelled: '🚫 cancelled',
  unknown: '• status unknown',
};

/** Empty while there are none. */
export async function writeDelegationSection(ownerEmail: string, appId: string): Promise<string> {
  const runs = await pollDelegationRuns({ ownerEmail, appId });
  if (runs.length === 0) return '';
  const lines = runs.map(
    ({ state, title, repo, provider }) =>
      `- ${STATE_LABEL[state]}: **${title}**${repo ? ` (${repo})` : ''} — ${provider}`,
  );
  return ['', '', '## 🛠️ Engineering delegations', ...lines].join('\n');
}
