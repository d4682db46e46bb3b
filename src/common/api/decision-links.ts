/** Links that decide without a sign-in. A browser opens them, so each answers with a page. */

import { coreRoute } from './route.ts';

export type DecisionLink = {
  decision: string;
  /** Over the subject's id and the owner. */
  sig?: string;
  owner?: string;
};

/** Programs open links too, for a preview or a scan: only the button of the opened page decides. */
export const decisionLinkRoutes = {
  showActionDecision: coreRoute<DecisionLink & { actionId: string }, never>()(
    'GET',
    '/cofounder/actions/:actionId/:decision',
  ),
  reviewActionFromSlack: coreRoute<DecisionLink & { actionId: string }, never>()(
    'POST',
    '/cofounder/actions/:actionId/:decision',
  ),
  showSuggestionDecision: coreRoute<DecisionLink & { patchId: string }, never>()(
    'GET',
    '/cofounder/suggestions/:patchId/:decision',
  ),
  reviewSuggestionFromLink: coreRoute<DecisionLink & { patchId: string }, never>()(
    'POST',
    '/cofounder/suggestions/:patchId/:decision',
  ),
};
