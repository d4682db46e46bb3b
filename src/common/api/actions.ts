/** The owner's queue of proposed actions. */

import type { ExternalAction } from '../action-schemas.ts';
import type { ActionStatus } from '../action-types.ts';
import type { DelegationRunState } from '../delegation-runs.ts';
import { coreRoute } from './route.ts';

/** `too_early` waits for figures; `inconclusive` has too few of them. */
export type ExperimentOutcome = 'won' | 'lost' | 'neutral' | 'inconclusive' | 'too_early';

/** What an applied action brought, as last measured. */
export type ActionOutcome = {
  outcome: ExperimentOutcome;
  decided: boolean;
  summary: string;
  metric: string | null;
  /** In per cent. */
  deltaPct: number | null;
};

export type CofounderAction = {
  id: string;
  app_id: string | null;
  report_id: string | null;
  run_id: string | null;
  action_type: string;
  payload: ExternalAction;
  status: ActionStatus;
  created_at: string;
  reviewed_at: string | null;
  lastError: string | null;
  external_id: string | null;
  /** What the owner should know of its execution, such as when the change will show. */
  result_detail: string | null;
  /** Of a task that was handed to a coding agent. */
  run_status: string | null;
  run_status_checked_at: string | null;
  run_output: string | null;
};

export type ListedAction = CofounderAction & {
  /** Null while nothing was measured. */
  outcome: ActionOutcome | null;
};

export type ActionDecision = 'approved' | 'rejected';

/** What came of carrying out an action that was approved. */
export type ExecutionResult = {
  status: ActionStatus;
  externalId?: string;
  detail?: string;
  error?: string;
};

export type ActionFilter = {
  appId?: string;
  status?: ActionStatus;
  reportId?: string;
  runId?: string;
  id?: string;
  limit?: number;
};

/** A task that was handed to a coding agent, as the agent last spoke of it. */
export type DelegationRunSummary = {
  actionId: string;
  provider: string;
  title: string;
  repo: string | null;
  state: DelegationRunState;
  output: string | null;
  externalId: string;
};

type RunColumns = 'id' | 'run_status' | 'run_status_checked_at' | 'run_output' | 'external_id';

type BulkReview = {
  decision: ActionDecision;
  total: number;
  succeeded: number;
  failed: number;
  results: { actionId: string; ok: boolean; error?: string }[];
};

type ActionStats = {
  total: number;
  byStatus: Record<string, number>;
  proposed: number;
  failed: number;
  blocked: number;
};

export const actionRoutes = {
  listActions: coreRoute<ActionFilter, { actions: ListedAction[]; total: number }>()(
    'GET',
    '/cofounder/actions',
  ),
  getActionQueueStats: coreRoute<{ appId?: string }, ActionStats>()(
    'GET',
    '/cofounder/actions/stats',
  ),
  bulkReviewActions: coreRoute<{ actionIds: string[]; decision: ActionDecision }, BulkReview>()(
    'POST',
    '/cofounder/actions/bulk-review',
  ),
  reviewAction: coreRoute<
    { actionId: string; decision: ActionDecision },
    CofounderAction & { executionResult: ExecutionResult }
  >()('PATCH', '/cofounder/actions/:actionId/review'),
  /** Where nobody knew whether it was done, the owner has looked: it was. */
  confirmAction: coreRoute<
    { actionId: string },
    CofounderAction & { executionResult: ExecutionResult }
  >()('POST', '/cofounder/actions/:actionId/confirm'),
  deleteAction: coreRoute<{ actionId: string }, { id: string; deleted: true }>()(
    'DELETE',
    '/cofounder/actions/:actionId',
  ),
  restoreAction: coreRoute<{ actionId: string }, CofounderAction>()(
    'POST',
    '/cofounder/actions/:actionId/restore',
  ),
  /** `polled` is null when the agent didn't answer, or has ended already. */
  refreshDelegationRun: coreRoute<
    { actionId: string },
    Pick<CofounderAction, RunColumns> & { polled: DelegationRunSummary | null }
  >()('POST', '/cofounder/actions/:actionId/refresh-run'),
};
