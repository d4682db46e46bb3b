import { onboardingRoutes } from '#common/api/onboarding.ts';
import { preferenceRoutes } from '#common/api/preferences.ts';
import { runRoutes } from '#common/api/runs.ts';
import { useApiChange } from '#renderer/data/api/hooks.ts';

export const useCofounderOnboard = () =>
  useApiChange(onboardingRoutes.onboardApp, preferenceRoutes.getPreferences, runRoutes.listRuns);
