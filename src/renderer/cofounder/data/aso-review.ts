import { actionRoutes } from '#common/api/actions.ts';
import { asoReviewRoutes as routes } from '#common/api/aso-review.ts';
import { memoryRoutes } from '#common/api/memory.ts';
import { useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';

export const useAsoReview = (appId: string) =>
  useApiQuery(routes.getAsoReview, { appId }, { retries: 1 });

export const useApplyAsoReview = () =>
  useApiChange(
    routes.applyAsoReviewSelection,
    routes,
    actionRoutes.listActions,
    memoryRoutes.listMemoryEpisodes,
  );

export const useDismissAsoKeyword = () =>
  useApiChange(routes.dismissAsoReviewKeyword, routes, memoryRoutes.listMemoryFacts);
