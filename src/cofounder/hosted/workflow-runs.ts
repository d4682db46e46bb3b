/**
 * Runs deployed workflows, on a hosted service alone: the product's web application carries their blocks
 * out, and what follows from a run is decided here.
 */

import { z } from 'zod';
import type { Workflow } from '#common/api/workflows.ts';
import { errorMessage } from '#common/error-message.ts';
import { asArray, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { requestJson } from '#node/request.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';
import { config } from '#server/config/config.ts';
import { cofounderJobs, type JobPayload } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import { LOCALIZATION_MISSION } from '../agents/aso-localization-mission/run.ts';
import { proposeMission } from '../agents/missions.ts';
import { lastMissedToday, shouldCronRunNow } from '../automation/schedules.ts';
import { recordSignal } from '../automation/signals.ts';
import {
  completeWorkflowRun,
  getWorkflow,
  hasRunSince,
  listDeployedScheduledWorkflows,
  markWorkflowRunStarted,
  type RunStart,
  TRIGGER_SOURCES,
  WORKFLOW_RUN_TASK,
  WORKFLOW_UPDATE,
} from '../automation/workflows.ts';

const RUNNER_TIMEOUT_MS = 90_000;

type WorkflowRunResult = { runId: string; ok: boolean; error: string | null };

const payloadOf = z.object({
  workflowId: z.uuid(),
  triggerSource: z.enum(TRIGGER_SOURCES),
  signalIds: z.array(z.uuid()).default([]),
});

/** The task of one run. */
export function runWorkflowJob(payload: JobPayload, jobId: string): Promise<WorkflowRunResult> {
  const { workflowId, ...start } = payloadOf.parse(payload);
  return enqueueWorkflowExecution(workflowId, { ...start, triggerRunId: jobId });
}

const QUARTER_MS = 15 * 60_000;

/**
 * To be asked every quarter of an hour: so far are the clocks of some time zones from a full one. What
 * was missed in the last hours is made up for. A workflow that can't be started keeps none of the others
 * from it.
 */
export async function runWorkflowScheduler(now = new Date()): Promise<{ triggered: number }> {
  const started = await Promise.all(
    (await findDueScheduledWorkflows(now)).map(({ id, dueAt }) => {
      const payload = { workflowId: id, triggerSource: 'schedule' };
      const quarter = Math.floor(dueAt.getTime() / QUARTER_MS);
      // Two processes may look at the same moment.
      const once = { idempotencyKey: ['workflow', id, quarter].join(':') };
      const trigger = cofounderJobs().trigger(WORKFLOW_RUN_TASK, payload, once);
      return optional(`the scheduled run of workflow ${id}`, null, trigger);
    }),
  );
  return { triggered: started.filter(Boolean).length };
}

async function findDueScheduledWorkflows(now: Date): Promise<{ id: string; dueAt: Date }[]> {
  const found = (await listDeployedScheduledWorkflows()).map(async (workflow) => {
    const { id, scheduleCrons: crons, timezone: timeZone, updatedAt } = workflow;
    if (shouldCronRunNow({ crons, timeZone }, now)) return [{ id, dueAt: now }];
    const dueAt = lastMissedToday({ crons, timeZone }, now);
    // A schedule that the owner has set since is for the next day.
    if (!dueAt || Date.parse(updatedAt) > dueAt.getTime()) return [];
    return (await hasRunSince(id, dueAt)) ? [] : [{ id, dueAt }];
  });
  return (await Promise.all(found)).flat();
}

async function enqueueWorkflowExecution(
  workflowId: string,
  start: RunStart,
): Promise<WorkflowRunResult> {
  const workflow = await getWorkflow(workflowId);
  const refused = (error: string) => ({ runId: '', ok: false, error });
  if (!workflow) return refused('Workflow not found');
  if (workflow.status !== 'deployed') return refused('Workflow is not deployed');
  const runId = await markWorkflowRunStarted(workflow, start);
  try {
    const {
      ok,
      logs,
      output = null,
      error,
    } = await invokeWebWorkflowRunner(workflow, runId, start);
    const failure = trimmedText(error) ?? (ok ? null : 'Workflow run failed');
    await completeWorkflowRun(runId, workflowId, {
      status: ok ? 'completed' : 'failed',
      logs: asArray(logs),
      output,
      error: failure,
    });
    if (ok) {
      await optional('the signal of a workflow', undefined, tell(workflow, runId, start));
      await optional('the mission of a workflow', undefined, propose(workflow, runId, output));
    }
    return { runId, ok: Boolean(ok), error: failure };
  } catch (failure) {
    const error = errorMessage(failure) || 'Workflow run failed';
    const end = { status: 'failed', logs: [], output: null, error } as const;
    await completeWorkflowRun(runId, workflowId, end);
    return { runId, ok: false, error };
  }
}

/** Its answer; a refusal is raised in the runner's own words. */
async function invokeWebWorkflowRunner(
  workflow: Workflow,
  runId: string,
  { signalIds, triggerSource }: RunStart,
): Promise<LooseRecord> {
  const { webUrl, cronSecret } = config.workflowRunner;
  if (!cronSecret) throw new Error('CRON_SECRET is not configured');
  const { id, ownerEmail, appId, graph, proposeMissionOnSuccess, emitSignalOnComplete } = workflow;
  return requestJson({ name: 'Orvanta', address: webUrl }, '/api/cron/run-workflow', {
    method: 'POST',
    headers: { Authorization: `Bearer ${cronSecret}` },
    timeoutMs: RUNNER_TIMEOUT_MS,
    body: {
      workflowId: id,
      runId,
      ownerEmail,
      appId,
      graph,
      proposeMissionOnSuccess,
      emitSignalOnComplete,
      signalIds,
      triggerSource,
    },
    toError: ({ status, body, message }) =>
      new Error(trimmedText(body?.error) ?? (status ? `HTTP ${status}` : message)),
  });
}

async function tell(
  { id, ownerEmail, appId, name, emitSignalOnComplete }: Workflow,
  runId: string,
  { triggerSource }: RunStart,
): Promise<void> {
  if (!emitSignalOnComplete || !appId) return;
  await recordSignal({
    ownerEmail,
    appId,
    kind: WORKFLOW_UPDATE,
    severity: 'info',
    fingerprint: `workflow:${id}:${runId}`,
    summary: `Workflow “${name}” completed`,
    payload: { workflowId: id, runId, triggerSource },
  });
}

/** Where one is open already, it stays the only one. */
async function propose(
  { id, ownerEmail, appId, name, proposeMissionOnSuccess }: Workflow,
  runId: string,
  output: unknown,
): Promise<void> {
  if (!proposeMissionOnSuccess || !/^\d+$/.test(appId)) return;
  // Only the App Store takes texts from here.
  if ((await resolveAppListing(ownerEmail, appId)).platform !== 'apple') return;
  await proposeMission({
    ownerEmail,
    appId,
    kind: LOCALIZATION_MISSION,
    source: 'manual',
    title: `From workflow: ${name}`,
    objective: trimmedText(output) ?? `Proposed by workflow ${name}`,
    params: { sourceWorkflowId: id, sourceRunId: runId, output },
  });
}
