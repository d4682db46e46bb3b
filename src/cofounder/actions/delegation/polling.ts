/** Asks the coding agents how far they are with the tasks that the owner let them have. */

import type { ExternalAction } from '#common/action-schemas.ts';
import type { DelegationRunSummary } from '#common/api/actions.ts';
import { OPEN_RUN_STATES } from '#common/delegation-runs.ts';
import { cutText } from '#common/short-text.ts';
import { type ConnectedAccount, loadConnectedAccount } from '#server/connected-account.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { atMostEvery } from '#server/owner-throttle.ts';

const LIMIT = 20;
const MAX_OUTPUT_CHARS = 8000;

type PollOptions = { ownerEmail: string; appId?: string | null; limit?: number };

type RunRow = {
  id: string;
  app_id: string;
  payload: ExternalAction;
  external_id: string;
  run_status: DelegationRunSummary['state'] | null;
};

/** Applied delegations whose end isn't known yet. */
export const openDelegationRuns = (ownerEmail: string) =>
  supabase
    .from('cofounder_actions')
    .select('id, app_id, payload, external_id, run_status, run_status_checked_at, applied_at')
    .eq('owner_email', ownerEmail)
    .eq('action_type', 'engineering_delegate')
    .eq('status', 'applied')
    .not('external_id', 'is', null)
    .or(`run_status.is.null,run_status.in.(${OPEN_RUN_STATES.join(',')})`)
    .order('applied_at', { ascending: false });

/** The newest come first. A run whose agent doesn't answer keeps its state, and is left out. */
export async function pollDelegationRuns({
  ownerEmail,
  appId,
  limit = LIMIT,
}: PollOptions): Promise<DelegationRunSummary[]> {
  const runs = openDelegationRuns(ownerEmail);
  if (appId) runs.eq('app_id', appId);
  const { data } = await runs.limit(limit).overrideTypes<RunRow>();
  const accounts = new Map<string, Promise<ConnectedAccount | null>>();
  const summaries: DelegationRunSummary[] = [];
  for (const row of data) {
    if (row.payload.type !== 'engineering_delegate') continue;
    const { provider } = row.payload;
    const account = accounts.get(provider) ?? loadConnectedAccount(ownerEmail, provider);
    accounts.set(provider, account);
    const summary = await optional(`the run of ${row.id}`, null, readRun(row, account));
    if (summary) summaries.push(summary);
  }
  return summaries;
}

async function readRun(
  { id, app_id: appId, payload, external_id: externalId, run_status }: RunRow,
  reading: Promise<ConnectedAccount | null>,
): Promise<DelegationRunSummary | null> {
  if (payload.type !== 'engineering_delegate') return null;
  const { provider, title, repo = null } = payload;
  const known = { actionId: id, provider, title, repo, externalId };
  // Schedules ask every minute, and mostly nothing runs.
  const { PROVIDER_MAP } = await import('../providers.ts');
  const executor = PROVIDER_MAP.get(provider);
  if (!executor?.getRunStatus) return { ...known, state: run_status ?? 'running', output: null };
  const account = await reading;
  if (!account) return null;
  const config = { ...account.config, appId };
  const { state, output } = await executor.getRunStatus(externalId, account.credentials, config);
  await supabase
    .from('cofounder_actions')
    .update({
      run_status: state,
      run_status_checked_at: new Date().toISOString(),
      ...(output && { run_output: cutText(output, MAX_OUTPUT_CHARS) }),
    })
    .eq('id', id);
  return { ...known, state, output };
}

const isDue = atMostEvery(60_000);

/** For lists and schedules, which don't wait for it. */
export async function keepDelegationRunsCurrent(ownerEmail: string): Promise<void> {
  if (!isDue(ownerEmail)) return;
  await optional('the runs of coding agents', [], pollDelegationRuns({ ownerEmail }));
}
