import { type NextSteps, onboardingRoutes } from '#common/api/onboarding.ts';
import { preferenceRoutes } from '#common/api/preferences.ts';
import { runRoutes } from '#common/api/runs.ts';
import { useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';

export const useCofounderOnboard = () =>
  useApiChange(onboardingRoutes.onboardApp, preferenceRoutes.getPreferences, runRoutes.listRuns);

/** Once no store's account is connected, no briefing can be written. */
export const useIsStoreMissing = (appId: number | string | undefined): boolean => {
  const input = appId === undefined ? null : { appId: String(appId) };
  const { data } = useApiQuery(onboardingRoutes.getNextSteps, input, { staleTime: 0 });
  return data?.cofounderRun.needs === 'store';
};

/** `known` is what the set-up has answered. The owner may add what is missing in other places. */
export const useNextSteps = (appId: string, known: NextSteps): NextSteps =>
  useApiQuery(onboardingRoutes.getNextSteps, { appId }, { placeholderData: known, staleTime: 0 })
    .data ?? known;
