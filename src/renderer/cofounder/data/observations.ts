import { observationRoutes } from '#common/api/observations.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderQuery } from './requests.ts';

/** The open ones. */
export const useHypotheses = (appId: string) =>
  useCofounderQuery(cofounderKeys.hypotheses, observationRoutes.listHypotheses, { appId });

/** What was changed in the last 90 days, and what came of it. */
export const useEvals = (appId: string) =>
  useCofounderQuery(cofounderKeys.experiments, observationRoutes.getEvals, { appId });

export const useReleases = (appId: string) =>
  useCofounderQuery(cofounderKeys.releases, observationRoutes.listReleaseIntelligence, { appId });
