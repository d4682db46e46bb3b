/**
 * Runs the co-founder's background work in this process, one job at a time. What only keeps data up to
 * date takes turns of its own, so that a briefing doesn't wait for the stores' search limits.
 */

import { randomUUID } from 'node:crypto';
import { SCAN_TASK } from '#cofounder/ai-visibility/scan-task.ts';
import { DIGESTS } from '#cofounder/automation/digests.ts';
import { DELIVERY_TASK } from '#cofounder/automation/interrupted-runs.ts';
import { BRIEF_TASK } from '#cofounder/automation/passes.ts';
import { WHY_TASK } from '#common/api/why.ts';
import { errorMessage } from '#common/error-message.ts';
import { inTurn } from '#common/in-turn.ts';
import type { TaskId } from '#common/tasks.ts';
import { createLogger } from '#node/logger.ts';
import { type JobPayload, type JobRunner, JobRunnerError } from '#server/jobs.ts';
import { CLIP_TASK, ownerStudio } from '#server/owner-studio.ts';
import { finishing } from '#server/running-work.ts';
import { askForDiscovery } from './keyword-discovery.ts';

const log = createLogger('cofounder:jobs');

export type LocalJob = {
  id: string;
  taskId: string;
  status: 'queued' | 'running' | 'completed' | 'failed';
  queuedAt: string;
  startedAt: string | null;
  finishedAt: string | null;
  error: string | null;
  /** Of the payload, when it names them. */
  ownerEmail: string | null;
  appId: string | null;
};

/** The signal ends a job whose process is about to end. */
type JobHandler = (payload: JobPayload, jobId: string, signal: AbortSignal) => Promise<unknown>;

/** What each task runs, loaded when it is first needed. */
export type JobHandlers<Task extends string = string> = Readonly<
  Record<Task, () => Promise<JobHandler>>
>;

export const HANDLERS = {
  [BRIEF_TASK]: async () => (await import('#cofounder/brief/run/job.ts')).runBriefingJob,
  [WHY_TASK]: async () => (await import('#cofounder/agents/why-agent.ts')).runWhyJob,
  [SCAN_TASK]: async () => (await import('#cofounder/ai-visibility/scan.ts')).runScan,
  'bootstrap-company-context': async () =>
    (await import('#cofounder/knowledge/company-context-bootstrap.ts')).bootstrapCompanyContextTask
      .run,
  'cofounder-aso-mission-run': async () =>
    (await import('#cofounder/agents/aso-localization-mission/run.ts')).runLocalizationMission,
  [DELIVERY_TASK]: async () =>
    (await import('#cofounder/brief/run/delivery/finish-delivery.ts')).finishDelivery,
  [DIGESTS.email]: async () =>
    (await import('#cofounder/brief/run/delivery/digest.ts')).sendEmailDigest,
  [DIGESTS.telegram]: async () =>
    (await import('#cofounder/brief/run/delivery/digest.ts')).sendTelegramDigest,
  [DIGESTS.slack]: async () =>
    (await import('#cofounder/brief/run/delivery/digest.ts')).sendSlackDigest,
  [DIGESTS.phone]: async () =>
    (await import('#cofounder/brief/run/delivery/digest.ts')).sendPhoneDigest,
  'competitor-track-one': async () =>
    (await import('#cofounder/agents/competitor-tracking/tracking.ts')).runCompetitorTrack,
  'discover-app-keywords': async () => askForDiscovery('apple'),
  'discover-google-keywords': async () => askForDiscovery('google'),
  [CLIP_TASK]: async () => renderClipOf,
  'onboarding-audit': async () =>
    (await import('#integrations/growth/onboarding-audit/audit-task.ts')).runOnboardingAudit,
} satisfies Partial<JobHandlers<TaskId>>;

/** Nobody waits for these. They go one by one too, but none waits for those of another kind. */
const UNHURRIED: ReadonlySet<string> = new Set([
  SCAN_TASK,
  'competitor-track-one',
  'discover-app-keywords',
  'discover-google-keywords',
  'onboarding-audit',
  CLIP_TASK,
]);

/** On an owner's machine the main process makes it. */
async function renderClipOf({ clipId, ownerEmail }: JobPayload): Promise<void> {
  const studio = ownerStudio();
  if (!studio) throw new Error('No studio is here that could make the clip.');
  await studio.ugcRenderClip({ clipId: String(clipId), ownerEmail: String(ownerEmail) });
}

export type LocalJobRunner = JobRunner & {
  /** Every job since the start, in the order of their creation. */
  list: () => LocalJob[];
  /** The apps for which such a job waits or runs. */
  activeApps: (taskId: string, ownerEmail: string) => Set<string>;
  /** Returns when nothing waits or runs; jobs that are still delayed don't count. */
  idle: () => Promise<void>;
  /** Ends the running job, and from now on none starts. */
  close: () => void;
};

/** `onChange` hears of every job three times: queued, running, and completed or failed. */
export function createLocalJobRunner(
  onChange: (job: LocalJob) => void,
  handlers: JobHandlers = HANDLERS,
): LocalJobRunner {
  const jobs = new Map<string, LocalJob>();
  const idsByKey = new Map<string, string>();
  const turns = new Map<string, ReturnType<typeof inTurn>>();
  let unfinished = 0;
  const end = new AbortController();

  const supports = (taskId: string) => Object.hasOwn(handlers, taskId);

  function report(job: LocalJob): LocalJob {
    jobs.set(job.id, job);
    onChange(job);
    return job;
  }

  function enqueue(job: LocalJob, payload: JobPayload): void {
    unfinished += 1;
    // Dozens of apps are written about all morning: what the owner asks for meanwhile begins at once.
    const isUnhurried = UNHURRIED.has(job.taskId) || payload.triggerSource === 'schedule';
    const lane = isUnhurried ? job.taskId : 'awaited';
    const takeTurn = turns.getOrInsertComputed(lane, () => inTurn());
    takeTurn(() => run(job, payload)).finally(() => {
      unfinished -= 1;
    });
  }

  async function run(queued: LocalJob, payload: JobPayload): Promise<void> {
    if (end.signal.aborted) return;
    const { id, taskId } = queued;
    const job = report({ ...queued, status: 'running', startedAt: now() });
    const error = await finishing(handle(taskId, payload, id));
    if (error) log.warn('local job failed', { taskId, id, error });
    report({ ...job, status: error ? 'failed' : 'completed', error, finishedAt: now() });
  }

  /** Returns what went wrong, or null. */
  async function handle(taskId: string, payload: JobPayload, id: string): Promise<string | null> {
    try {
      const handler = await handlers[taskId]?.();
      await handler?.(payload, id, end.signal);
      return null;
    } catch (error) {
      return errorMessage(error);
    }
  }

  return {
    kind: 'local',
    supports,

    trigger: async (taskId, payload, { idempotencyKey, delay } = {}) => {
      if (!supports(taskId)) {
        throw new JobRunnerError('UNSUPPORTED', `${taskId} is not available in local mode yet.`);
      }
      const known = idempotencyKey && idsByKey.get(idempotencyKey);
      if (known) return { id: known };
      const job = report({
        id: `local_${randomUUID()}`,
        taskId,
        status: 'queued',
        queuedAt: now(),
        startedAt: null,
        finishedAt: null,
        error: null,
        ownerEmail: textOrNull(payload.ownerEmail),
        appId: textOrNull(payload.appId),
      });
      if (idempotencyKey) idsByKey.set(idempotencyKey, job.id);
      const delayMs = minutesOf(delay) * 60_000;
      if (delayMs > 0) setTimeout(() => enqueue(job, payload), delayMs).unref();
      else enqueue(job, payload);
      return { id: job.id };
    },

    list: () => [...jobs.values()],

    activeApps: (taskId, ownerEmail) => {
      const active = [...jobs.values()].filter(
        (job) =>
          job.taskId === taskId &&
          job.ownerEmail === ownerEmail &&
          (job.status === 'queued' || job.status === 'running'),
      );
      return new Set(active.flatMap(({ appId }) => appId ?? []));
    },

    idle: async () => {
      while (unfinished > 0) {
        await Promise.all([...turns.values()].map((takeTurn) => takeTurn(async () => undefined)));
      }
    },

    close: () => end.abort(new Error('Orvanta is closing.')),
  };
}

const now = () => new Date().toISOString();

const textOrNull = (value: unknown) =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : null;

function minutesOf(delay: string | undefined): number {
  return Number(/^(\d+)m$/.exec(delay ?? '')?.[1] ?? 0);
}
