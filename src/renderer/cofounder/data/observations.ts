import { observationRoutes } from '#common/api/observations.ts';
import { useApiQuery } from '#renderer/data/api/hooks.ts';

/** The open ones. */
export const useHypotheses = (appId: string) =>
  useApiQuery(observationRoutes.listHypotheses, { appId });

/** What was changed in the last 90 days, and what came of it. */
export const useEvals = (appId: string) => useApiQuery(observationRoutes.getEvals, { appId });

export const useReleases = (appId: string) =>
  useApiQuery(observationRoutes.listReleaseIntelligence, { appId });
