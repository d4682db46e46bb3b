import { type ActionFilter, actionRoutes } from '#common/api/actions.ts';
import { askRoutes } from '#common/api/ask.ts';
import { decisionRoutes } from '#common/api/decisions.ts';
import { integrationHealthRoutes, integrationRoutes } from '#common/api/integrations.ts';
import { memoryRoutes } from '#common/api/memory.ts';
import { pollWhile, useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';

export const useActions = ({
  limit = 50,
  enabled = true,
  ...filter
}: ActionFilter & { enabled?: boolean } = {}) =>
  useApiQuery(actionRoutes.listActions, enabled ? { ...filter, limit } : null, {
    retries: 1,
    refetchInterval: pollWhile(20_000, ({ actions }) =>
      actions.some(
        ({ status, lastError, run_status }) =>
          (status === 'approved' && !lastError) ||
          run_status === 'queued' ||
          run_status === 'running',
      ),
    ),
  });

const OUTDATED_BY_REVIEW = [
  actionRoutes.listActions,
  decisionRoutes,
  // They tell which of their proposals are still open.
  askRoutes.listAskThreads,
  // An execution finds out whether a connection works.
  integrationRoutes.listIntegrations,
  integrationHealthRoutes,
  // What was done is remembered.
  memoryRoutes.listMemoryEpisodes,
];

export const useReviewAction = () => useApiChange(actionRoutes.reviewAction, ...OUTDATED_BY_REVIEW);

export const useConfirmAction = () =>
  useApiChange(actionRoutes.confirmAction, ...OUTDATED_BY_REVIEW);

export const useBulkReviewActions = () =>
  useApiChange(actionRoutes.bulkReviewActions, ...OUTDATED_BY_REVIEW);

export const useDeleteAction = () =>
  useApiChange(actionRoutes.deleteAction, actionRoutes.listActions, decisionRoutes.getDecisionLog);

export const useRestoreAction = () =>
  useApiChange(actionRoutes.restoreAction, actionRoutes.listActions);

/** The fresh state comes with the list. */
export const useRefreshDelegationRun = () =>
  useApiChange(actionRoutes.refreshDelegationRun, actionRoutes.listActions);
