/** Links that decide without a sign-in. A browser opens them, so each answers with a page. */

import { route } from './route.ts';

export type DecisionLink = {
  decision: string;
  /** Over the subject's id and the owner. */
  sig?: string;
  owner?: string;
};

/** Programs open links too, for a preview or a scan: only the button of the opened page decides. */
export const decisionLinkRoutes = {
  showActionDecision: route<DecisionLink & { actionId: string }, never>(
    'GET',
    '/actions/:actionId/:decision',
  ),
  reviewActionFromSlack: route<DecisionLink & { actionId: string }, never>(
    'POST',
    '/actions/:actionId/:decision',
  ),
  showSuggestionDecision: route<DecisionLink & { patchId: string }, never>(
    'GET',
    '/suggestions/:patchId/:decision',
  ),
  reviewSuggestionFromLink: route<DecisionLink & { patchId: string }, never>(
    'POST',
    '/suggestions/:patchId/:decision',
  ),
};
