import { onboardingRoutes } from '#common/api/onboarding.ts';
import { callCofounder } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderChange } from './requests.ts';

export const useCofounderOnboard = () =>
  useCofounderChange(
    callCofounder(onboardingRoutes.onboardApp),
    cofounderKeys.preferences,
    cofounderKeys.runs,
  );
