/** Setting the co-founder up for an app, and the apps that it watches beside it. */

import { coreRoute } from './route.ts';

export type OnboardingStep = 'queued' | 'skipped';

export type OnboardingResult = {
  appId: number;
  steps: {
    preferences: 'ensured';
    keywords: OnboardingStep;
    /** They are being looked for, or nobody looks for any. */
    competitors: 'queued' | [];
    audit: OnboardingStep;
    companyContext: OnboardingStep;
    aiVisibility: { eligible: boolean; reason: string };
    cofounderRun: { eligible: boolean; reason: string };
  };
};

export const onboardingRoutes = {
  onboardApp: coreRoute<
    { appId: number; country?: string; platform?: string; storeAppId?: string },
    OnboardingResult
  >()('POST', '/cofounder/onboard'),
  /** Reads a competitor's store page in the background. */
  trackCompetitor: coreRoute<{ competitorId: string; country?: string }, { queued: true }>()(
    'POST',
    '/cofounder/competitors/:competitorId/track',
  ),
};
