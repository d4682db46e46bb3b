import { asoReviewRoutes } from '#common/api/aso-review.ts';
import { callCofounder } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderQuery, useShownChange } from './requests.ts';

export const useAsoReview = (appId: string) =>
  useCofounderQuery(
    cofounderKeys.asoReview,
    asoReviewRoutes.getAsoReview,
    { appId },
    { retries: 1 },
  );

export const useApplyAsoReview = () =>
  useShownChange(
    callCofounder(asoReviewRoutes.applyAsoReviewSelection),
    cofounderKeys.asoReview,
    cofounderKeys.actions,
    cofounderKeys.memoryEpisodes,
  );

export const useDismissAsoKeyword = () =>
  useShownChange(
    callCofounder(asoReviewRoutes.dismissAsoReviewKeyword),
    cofounderKeys.asoReview,
    cofounderKeys.memoryFacts,
  );
