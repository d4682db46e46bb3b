/** The workflows of all owners, and their runs by the hosted service. */

import { allRows } from '#common/all-rows.ts';
import type { Workflow, WorkflowRun, WorkflowStatus } from '#common/api/workflows.ts';
import { camelCased } from '#common/camel-cased.ts';
import { type TableRow, unlessRefused } from '#common/database.ts';
import { asArray, fieldsOf } from '#common/loose-values.ts';
import { MINUTE_MS } from '#common/times.ts';
import type { WorkflowGraph } from '#common/workflow-graph.ts';
import { supabase } from '#server/database/client.ts';
import { cofounderJobs, hasTaskService } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import { CUT_OFF } from './routines.ts';

/** One run, on a hosted service. */
export const WORKFLOW_RUN_TASK = 'cofounder-workflow-run';

export const TRIGGER_SOURCES = ['manual', 'schedule', 'signal', 'api'] as const;

type TriggerSource = (typeof TRIGGER_SOURCES)[number];

const WORKFLOWS = 50;

const workflows = () => supabase.from('cofounder_workflows');

/** What changed last comes first. */
export async function listWorkflows(
  ownerEmail: string,
  {
    status,
    withinApps,
    limit = WORKFLOWS,
  }: {
    status?: WorkflowStatus | undefined;
    /** All of them when null. */
    withinApps?: readonly string[] | null;
    limit?: number;
  } = {},
): Promise<Workflow[]> {
  const listed = workflows().select().eq('owner_email', ownerEmail);
  if (status) listed.eq('status', status);
  if (withinApps) listed.in('app_id', withinApps);
  const { data } = await listed.order('updated_at', { ascending: false }).limit(limit);
  return data.map(rowToWorkflow);
}

/** Of any owner: whoever acts for one compares it. */
export async function getWorkflow(id: string): Promise<Workflow | null> {
  const reading = workflows().select().eq('id', id).maybeSingle();
  const row = (await unlessRefused('no such value', reading))?.data;
  return row ? rowToWorkflow(row) : null;
}

type WorkflowInput = Omit<
  Workflow,
  'id' | 'lastRunAt' | 'nextRunAt' | 'lastError' | 'createdAt' | 'updatedAt'
>;

/** Null when the id is another owner's, or none; without one, or with a free one, a new workflow is made. */
export async function upsertWorkflow(
  id: string | null,
  workflow: WorkflowInput,
): Promise<Workflow | null> {
  const row = {
    owner_email: workflow.ownerEmail,
    app_id: workflow.appId,
    name: workflow.name,
    status: workflow.status,
    graph: workflow.graph,
    schedule_crons: workflow.scheduleCrons,
    timezone: workflow.timezone,
    trigger_signal_kinds: workflow.triggerSignalKinds,
    propose_mission_on_success: workflow.proposeMissionOnSuccess,
    emit_signal_on_complete: workflow.emitSignalOnComplete,
    next_run_at: null,
    last_error: null,
  };
  const update = () =>
    workflows().update(row).eq('id', String(id)).eq('owner_email', workflow.ownerEmail);
  const insert = () => workflows().insert({ ...row, ...(id && { id }) });
  for (const write of id ? [update, insert] : [insert]) {
    const writing = unlessRefused('no such value', write().select().maybeSingle());
    const saved = (await unlessRefused('there already', writing))?.data;
    if (saved) return rowToWorkflow(saved);
  }
  return null;
}

/** Of all owners. */
export async function listDeployedScheduledWorkflows(): Promise<Workflow[]> {
  const rows = await allRows((from, to) =>
    workflows().select().eq('status', 'deployed').order('id').range(from, to),
  );
  return rows.map(rowToWorkflow).filter(({ scheduleCrons }) => scheduleCrons.length > 0);
}

async function listDeployedWorkflowsForSignal({
  ownerEmail,
  appId,
  kind,
}: {
  ownerEmail: string;
  appId: string;
  kind: string;
}): Promise<Workflow[]> {
  const { data } = await workflows()
    .select()
    .match({ owner_email: ownerEmail, app_id: appId, status: 'deployed' })
    .contains('trigger_signal_kinds', [kind])
    .limit(WORKFLOWS);
  return data.map(rowToWorkflow);
}

/** What a run tells of its end; started by it, a workflow would run for ever. */
export const WORKFLOW_UPDATE = 'workflow_update';

/** Those that the owner has deployed for such signals. One that can't be started keeps no other from it. */
export async function startWorkflowsForSignal(signal: {
  id: string;
  ownerEmail: string;
  appId: string;
  kind: string;
}): Promise<void> {
  if (!hasTaskService() || signal.kind === WORKFLOW_UPDATE) return;
  for (const { id: workflowId } of await listDeployedWorkflowsForSignal(signal)) {
    const payload = { workflowId, triggerSource: 'signal', signalIds: [signal.id] };
    const trigger = cofounderJobs().trigger(WORKFLOW_RUN_TASK, payload);
    await optional(`the run of workflow ${workflowId} for a signal`, null, trigger);
  }
}

export type RunStart = {
  triggerSource: TriggerSource;
  signalIds: string[];
  triggerRunId: string | null;
};

/** Answers the run's id. */
export async function markWorkflowRunStarted(
  { id, ownerEmail, appId }: Workflow,
  { triggerSource, signalIds, triggerRunId }: RunStart,
): Promise<string> {
  const { data } = await supabase
    .from('cofounder_workflow_runs')
    .insert({
      workflow_id: id,
      owner_email: ownerEmail,
      app_id: appId,
      trigger_source: triggerSource,
      signal_ids: signalIds,
      trigger_run_id: triggerRunId,
    })
    .select('id')
    .single();
  return data.id;
}

type RunEnd = {
  status: 'completed' | 'failed';
  logs: readonly unknown[];
  output: unknown;
  error: string | null;
};

export async function completeWorkflowRun(
  runId: string,
  workflowId: string,
  { status, logs, output, error }: RunEnd,
): Promise<void> {
  const now = new Date().toISOString();
  await supabase
    .from('cofounder_workflow_runs')
    .update({ status, logs, output, error, completed_at: now })
    .eq('id', runId);
  await workflows()
    .update({ last_run_at: now, last_error: error, next_run_at: null })
    .eq('id', workflowId);
}

/** No run takes that long: its process is gone. */
const LONGEST_RUN_MS = 30 * MINUTE_MS;

/** They aren't started again: some of their blocks may have done what they do. */
export async function endLostWorkflowRuns(now = new Date()): Promise<void> {
  const { data: lost } = await supabase
    .from('cofounder_workflow_runs')
    .select('id, workflow_id')
    .eq('status', 'running')
    .lt('started_at', new Date(now.getTime() - LONGEST_RUN_MS).toISOString());
  for (const { id, workflow_id: workflowId } of lost) {
    const end = { status: 'failed', logs: [], output: null, error: CUT_OFF } as const;
    await completeWorkflowRun(id, workflowId, end);
  }
}

export async function hasRunSince(workflowId: string, since: Date): Promise<boolean> {
  const { data } = await supabase
    .from('cofounder_workflow_runs')
    .select('id')
    .eq('workflow_id', workflowId)
    .gte('started_at', since.toISOString())
    .limit(1);
  return data.length > 0;
}

export async function getLatestRun(workflowId: string): Promise<WorkflowRun | null> {
  const { data: run } = await supabase
    .from('cofounder_workflow_runs')
    .select('status, started_at, error, output')
    .eq('workflow_id', workflowId)
    .order('started_at', { ascending: false })
    .limit(1)
    .maybeSingle();
  if (!run) return null;
  const { status, started_at: startedAt, error, output } = run;
  return { status: status as WorkflowRun['status'], startedAt, error, output };
}

const rowToWorkflow = (row: TableRow<'cofounder_workflows'>): Workflow => ({
  ...camelCased(row),
  appId: row.app_id ?? '',
  status: row.status as WorkflowStatus,
  graph: graphOf(row.graph),
  scheduleCrons: row.schedule_crons ?? [],
  timezone: row.timezone ?? 'UTC',
  triggerSignalKinds: row.trigger_signal_kinds ?? [],
  proposeMissionOnSuccess: row.propose_mission_on_success ?? false,
  emitSignalOnComplete: row.emit_signal_on_complete ?? true,
});

function graphOf(stored: unknown): WorkflowGraph {
  const { nodes, edges } = fieldsOf(stored);
  return { nodes: asArray(nodes), edges: asArray(edges) } as WorkflowGraph;
}
