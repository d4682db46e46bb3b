/** The owner's workflows, as the hosted service runs them. */

import { WORKFLOW_STATUSES, type Workflow, type workflowRoutes } from '#common/api/workflows.ts';
import { errorMessage } from '#common/error-message.ts';
import { asArray, fieldsOf, trimmedText } from '#common/loose-values.ts';
import { cutText } from '#common/short-text.ts';
import type { WorkflowGraph } from '#common/workflow-graph.ts';
import type { Handler } from '#server/api/area.ts';
import { appsOfSeat, isAppOfSeat, limitOf, ownerOf, refuseSeat } from '#server/api/requests.ts';
import { error, ok, type ServerContext } from '#server/http.ts';
import { cofounderJobs, hasTaskService } from '#server/jobs.ts';
import * as store from '../automation/workflows.ts';

const WORKFLOWS = 50;
const MAX_WORKFLOWS = 200;
const MAX_NAME_CHARS = 120;

export const listWorkflows: Handler<typeof workflowRoutes.listWorkflows> = async (
  c,
  { status, limit },
) => {
  const workflows = await store.listWorkflows(ownerOf(c), {
    status: WORKFLOW_STATUSES.find((known) => known === status),
    withinApps: appsOfSeat(c),
    limit: limitOf(limit, WORKFLOWS, MAX_WORKFLOWS),
  });
  return ok(c, { count: workflows.length, workflows });
};

export const upsertWorkflow: Handler<typeof workflowRoutes.upsertWorkflow> = async (c, given) => {
  const name = trimmedText(given.name);
  if (!name) return error(c, 'BAD_REQUEST', 'name is required', 400);
  const asked = given.status ?? 'draft';
  const status = WORKFLOW_STATUSES.find((known) => known === asked);
  if (!status) return error(c, 'BAD_REQUEST', 'invalid status', 400);
  const { nodes, edges } = fieldsOf(given.graph);
  if (!Array.isArray(nodes) || !Array.isArray(edges)) {
    return error(c, 'BAD_REQUEST', 'graph.nodes and graph.edges are required', 400);
  }
  if (status === 'deployed' && !hasTaskService()) {
    const message =
      "Workflows don't run by themselves on this computer. Use Run to start this one.";
    return error(c, 'UNAVAILABLE', message, 503);
  }
  const appId = trimmedText(given.appId) ?? '';
  const id = trimmedText(given.id);
  const known = id && (await store.getWorkflow(id));
  if (!isAppOfSeat(c, appId) || (known && !isAppOfSeat(c, known.appId))) return refuseSeat(c);
  const workflow = await store.upsertWorkflow(id, {
    ownerEmail: ownerOf(c),
    appId,
    name: cutText(name, MAX_NAME_CHARS),
    status,
    graph: { nodes, edges } as WorkflowGraph,
    scheduleCrons: textsOf(given.scheduleCrons),
    timezone: trimmedText(given.timezone) ?? 'UTC',
    triggerSignalKinds: textsOf(given.triggerSignalKinds),
    proposeMissionOnSuccess: Boolean(given.proposeMissionOnSuccess),
    emitSignalOnComplete: given.emitSignalOnComplete !== false,
  });
  return workflow ? ok(c, { workflow }) : error(c, 'NOT_FOUND', 'Workflow not found', 404);
};

const textsOf = (list: unknown) => asArray(list).flatMap((text) => trimmedText(text) ?? []);

/** Null for one of another owner, or outside the seat. */
async function ownWorkflow(c: ServerContext, workflowId: unknown): Promise<Workflow | null> {
  const workflow = await store.getWorkflow(String(workflowId).trim());
  return workflow?.ownerEmail === ownerOf(c) && isAppOfSeat(c, workflow.appId) ? workflow : null;
}

export const getLatestWorkflowRun: Handler<typeof workflowRoutes.getLatestWorkflowRun> = async (
  c,
  { workflowId },
) => {
  const workflow = await ownWorkflow(c, workflowId);
  if (!workflow) return error(c, 'NOT_FOUND', 'Workflow not found', 404);
  return ok(c, { run: await store.getLatestRun(workflow.id) });
};

export const runWorkflow: Handler<typeof workflowRoutes.runWorkflow> = async (
  c,
  { workflowId },
) => {
  const workflow = await ownWorkflow(c, workflowId);
  if (!workflow) return error(c, 'NOT_FOUND', 'Workflow not found', 404);
  if (workflow.status !== 'deployed') {
    const message = 'Deploy the workflow before running in production';
    return error(c, 'NOT_DEPLOYED', message, 409);
  }
  try {
    const payload = { workflowId: workflow.id, triggerSource: 'manual' };
    const run = await cofounderJobs().trigger(store.WORKFLOW_RUN_TASK, payload);
    return ok(c, { triggerRunId: run.id, workflowId: workflow.id }, 202);
  } catch (failure) {
    return error(c, 'TRIGGER_ERROR', errorMessage(failure), 500);
  }
};
