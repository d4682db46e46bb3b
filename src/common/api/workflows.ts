/** Workflows that the hosted service runs, by the clock or when something is noticed. */

import type { WorkflowGraph } from '../workflow-graph.ts';
import { coreRoute } from './route.ts';

export const WORKFLOW_STATUSES = ['draft', 'deployed', 'paused'] as const;

/** Only deployed ones run. */
export type WorkflowStatus = (typeof WORKFLOW_STATUSES)[number];

export type Workflow = {
  id: string;
  ownerEmail: string;
  /** Empty when it serves none. */
  appId: string;
  name: string;
  status: WorkflowStatus;
  graph: WorkflowGraph;
  scheduleCrons: string[];
  /** Of the crons. */
  timezone: string;
  /** Of the signals that start a run, when they are the app's. */
  triggerSignalKinds: string[];
  proposeMissionOnSuccess: boolean;
  emitSignalOnComplete: boolean;
  lastRunAt: string | null;
  nextRunAt: string | null;
  lastError: string | null;
  createdAt: string;
  updatedAt: string;
};

export type WorkflowRun = {
  status: 'running' | 'completed' | 'failed';
  startedAt: string;
  error: string | null;
  /** Of the last block. */
  output: unknown;
};

export type WorkflowSettings = Pick<
  Workflow,
  | 'appId'
  | 'status'
  | 'scheduleCrons'
  | 'timezone'
  | 'triggerSignalKinds'
  | 'proposeMissionOnSuccess'
  | 'emitSignalOnComplete'
>;

export const workflowRoutes = {
  /** What changed last comes first. */
  listWorkflows: coreRoute<
    { status?: WorkflowStatus; limit?: number },
    { count: number; workflows: Workflow[] }
  >()('GET', '/cofounder/workflows'),
  /** An id that is free makes a new one: whoever asks again with it gets no second. */
  upsertWorkflow: coreRoute<
    WorkflowSettings & Pick<Workflow, 'name' | 'graph'> & { id: string | null },
    { workflow: Workflow }
  >()('POST', '/cofounder/workflows'),
  getLatestWorkflowRun: coreRoute<{ workflowId: string }, { run: WorkflowRun | null }>()(
    'GET',
    '/cofounder/workflows/:workflowId/latest-run',
  ),
  runWorkflow: coreRoute<{ workflowId: string }, { triggerRunId: string; workflowId: string }>()(
    'POST',
    '/cofounder/workflows/:workflowId/run',
  ),
};
