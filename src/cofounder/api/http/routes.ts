/**
 * The co-founder's API. Its routes stand in the contract, an area is one line here; a handler's module
 * loads with its first request, so that the start waits for none of them.
 */

import type { Hono, MiddlewareHandler } from 'hono';
import { actionRoutes } from '#common/cofounder-api/actions.ts';
import { agentTemplateRoutes } from '#common/cofounder-api/agent-templates.ts';
import { aiVisibilityRoutes } from '#common/cofounder-api/ai-visibility.ts';
import { alertRoutes } from '#common/cofounder-api/alerts.ts';
import { askRoutes } from '#common/cofounder-api/ask.ts';
import { asoReviewRoutes } from '#common/cofounder-api/aso-review.ts';
import { companyRoutes } from '#common/cofounder-api/company.ts';
import { decisionLinkRoutes } from '#common/cofounder-api/decision-links.ts';
import { decisionRoutes } from '#common/cofounder-api/decisions.ts';
import { documentRoutes } from '#common/cofounder-api/documents.ts';
import { customWebhookRoutes, inboundEventRoutes } from '#common/cofounder-api/inbound-events.ts';
import { integrationHealthRoutes, integrationRoutes } from '#common/cofounder-api/integrations.ts';
import { knowledgePatchRoutes } from '#common/cofounder-api/knowledge-patches.ts';
import { knowledgeSourceRoutes } from '#common/cofounder-api/knowledge-sources.ts';
import { ledgerRoutes } from '#common/cofounder-api/ledger.ts';
import { memoryRoutes, memoryTransferRoutes } from '#common/cofounder-api/memory.ts';
import { missionRoutes } from '#common/cofounder-api/missions.ts';
import { oauthCallbackRoutes, oauthRoutes } from '#common/cofounder-api/oauth.ts';
import { observationRoutes } from '#common/cofounder-api/observations.ts';
import { onboardingRoutes } from '#common/cofounder-api/onboarding.ts';
import { preferenceRoutes } from '#common/cofounder-api/preferences.ts';
import { publicDiaryRoutes } from '#common/cofounder-api/public-diary.ts';
import { routineRoutes } from '#common/cofounder-api/routines.ts';
import { runRoutes } from '#common/cofounder-api/runs.ts';
import { signalRoutes } from '#common/cofounder-api/signals.ts';
import { telegramNewsRoutes } from '#common/cofounder-api/telegram-news.ts';
import { whyRoutes } from '#common/cofounder-api/why.ts';
import { workflowStepRoutes } from '#common/cofounder-api/workflow-steps.ts';
import { workflowRoutes } from '#common/cofounder-api/workflows.ts';
import type { ServerEnv } from '#server/http.ts';
import { area } from './area.ts';

/** Of two routes that match, the first answers. */
const COFOUNDER_ROUTES = [
  ...area(askRoutes, () => import('../ask-and-decisions.ts')),
  ...area(decisionRoutes, () => import('../ask-and-decisions.ts')),
  ...area(actionRoutes, () => import('../actions.ts')),
  ...area(runRoutes, () => import('../runs-and-reports.ts')),
  ...area(onboardingRoutes, () => import('../onboarding.ts')),
  ...area(asoReviewRoutes, () => import('../aso-review.ts')),
  ...area(integrationRoutes, () => import('../integrations.ts')),
  ...area(oauthRoutes, () => import('../oauth/flow.ts')),
  ...area(integrationHealthRoutes, () => import('../observations.ts')),
  ...area(signalRoutes, () => import('../observations.ts')),
  ...area(observationRoutes, () => import('../observations.ts')),
  ...area(whyRoutes, () => import('../observations.ts')),
  ...area(companyRoutes, () => import('../profiles.ts')),
  ...area(documentRoutes, () => import('../documents.ts')),
  ...area(knowledgePatchRoutes, () => import('../documents.ts')),
  ...area(ledgerRoutes, () => import('../ledger.ts')),
  ...area(knowledgeSourceRoutes, () => import('../knowledge-sources.ts')),
  ...area(memoryTransferRoutes, () => import('../memory-transfer.ts')),
  ...area(memoryRoutes, () => import('../memory.ts')),
  ...area(agentTemplateRoutes, () => import('../agent-templates.ts')),
  ...area(missionRoutes, () => import('../missions.ts')),
  ...area(workflowRoutes, () => import('../workflows.ts')),
  ...area(alertRoutes, () => import('../alerts-and-routines.ts')),
  ...area(routineRoutes, () => import('../alerts-and-routines.ts')),
  ...area(customWebhookRoutes, () => import('../inbound-webhook.ts')),
  ...area(preferenceRoutes, () => import('../preferences.ts')),
];

/** They ask for no sign-in: a signature, a secret or a single-use state says for whom they act. */
const OPEN_ROUTES = [
  ...area(oauthCallbackRoutes, () => import('../oauth/flow.ts')),
  ...area(inboundEventRoutes, () => import('../inbound-webhook.ts')),
  ...area(telegramNewsRoutes, () => import('../telegram-news.ts')),
  ...area(publicDiaryRoutes, () => import('../public-diary.ts')),
  // Last, for their paths fit many others.
  ...area(decisionLinkRoutes, () => import('../decision-links.ts')),
];

const WEB_API_ROUTES = [
  ...area(workflowStepRoutes, () => import('../workflow-steps.ts')),
  ...area(aiVisibilityRoutes, () => import('../ai-visibility.ts')),
];

/** `authenticate` binds each request to the owner whom it acts for, or refuses it. */
export function registerCofounderRoutes(
  router: Hono<ServerEnv>,
  authenticate: MiddlewareHandler<ServerEnv>,
): void {
  for (const { method, path, handle } of COFOUNDER_ROUTES) {
    router.on(method, `/cofounder${path}`, authenticate, handle);
  }
  for (const { method, path, handle } of OPEN_ROUTES) {
    router.on(method, `/cofounder${path}`, handle);
  }
}

/** What the hosted web API answers where there is one. */
export function registerWebApiRoutes(
  router: Hono<ServerEnv>,
  authenticate: MiddlewareHandler<ServerEnv>,
): void {
  for (const { method, path, handle } of WEB_API_ROUTES) {
    router.on(method, path, authenticate, handle);
  }
}
