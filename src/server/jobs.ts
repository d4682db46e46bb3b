/**
 * Background work, started by the id of its task: on the user's machine in this process, in the hosted
 * service by its task service. Whoever starts work needn't know which.
 */

import type { StorePlatform } from '#common/store-platform.ts';
import { isTask } from '#common/tasks.ts';
import { requestJson } from '#node/request.ts';
import { config } from './config/config.ts';

export type JobTriggerOptions = {
  /** A second start with the same key starts nothing and answers the first one's id. */
  idempotencyKey?: string;
  tags?: string[];
  /** Whole minutes, such as `20m`. */
  delay?: string;
};

export type JobPayload = Record<string, unknown>;

export type JobRunner = {
  kind: 'local' | 'hosted';
  supports: (taskId: string) => boolean;
  /** Answers once the work is accepted, not when it is done; fails with a `JobRunnerError`. */
  trigger: (
    taskId: string,
    payload: JobPayload,
    options?: JobTriggerOptions,
  ) => Promise<{ id: string }>;
};

export class JobRunnerError extends Error {
  override readonly name = 'JobRunnerError';
  readonly code: 'NOT_CONFIGURED' | 'TRIGGER_ERROR' | 'UNSUPPORTED';

  constructor(code: JobRunnerError['code'], message: string) {
    super(message);
    this.code = code;
  }
}

const hostedRunner: JobRunner = {
  kind: 'hosted',
  supports: isTask,
  trigger: async (taskId, payload, { idempotencyKey, tags, delay } = {}) => {
    if (!isTask(taskId)) throw new JobRunnerError('UNSUPPORTED', `Nothing runs ${taskId}.`);
    const key = config.cofounder.triggerSecretKey;
    if (!key) {
      throw new JobRunnerError('NOT_CONFIGURED', 'Trigger.dev is not configured on the server.');
    }
    const options = idempotencyKey || tags || delay ? { idempotencyKey, tags, delay } : undefined;
    const path = `/api/v1/tasks/${taskId}/trigger`;
    const { id } = await requestJson('trigger-dev', path, {
      method: 'POST',
      headers: { Authorization: `Bearer ${key}` },
      body: { payload, options },
      toError: ({ text, message }) =>
        new JobRunnerError(
          'TRIGGER_ERROR',
          text ? `Trigger.dev rejected ${taskId}: ${text.slice(0, 300)}` : message,
        ),
    });
    return { id: String(id) };
  },
};

let localRunner: JobRunner | null = null;

/** Null returns to the hosted task service. */
export function setCofounderJobRunner(runner: JobRunner | null): void {
  localRunner = runner;
}

export function cofounderJobs(): JobRunner {
  return localRunner ?? hostedRunner;
}

export function runsJobsInProcess(): boolean {
  return cofounderJobs().kind === 'local';
}

/** Only a hosted service also starts work by the clock: elsewhere, what is saved for later never runs. */
export function hasTaskService(): boolean {
  return !runsJobsInProcess() && config.cofounder.triggerSecretKey !== '';
}

/** How fresh the store's figures are before a brief is written. */
export type ConnectorRefreshResult = {
  platform: string;
  /** The oldest last success among the platform's syncs. */
  lastSyncedAt: string | null;
  lastAttemptAt: string | null;
  outcome: 'fresh' | 'skipped' | 'synced' | 'failed' | 'timed_out' | 'not_connected';
  /** For the brief, where there is something to say. */
  detail?: string;
  durationMs: number;
};

/** Brings the platform's figures up to date; never fails. */
export type DataRefresher = (
  platform: StorePlatform,
  ownerEmail: string,
) => Promise<ConnectorRefreshResult>;

let preRunRefresher: DataRefresher | null = null;

export function setPreRunDataRefresher(refresher: DataRefresher | null): void {
  preRunRefresher = refresher;
}

/** Null where nothing syncs before a brief. */
export function getPreRunDataRefresher(): DataRefresher | null {
  return preRunRefresher;
}
