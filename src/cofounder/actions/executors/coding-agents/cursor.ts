/** Has a Cursor cloud agent do the task: it works on the GitHub repository and opens a pull request. */

import type { DelegationRunState } from '#common/delegation-runs.ts';
import { asArray, fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { ServiceError } from '#common/service-error.ts';
import { cutText } from '#common/short-text.ts';
import { type RequestFailure, type RequestOptions, requestJson } from '#node/request.ts';
import { type ActionProvider, refusal } from '../../executor-interface.ts';
import { assertTaskFor, buildDelegatePrompt, delegateSessionKey, keyOf } from './delegated-task.ts';

const CREATE_TIMEOUT_MS = 25_000;
const STATUS_TIMEOUT_MS = 15_000;

const MAX_NAME_CHARS = 100;
const MAX_ERROR_CHARS = 300;

export const CursorProvider: ActionProvider = {
  async execute(action, credentials, { repoContext, appId, defaultBranch, model }) {
    assertTaskFor('cursor', action);
    const key = keyOf(credentials);
    const repo = trimmedText(action.repo);
    if (!repo) {
      return refusal(
        'Cursor: target repo is required (owner/repo) — connect GitHub and map the app repo first',
        'config',
      );
    }
    const url = repoToGithubUrl(repo);
    if (!url) {
      return refusal(
        `Cursor: invalid repo "${repo}" — expected owner/repo with a GitHub remote`,
        'config',
      );
    }
    const modelId = trimmedText(model);
    const body = {
      name: delegateSessionKey(appId, action.title).slice(0, MAX_NAME_CHARS),
      prompt: { text: buildDelegatePrompt(action, repoContext) },
      repos: [{ url, startingRef: trimmedText(defaultBranch) ?? 'main' }],
      autoCreatePR: true,
      mode: 'agent',
      ...(modelId && { model: { id: modelId } }),
    };
    const options = { method: 'POST', body, timeoutMs: CREATE_TIMEOUT_MS };
    const answer = await cursorFetch(key, '/v1/agents', options);
    const [agent, run] = [fieldsOf(answer.agent), fieldsOf(answer.run)];
    const agentId = trimmedText(agent.id) ?? trimmedText(run.agentId);
    const runId = trimmedText(run.id) ?? trimmedText(agent.latestRunId);
    return agentId && runId
      ? { success: true, externalId: `${agentId}/${runId}` }
      : refusal('Cursor: API did not return agent/run ids');
  },

  async getRunStatus(externalId, credentials) {
    const [agentId, runId] = externalId.split('/').map(encodeURIComponent);
    if (!agentId || !runId) throw new Error('Cursor: invalid external id format');
    const path = `/v1/agents/${agentId}/runs/${runId}`;
    const options = { timeoutMs: STATUS_TIMEOUT_MS };
    const run = await cursorFetch(keyOf(credentials), path, options).catch(forgotten);
    const state = mapCursorStatus(run.status);
    return { state, output: FINAL.has(state) ? formatRunOutput(run) : null };
  },
};

/** A run that Cursor no longer knows has long ended. */
function forgotten(error: unknown): LooseRecord {
  if (error instanceof ServiceError && error.status === 404) return { status: 'FINISHED' };
  throw error;
}

/** One request, which the service answers only to a key that it knows. */
export async function probeCursorApi(apiKey: string): Promise<void> {
  await cursorFetch(apiKey, '/v1/models', { timeoutMs: STATUS_TIMEOUT_MS });
}

const cursorFetch = (apiKey: string, path: string, options: RequestOptions): Promise<LooseRecord> =>
  requestJson('cursor', path, {
    // The key is the user's name, without a password.
    headers: { Authorization: `Basic ${Buffer.from(`${apiKey}:`).toString('base64')}` },
    toError: failureOf,
    ...options,
  });

function failureOf(failure: RequestFailure): ServiceError {
  const { service, status, kind, body, message } = failure;
  const text = (body && cursorErrorDetail(body)) ?? message;
  const told = status === null ? text : `${text} (HTTP ${status})`;
  return new ServiceError(service, status, kind.toUpperCase(), told, failure);
}

function cursorErrorDetail({ error, message }: LooseRecord): string | null {
  const told = error ?? message;
  if (typeof told !== 'object') return trimmedText(told);
  const { message: sentence, code } = fieldsOf(told);
  if (typeof sentence !== 'string') return cutText(JSON.stringify(told), MAX_ERROR_CHARS);
  return typeof code === 'string' ? `${sentence} [${code}]` : sentence;
}

const STATES: Readonly<Record<string, DelegationRunState>> = {
  CREATING: 'queued',
  PENDING: 'queued',
  RUNNING: 'running',
  FINISHED: 'completed',
  ERROR: 'failed',
  EXPIRED: 'failed',
  CANCELLED: 'cancelled',
  CANCELED: 'cancelled',
};

const FINAL: ReadonlySet<DelegationRunState> = new Set(['completed', 'failed', 'cancelled']);

const mapCursorStatus = (status: unknown): DelegationRunState =>
  STATES[String(status).toUpperCase()] ?? 'unknown';

/** What the agent says of its work, and where that work is. */
function formatRunOutput({ result, git }: LooseRecord): string | null {
  const branches = asArray(fieldsOf(git).branches).map(fieldsOf);
  const first = (member: string) => branches.flatMap((one) => trimmedText(one[member]) ?? [])[0];
  const [pullRequest, branch] = [first('prUrl'), first('branch')];
  const place = pullRequest ? `PR: ${pullRequest}` : branch && `Branch: ${branch}`;
  return [trimmedText(result), place].filter(Boolean).join('\n\n') || null;
}

/** Models name a repository by its address now and then. */
function repoToGithubUrl(repo: string): string | null {
  const name = /^(?:https:\/\/github\.com\/)?([\w.-]+\/[\w.-]+?)(?:\.git)?\/?$/.exec(repo)?.[1];
  return name ? `https://github.com/${name}` : null;
}
