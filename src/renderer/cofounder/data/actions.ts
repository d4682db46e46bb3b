import { type ActionFilter, actionRoutes } from '#common/api/actions.ts';
import { pollWhile } from '#renderer/data/api/hooks.ts';
import { callCofounder } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderChange, useCofounderQuery, useShownChange } from './requests.ts';

export const useActions = ({
  limit = 50,
  enabled,
  ...filter
}: ActionFilter & { enabled?: boolean } = {}) =>
  useCofounderQuery(
    cofounderKeys.actions,
    actionRoutes.listActions,
    { ...filter, limit },
    {
      enabled,
      retries: 1,
      refetchInterval: pollWhile(20_000, ({ actions }) =>
        actions.some(
          ({ status, lastError, run_status }) =>
            (status === 'approved' && !lastError) ||
            run_status === 'queued' ||
            run_status === 'running',
        ),
      ),
    },
  );

export const useReviewAction = () =>
  useShownChange(
    callCofounder(actionRoutes.reviewAction),
    cofounderKeys.actions,
    cofounderKeys.decisions,
    cofounderKeys.scorecard,
    // They tell which of their proposals are still open.
    cofounderKeys.askThreads,
    // An execution finds out whether a connection works.
    cofounderKeys.integrations,
    cofounderKeys.integrationHealth,
    // What was done is remembered.
    cofounderKeys.memoryEpisodes,
  );

export const useBulkReviewActions = () =>
  useCofounderChange(
    callCofounder(actionRoutes.bulkReviewActions),
    cofounderKeys.actions,
    cofounderKeys.decisions,
    cofounderKeys.memoryEpisodes,
  );

export const useDeleteAction = () =>
  useShownChange(
    callCofounder(actionRoutes.deleteAction),
    cofounderKeys.actions,
    cofounderKeys.decisions,
  );

export const useRestoreAction = () =>
  useShownChange(callCofounder(actionRoutes.restoreAction), cofounderKeys.actions);

/** The fresh state comes with the list. */
export const useRefreshDelegationRun = () =>
  useShownChange(callCofounder(actionRoutes.refreshDelegationRun), cofounderKeys.actions);
