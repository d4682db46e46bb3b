/** Hands an approved task to a coding agent, with what it should know of the repository. */

import { isoDaysAgo } from '#common/days.ts';
import { DAY_MS } from '#common/times.ts';
import { type ConnectedAccount, loadConnectedAccount } from '#server/connected-account.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { type ActionExecutionResult, type ActionProvider, refusal } from '../executor-interface.ts';
import type { DelegatedTask } from '../executors/coding-agents/delegated-task.ts';
import { githubTokenOf } from '../github-app/access-token.ts';
import { resolveGithubExecution, resolveGithubProviderConfig } from '../github-app/execution.ts';
import { openDelegationRuns, pollDelegationRuns } from './polling.ts';
import { fetchDelegateRepoContext } from './repository-context.ts';

const MAX_DELEGATIONS_PER_DAY = 10;
const MAX_INFLIGHT_DELEGATIONS = 3;

/** An agent that said nothing for so long may never end its run, and must not block the next one. */
const SILENT_MS = DAY_MS;

type Approved = { ownerEmail: string; appId: string; actionId: string };

export async function handOverTask(
  agent: ActionProvider,
  task: DelegatedTask,
  { ownerEmail, appId, actionId }: Approved,
  { credentials, config }: ConnectedAccount,
): Promise<ActionExecutionResult> {
  const refused = await whyNotNow(ownerEmail);
  if (refused) return refusal(refused, 'transient');
  const github = await optional(
    'GitHub for a task',
    null,
    loadConnectedAccount(ownerEmail, 'github'),
  );
  const repo = task.repo?.trim() || (github && repoOf(github, appId));
  if (!repo) return agent.execute(task, credentials, config);

  const payload = { ...task, repo };
  // Later messages name it.
  if (repo !== task.repo) {
    const change = supabase.from('cofounder_actions').update({ payload }).eq('id', actionId);
    await optional('the repository of a task', null, change);
  }
  const reading = github ? readContext(github, { ownerEmail, appId, repo }) : null;
  const repoContext = await optional('what is in a repository', null, Promise.resolve(reading));
  return agent.execute(payload, credentials, { ...config, ...(repoContext && { repoContext }) });
}

/** A sentence for the owner; null when the agents may get another task. */
async function whyNotNow(ownerEmail: string): Promise<string | null> {
  const { count } = await supabase
    .from('cofounder_actions')
    .select('id', { count: 'exact', head: true })
    .eq('owner_email', ownerEmail)
    .eq('action_type', 'engineering_delegate')
    .eq('status', 'applied')
    .gte('applied_at', `${isoDaysAgo(0)}T00:00:00Z`);
  if ((count ?? 0) >= MAX_DELEGATIONS_PER_DAY) {
    return `Daily engineering-delegation limit reached (${MAX_DELEGATIONS_PER_DAY}/day). Try again tomorrow or raise the cap.`;
  }
  if ((await countInFlight(ownerEmail)) < MAX_INFLIGHT_DELEGATIONS) return null;
  // Some may have ended since somebody last looked.
  await pollDelegationRuns({ ownerEmail });
  const inFlight = await countInFlight(ownerEmail);
  return inFlight < MAX_INFLIGHT_DELEGATIONS
    ? null
    : `Too many coding-agent runs still in flight (${inFlight}/${MAX_INFLIGHT_DELEGATIONS}). Wait for one to finish, then retry.`;
}

async function countInFlight(ownerEmail: string): Promise<number> {
  const { data } = await openDelegationRuns(ownerEmail);
  const heardSince = Date.now() - SILENT_MS;
  return data.filter(
    ({ run_status_checked_at, applied_at }) =>
      Date.parse(run_status_checked_at ?? applied_at ?? '') > heardSince,
  ).length;
}

function repoOf({ config }: ConnectedAccount, appId: string): string | null {
  const bound = resolveGithubProviderConfig(config, appId);
  return bound && `${bound.owner}/${bound.repo}`;
}

type Task = { ownerEmail: string; appId: string; repo: string };

async function readContext(
  { credentials, config }: ConnectedAccount,
  { ownerEmail, appId, repo }: Task,
): Promise<string | null> {
  const target = await resolveGithubExecution(credentials, config, appId, { ownerEmail });
  if (!target.ok) return null;
  const token = await githubTokenOf(target.execution.credentials);
  return fetchDelegateRepoContext({ ownerEmail, token, repo });
}
