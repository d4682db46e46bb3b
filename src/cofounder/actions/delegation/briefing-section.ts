/** What a briefing says of the tasks that coding agents work on. */

import type { ActionOf } from '#common/action-schemas.ts';
import type { DelegationRunSummary } from '#common/api/actions.ts';
import type { DailyReport } from '#common/daily-report-schemas.ts';
import { OPEN_RUN_STATES } from '#common/delegation-runs.ts';
import { timeDaysAgo } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { pollDelegationRuns } from './polling.ts';

const STATE_LABEL: Readonly<Record<DelegationRunSummary['state'], string>> = {
  queued: '⏳ queued',
  running: '🛠️ in progress',
  completed: '✅ delivered',
  failed: '❌ failed',
  cancelled: '🚫 cancelled',
  unknown: '• status unknown',
};

type Told = Pick<DelegationRunSummary, 'state' | 'title' | 'repo' | 'provider' | 'output'>;

const ENDED = Object.keys(STATE_LABEL).filter(
  (state) => !OPEN_RUN_STATES.includes(state as Told['state']),
);

const LIMIT = 20;
/** Before an app's first briefing. */
const FIRST_DAYS = 7;

/** Those that go on, and those that have ended since the briefing before this one. Empty without any. */
export async function writeDelegationSection(
  ownerEmail: string,
  appId: string,
  reportId: string,
): Promise<string> {
  const polled = await pollDelegationRuns({ ownerEmail, appId });
  const open = polled.filter(({ state }) => OPEN_RUN_STATES.includes(state));
  const lines = [...open.map(lineOf), ...(await endedRuns(ownerEmail, appId, reportId))];
  return lines.length > 0 ? ['', '', '## 🛠️ Engineering delegations', ...lines].join('\n') : '';
}

function lineOf({ state, title, repo, provider, output }: Told): string {
  const [pullRequest] = /https:\/\/\S+\/pull\/\d+/.exec(output ?? '') ?? [];
  const where = `${repo ? ` (${repo})` : ''} — ${provider}`;
  return `- ${STATE_LABEL[state]}: **${title}**${where}${pullRequest ? `, ${pullRequest}` : ''}`;
}

/** Somebody may have asked for their state since, and so have heard of their end first. */
async function endedRuns(ownerEmail: string, appId: string, reportId: string): Promise<string[]> {
  const ofApp = { owner_email: ownerEmail, app_id: appId };
  const { data: before } = await supabase
    .from('cofounder_reports')
    .select('created_at, report')
    .match(ofApp)
    .neq('id', reportId)
    .order('created_at', { ascending: false })
    .limit(1)
    .overrideTypes<{ report: Pick<DailyReport, 'briefingMarkdown'> }>()
    .maybeSingle();
  const { data } = await supabase
    .from('cofounder_actions')
    .select('payload, run_status, run_output')
    .match({ ...ofApp, status: 'applied', action_type: 'engineering_delegate' })
    .in('run_status', ENDED)
    .gte('run_status_checked_at', before?.created_at ?? timeDaysAgo(FIRST_DAYS))
    .order('run_status_checked_at', { ascending: false })
    .limit(LIMIT)
    .overrideTypes<{ payload: ActionOf<'engineering_delegate'>; run_status: Told['state'] }>();
  const lines = data.map(({ payload: { title, repo = null, provider }, run_status, run_output }) =>
    lineOf({ title, repo, provider, state: run_status, output: run_output }),
  );
  // A briefing is stored first, and then asks for the states: it may have told of these.
  const told = before?.report.briefingMarkdown?.split('\n') ?? [];
  return lines.filter((line) => !told.includes(line));
}
