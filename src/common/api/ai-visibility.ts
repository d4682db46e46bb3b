/** How AI assistants see the owner's apps, as the product's web API answers it. */

import type {
  AiVisibilityAnswer,
  AiVisibilityBootstrapResult,
  AiVisibilityCatalogEntry,
  AiVisibilityCompetitor,
  AiVisibilityFix,
  AiVisibilityIntent,
  AiVisibilityIntentDetail,
  AiVisibilityModel,
  AiVisibilityOpportunities,
  AiVisibilityOverview,
  AiVisibilityRun,
  AiVisibilityRunDetail,
  AiVisibilitySettings,
  AiVisibilitySettingsChange,
  AiVisibilitySources,
  AiVisibilityStatus,
  AiVisibilityStorefronts,
  AiVisibilityTrendPoint,
  PromptStyle,
  TrackedStatus,
} from '../ai-visibility.ts';
import { webRoute } from './route.ts';

type OfApp = { appId: string };
type InCountry = OfApp & { country: string };
type ByModel = InCountry & { model: AiVisibilityModel };

type IntentTexts = { label: string; description: string | null };
type PromptTexts = { text: string; style: PromptStyle };
type Change<Texts> = Texts | { status: TrackedStatus };
type Updated = { updated: true };

export const aiVisibilityRoutes = {
  /** Of all the owner's apps. */
  listCatalog: webRoute<object, AiVisibilityCatalogEntry[]>()('GET', '/ai-visibility/catalog'),
  getSettings: webRoute<InCountry, { settings: AiVisibilitySettings | null }>()(
    'GET',
    '/ai-visibility/:appId/settings',
  ),
  updateSettings: webRoute<
    InCountry & AiVisibilitySettingsChange,
    { settings: AiVisibilitySettings }
  >()('PUT', '/ai-visibility/:appId/settings?country'),
  getStatus: webRoute<InCountry, AiVisibilityStatus>()('GET', '/ai-visibility/:appId/status'),
  getStorefronts: webRoute<OfApp, AiVisibilityStorefronts>()(
    'GET',
    '/ai-visibility/:appId/storefronts',
  ),

  getOverview: webRoute<ByModel, AiVisibilityOverview>()('GET', '/ai-visibility/:appId/overview'),
  listCompetitors: webRoute<ByModel, AiVisibilityCompetitor[]>()(
    'GET',
    '/ai-visibility/:appId/competitors',
  ),
  /** Of the whole app unless an intent is named. */
  getTrend: webRoute<
    ByModel & { windowDays: number; intentId?: string },
    AiVisibilityTrendPoint[]
  >()('GET', '/ai-visibility/:appId/trend'),
  getOpportunities: webRoute<InCountry, AiVisibilityOpportunities>()(
    'GET',
    '/ai-visibility/:appId/opportunities',
  ),

  /** The newest first. */
  listRuns: webRoute<InCountry & { limit: number }, { runs: AiVisibilityRun[] }>()(
    'GET',
    '/ai-visibility/:appId/runs',
  ),
  getRun: webRoute<InCountry & { runId: string }, AiVisibilityRunDetail>()(
    'GET',
    '/ai-visibility/:appId/runs/:runId',
  ),
  getAnswer: webRoute<OfApp & { answerId: string }, AiVisibilityAnswer>()(
    'GET',
    '/ai-visibility/:appId/answers/:answerId',
  ),

  listIntents: webRoute<ByModel, AiVisibilityIntent[]>()('GET', '/ai-visibility/:appId/intents'),
  getIntent: webRoute<ByModel & { intentId: string }, AiVisibilityIntentDetail>()(
    'GET',
    '/ai-visibility/:appId/intents/:intentId',
  ),
  getIntentSources: webRoute<InCountry & { intentId: string }, AiVisibilitySources>()(
    'GET',
    '/ai-visibility/:appId/intents/:intentId/sources',
  ),
  createIntent: webRoute<InCountry & IntentTexts, { intentId: string }>()(
    'POST',
    '/ai-visibility/:appId/intents?country',
  ),
  updateIntent: webRoute<OfApp & { intentId: string } & Change<IntentTexts>, Updated>()(
    'PATCH',
    '/ai-visibility/:appId/intents/:intentId',
  ),
  createPrompt: webRoute<InCountry & PromptTexts & { intentId: string }, { promptId: string }>()(
    'POST',
    '/ai-visibility/:appId/intents/:intentId/prompts?country',
  ),
  updatePrompt: webRoute<OfApp & { promptId: string } & Change<PromptTexts>, Updated>()(
    'PATCH',
    '/ai-visibility/:appId/prompts/:promptId',
  ),

  listFixes: webRoute<InCountry & { intentId?: string }, { fixes: AiVisibilityFix[] }>()(
    'GET',
    '/ai-visibility/:appId/fixes',
  ),
  /** The next scan measures what it has brought. */
  shipFix: webRoute<InCountry & { fixId: string; targetUrl?: string | null }, AiVisibilityFix>()(
    'POST',
    '/ai-visibility/:appId/fixes/:fixId/ship?country',
  ),
  dismissFix: webRoute<OfApp & { fixId: string; status: 'dismissed' }, AiVisibilityFix>()(
    'PATCH',
    '/ai-visibility/:appId/fixes/:fixId',
  ),
};

/** What asks a model or an assistant. Without a hosted service the co-founder on this machine does. */
export const aiVisibilityScanRoutes = {
  /** Answers at once; intents, prompts and the first scan follow within minutes. */
  setUpAiVisibility: webRoute<InCountry & { language: string }, AiVisibilityBootstrapResult>()(
    'POST',
    '/ai-visibility/:appId/bootstrap?country&language',
  ),
  scanAiVisibility: webRoute<InCountry, { runId: string }>()(
    'POST',
    '/ai-visibility/:appId/runs?country',
  ),
  generateAiVisibilityFixes: webRoute<
    InCountry & { intentId: string },
    { fixes: AiVisibilityFix[] }
  >()('POST', '/ai-visibility/:appId/intents/:intentId/fixes/generate?country'),
};
