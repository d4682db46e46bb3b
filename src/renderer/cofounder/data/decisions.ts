import { decisionRoutes } from '#common/api/decisions.ts';
import { useApiQuery } from '#renderer/data/api/hooks.ts';

export const useDecisionLog = (appId: string | null, lookbackDays: number) =>
  useApiQuery(decisionRoutes.getDecisionLog, appId === null ? null : { appId, lookbackDays });

/** Of all apps without an id. */
export const useScorecard = (appId: string | null, days: number) =>
  useApiQuery(decisionRoutes.getScorecard, { appId, days }, { staleTime: 30_000 });
