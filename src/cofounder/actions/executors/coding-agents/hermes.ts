/** Starts a run on the owner's Hermes gateway, which works in its own clone of the repository. */

import type { DelegationRunState } from '#common/delegation-runs.ts';
import { type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { ServiceError } from '#common/service-error.ts';
import { type ActionProvider, refusal, WRITE_TIMEOUT_MS } from '../../executor-interface.ts';
import {
  assertTaskFor,
  buildDelegatePrompt,
  type DelegatedTask,
  delegateSessionKey,
  keyOf,
} from './delegated-task.ts';
import { askGateway, type Gateway, gatewayUrlOf } from './gateway.ts';

const READ_TIMEOUT_MS = 15_000;
const MAX_HEADER_CHARS = 256;

const gatewayOf = (credentials: LooseRecord, config: LooseRecord): Gateway => ({
  agent: 'hermes',
  baseUrl: gatewayUrlOf('hermes', config),
  key: keyOf(credentials),
});

export const HermesProvider: ActionProvider = {
  async execute(action, credentials, config) {
    assertTaskFor('hermes', action);
    const gateway = gatewayOf(credentials, config);
    const session = delegateSessionKey(config.appId, action.title);
    const { run_id } = await askGateway(gateway, '/v1/runs', {
      method: 'POST',
      headers: { 'X-Hermes-Session-Key': session.slice(0, MAX_HEADER_CHARS) },
      body: {
        input: buildDelegatePrompt(action, config.repoContext),
        session_id: session,
        instructions: instructionsFor(action, config.deliver),
      },
      timeoutMs: WRITE_TIMEOUT_MS,
    });
    return run_id
      ? { success: true, externalId: String(run_id) }
      : refusal('Hermes: gateway did not return a run_id');
  },

  async getRunStatus(runId, credentials, config) {
    const path = `/v1/runs/${encodeURIComponent(runId)}`;
    const options = { timeoutMs: READ_TIMEOUT_MS };
    const run = await askGateway(gatewayOf(credentials, config), path, options).catch(forgotten);
    const { status, output } = run;
    const text = output && typeof output === 'object' ? JSON.stringify(output) : output;
    return { state: mapHermesStatus(status), output: trimmedText(text) };
  },
};

/** A run that the gateway no longer knows has long ended. */
function forgotten(error: unknown): LooseRecord {
  if (error instanceof ServiceError && error.status === 404) return { status: 'completed' };
  throw error;
}

/** A request that the gateway answers only to its own key. */
export async function probeHermesGateway(
  credentials: LooseRecord,
  config: LooseRecord,
): Promise<string> {
  const gateway = gatewayOf(credentials, config);
  await askGateway(gateway, '/v1/models', { timeoutMs: READ_TIMEOUT_MS });
  return gateway.baseUrl;
}

function instructionsFor({ repo }: DelegatedTask, deliver: unknown): string {
  const clone = repo?.split('/').at(-1);
  return [
    'You are an engineering agent, and carry out a task that Launchmate hands over to you.',
    'Read the repository context in the task, and explore the codebase, before you implement anything.',
    repo && `Work in the repository ${repo}.`,
    clone &&
      `A local clone is expected at /root/repos/${clone}: change into it before you change anything.`,
    deliver && `When you have finished, deliver a summary to ${deliver}.`,
  ]
    .filter(Boolean)
    .join(' ');
}

const STATES: Readonly<Record<string, DelegationRunState>> = {
  started: 'queued',
  queued: 'queued',
  pending: 'queued',
  running: 'running',
  in_progress: 'running',
  stopping: 'running',
  completed: 'completed',
  succeeded: 'completed',
  done: 'completed',
  failed: 'failed',
  error: 'failed',
  cancelled: 'cancelled',
  canceled: 'cancelled',
};

const mapHermesStatus = (status: unknown): DelegationRunState =>
  STATES[String(status).toLowerCase()] ?? 'unknown';
