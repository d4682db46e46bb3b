/** Setting the co-founder up for an app, and the apps that it watches beside it. */

import { coreRoute } from './route.ts';

export type OnboardingStep = 'queued' | 'skipped';

/** Something that the owner can start for the app, or why not yet. */
export type NextStep = {
  eligible: boolean;
  reason: string;
  /** What only the owner can add. */
  needs: 'model-key' | 'dataforseo' | 'store' | null;
};

export type NextSteps = { aiVisibility: NextStep; cofounderRun: NextStep };

export type OnboardingResult = {
  appId: number;
  steps: {
    preferences: 'ensured';
    keywords: OnboardingStep;
    /** They are being looked for, or nobody looks for any. */
    competitors: 'queued' | [];
    audit: OnboardingStep;
    companyContext: OnboardingStep;
  } & NextSteps;
};

export const onboardingRoutes = {
  onboardApp: coreRoute<
    { appId: number; country?: string; platform?: string; storeAppId?: string },
    OnboardingResult
  >()('POST', '/cofounder/onboard'),
  /** Anew, once the owner has added what was missing. */
  getNextSteps: coreRoute<{ appId: string }, NextSteps>()('GET', '/cofounder/onboard/:appId'),
  /** Reads a competitor's store page in the background. */
  trackCompetitor: coreRoute<{ competitorId: string; country?: string }, { queued: true }>()(
    'POST',
    '/cofounder/competitors/:competitorId/track',
  ),
};
