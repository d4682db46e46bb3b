import { decisionRoutes } from '#common/api/decisions.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderQuery } from './requests.ts';

export const useDecisionLog = (appId: string | null, lookbackDays: number) =>
  useCofounderQuery(
    cofounderKeys.decisions,
    decisionRoutes.getDecisionLog,
    { appId: appId ?? '', lookbackDays },
    { enabled: appId !== null },
  );

/** Of all apps without an id. */
export const useScorecard = (appId: string | null, days: number) =>
  useCofounderQuery(
    cofounderKeys.scorecard,
    decisionRoutes.getScorecard,
    { appId, days },
    { staleTime: 30_000 },
  );
