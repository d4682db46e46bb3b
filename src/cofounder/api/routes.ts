/**
 * The co-founder's API. Its routes stand in the contract, an area is one line here; a handler's module
 * loads with its first request, so that the start waits for none of them.
 */

import type { Hono, MiddlewareHandler } from 'hono';
import { actionRoutes } from '#common/api/actions.ts';
import { agentTemplateRoutes } from '#common/api/agent-templates.ts';
import { aiVisibilityScanRoutes } from '#common/api/ai-visibility.ts';
import { alertRoutes } from '#common/api/alerts.ts';
import { askRoutes } from '#common/api/ask.ts';
import { asoReviewRoutes } from '#common/api/aso-review.ts';
import { companyRoutes } from '#common/api/company.ts';
import { decisionLinkRoutes } from '#common/api/decision-links.ts';
import { decisionRoutes } from '#common/api/decisions.ts';
import { documentRoutes } from '#common/api/documents.ts';
import { customWebhookRoutes, inboundEventRoutes } from '#common/api/inbound-events.ts';
import { integrationHealthRoutes, integrationRoutes } from '#common/api/integrations.ts';
import { knowledgePatchRoutes } from '#common/api/knowledge-patches.ts';
import { knowledgeSourceRoutes } from '#common/api/knowledge-sources.ts';
import { ledgerRoutes } from '#common/api/ledger.ts';
import { memoryRoutes, memoryTransferRoutes } from '#common/api/memory.ts';
import { missionRoutes } from '#common/api/missions.ts';
import { oauthCallbackRoutes, oauthRoutes } from '#common/api/oauth.ts';
import { observationRoutes } from '#common/api/observations.ts';
import { onboardingRoutes } from '#common/api/onboarding.ts';
import { preferenceRoutes } from '#common/api/preferences.ts';
import { publicDiaryRoutes } from '#common/api/public-diary.ts';
import { routineRoutes } from '#common/api/routines.ts';
import { runRoutes } from '#common/api/runs.ts';
import { signalRoutes } from '#common/api/signals.ts';
import { keptKeyRoutes } from '#common/api/store-accounts.ts';
import { telegramNewsRoutes } from '#common/api/telegram-news.ts';
import { whyRoutes } from '#common/api/why.ts';
import { workflowStepRoutes } from '#common/api/workflow-steps.ts';
import { workflowRoutes } from '#common/api/workflows.ts';
import { area, serve } from '#server/api/area.ts';
import type { ServerEnv } from '#server/http.ts';

/** Of two routes that match, the first answers. */
const COFOUNDER_ROUTES = [
  ...area(askRoutes, () => import('./ask-and-decisions.ts')),
  ...area(decisionRoutes, () => import('./ask-and-decisions.ts')),
  ...area(actionRoutes, () => import('./actions.ts')),
  ...area(runRoutes, () => import('./runs-and-reports.ts')),
  ...area(onboardingRoutes, () => import('./onboarding.ts')),
  ...area(asoReviewRoutes, () => import('./aso-review.ts')),
  ...area(integrationRoutes, () => import('./integrations.ts')),
  ...area(oauthRoutes, () => import('./oauth/flow.ts')),
  ...area(integrationHealthRoutes, () => import('./observations.ts')),
  ...area(signalRoutes, () => import('./observations.ts')),
  ...area(observationRoutes, () => import('./observations.ts')),
  ...area(whyRoutes, () => import('./observations.ts')),
  ...area(companyRoutes, () => import('./profiles.ts')),
  ...area(documentRoutes, () => import('./documents.ts')),
  ...area(knowledgePatchRoutes, () => import('./documents.ts')),
  ...area(ledgerRoutes, () => import('./ledger.ts')),
  ...area(knowledgeSourceRoutes, () => import('./knowledge-sources.ts')),
  ...area(memoryTransferRoutes, () => import('./memory-transfer.ts')),
  ...area(memoryRoutes, () => import('./memory.ts')),
  ...area(agentTemplateRoutes, () => import('./agent-templates.ts')),
  ...area(missionRoutes, () => import('./missions.ts')),
  ...area(workflowRoutes, () => import('./workflows.ts')),
  ...area(alertRoutes, () => import('./alerts-and-routines.ts')),
  ...area(routineRoutes, () => import('./alerts-and-routines.ts')),
  ...area(customWebhookRoutes, () => import('./inbound-webhook.ts')),
  ...area(preferenceRoutes, () => import('./preferences.ts')),
  ...area(keptKeyRoutes, () => import('./kept-keys.ts')),
];

/** They ask for no sign-in: a signature, a secret or a single-use state says for whom they act. */
const OPEN_ROUTES = [
  ...area(oauthCallbackRoutes, () => import('./oauth/flow.ts')),
  ...area(inboundEventRoutes, () => import('./inbound-webhook.ts')),
  ...area(telegramNewsRoutes, () => import('./telegram-news.ts')),
  ...area(publicDiaryRoutes, () => import('./public-diary.ts')),
  // Last, for their paths fit many others.
  ...area(decisionLinkRoutes, () => import('./decision-links.ts')),
];

const WEB_API_ROUTES = [
  ...area(workflowStepRoutes, () => import('./workflow-steps.ts')),
  ...area(aiVisibilityScanRoutes, () => import('./ai-visibility.ts')),
];

/** `authenticate` binds each request to the owner whom it acts for, or refuses it. */
export function registerCofounderRoutes(
  router: Hono<ServerEnv>,
  authenticate: MiddlewareHandler<ServerEnv>,
): void {
  serve(router, COFOUNDER_ROUTES, authenticate);
  serve(router, OPEN_ROUTES);
}

/** What the hosted web API answers where there is one. */
export function registerWebApiRoutes(
  router: Hono<ServerEnv>,
  authenticate: MiddlewareHandler<ServerEnv>,
): void {
  serve(router, WEB_API_ROUTES, authenticate);
}
