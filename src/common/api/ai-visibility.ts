/**
 * What asks a model or an assistant for AI visibility. The product's web API serves it; without a hosted
 * service the co-founder on this machine does, beside its own routes.
 */

import type { AiVisibilityBootstrapResult, AiVisibilityFix } from '../ai-visibility.ts';
import { webRoute } from './route.ts';

type OfApp = { appId: string; country: string };

export const aiVisibilityRoutes = {
  setUpAiVisibility: webRoute<OfApp & { language: string }, AiVisibilityBootstrapResult>()(
    'POST',
    '/ai-visibility/:appId/bootstrap',
  ),
  scanAiVisibility: webRoute<OfApp, { runId: string }>()('POST', '/ai-visibility/:appId/runs'),
  generateAiVisibilityFixes: webRoute<OfApp & { intentId: string }, { fixes: AiVisibilityFix[] }>()(
    'POST',
    '/ai-visibility/:appId/intents/:intentId/fixes/generate',
  ),
};
