import type { ActionStatus } from '#cofounder/actions/action-model/action-queue.ts';
import type { ExternalAction } from '#cofounder/actions/action-model/external-action.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { apiSend } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { pollWhile, useCofounderChange, useCofounderQuery, withParameters } from './requests.ts';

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
  /** Of a task that was handed to a coding agent. */
  run_status: string | null;
  run_status_checked_at: string | null;
  run_output: string | null;
};

export type ActionDecision = 'approved' | 'rejected';

/** What came of carrying out an action that was approved. */
export type ExecutionResult = { status: ActionStatus; externalId?: string; error?: string };

type ActionFilter = {
  status?: ActionStatus;
  appId?: string;
  reportId?: string;
  runId?: string;
  limit?: number;
  enabled?: boolean;
};

export function useActions({ limit = 50, enabled, ...filter }: ActionFilter = {}) {
  const { status, appId, reportId, runId } = filter;
  return useCofounderQuery<{ actions: CofounderAction[]; total?: number }>(
    [
      ...cofounderKeys.actions,
      ...[status, appId, reportId, runId].map((one) => one ?? 'all'),
      limit,
    ],
    withParameters('/actions', { status, appId, reportId, runId, limit }),
    {
      enabled,
      retries: 1,
      refetchInterval: pollWhile(20_000, ({ actions }) =>
        actions.some(({ run_status }) => run_status === 'queued' || run_status === 'running'),
      ),
    },
  );
}

export const useReviewAction = () =>
  useCofounderChange(
    ({ actionId, decision }: { actionId: string; decision: ActionDecision }) =>
      apiSend<CofounderAction & { executionResult?: ExecutionResult }>(
        'PATCH',
        `/actions/${actionId}/review`,
        { decision },
      ),
    cofounderKeys.actions,
    cofounderKeys.decisions,
    // They tell which of their proposals are still open.
    cofounderKeys.askThreads,
  );

export const useBulkReviewActions = () =>
  useCofounderChange(
    (review: { actionIds: string[]; decision: ActionDecision }) =>
      apiSend<{
        decision: ActionDecision;
        total: number;
        succeeded: number;
        failed: number;
        results: { actionId: string; ok: boolean; error?: string }[];
      }>('POST', '/actions/bulk-review', review),
    cofounderKeys.actions,
    cofounderKeys.decisions,
  );

export const useDeleteAction = () =>
  useCofounderChange(
    ({ actionId }: { actionId: string }) =>
      apiSend<{ id: string; deleted: true }>('DELETE', `/actions/${actionId}`),
    cofounderKeys.actions,
    cofounderKeys.decisions,
  );

export const useRestoreAction = () =>
  useCofounderChange(
    ({ actionId }: { actionId: string }) =>
      apiSend<CofounderAction>('POST', `/actions/${actionId}/restore`),
    cofounderKeys.actions,
  );

export const useRefreshDelegationRun = () =>
  useCofounderChange(
    ({ actionId }: { actionId: string }) =>
      apiSend<LooseRecord>('POST', `/actions/${actionId}/refresh-run`),
    cofounderKeys.actions,
  );

type IntegrationIssue = { provider: string; providerLabel: string; issueType: string };

export const useIntegrationHealth = () =>
  useCofounderQuery<{ issues: IntegrationIssue[] }>(
    cofounderKeys.integrationHealth,
    '/integration-health',
  );

export const useSnoozeIntegrationHealth = () =>
  useCofounderChange(
    ({ provider, days }: { provider: string; days: number }) =>
      apiSend('POST', `/integration-health/${provider}/snooze`, { days }),
    cofounderKeys.integrationHealth,
  );

export const useResolveIntegrationHealth = () =>
  useCofounderChange(
    ({ provider }: { provider: string }) =>
      apiSend('POST', `/integration-health/${provider}/resolve`),
    cofounderKeys.integrationHealth,
  );
