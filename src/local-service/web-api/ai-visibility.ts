/**
 * AI visibility of the user's apps: what the scans have found, and what the user sets. The co-founder on
 * this machine does the scans themselves.
 */

import {
  type AiVisibilityModel,
  type AiVisibilitySettingsChange,
  type AiVisibilityStorefronts,
  assistantsIn,
  isAssistant,
  PROMPT_STYLES,
  type TrackedStatus,
} from '#common/ai-visibility.ts';
import type { aiVisibilityRoutes } from '#common/api/ai-visibility.ts';
import { asArray, asText, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { cutText, storableText } from '#common/short-text.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import {
  getAnswer,
  getIntentDetail,
  getIntentSources,
  getOpportunities,
} from '#integrations/growth/ai-visibility/answers.ts';
import {
  type AppInCountry,
  getAppSettings,
} from '#integrations/growth/ai-visibility/data-model.ts';
import {
  getAiVisibilityRunDetail,
  getOverview,
  listAiVisibilityRuns,
  listCompetitorBenchmark,
  listIntentsWithMetrics,
  listVisibilityTrend,
} from '#integrations/growth/ai-visibility/reports.ts';
import {
  addIntent,
  addPrompt,
  changeIntent,
  changePrompt,
  dismissFix,
  getStatus,
  listCatalog,
  listFixes,
  shipFix,
  updateSettings,
} from '#integrations/growth/ai-visibility/tracked.ts';
import { listProjects } from '#integrations/growth/seo/project-statistics.ts';
import { getOrFetchApp } from '#integrations/store-data/app-store.ts';
import type { Handlers } from '#server/api/area.ts';
import { limitOf, missing, ownerOf, refuseMissing } from '#server/api/requests.ts';
import { error, ok, type ServerContext } from '#server/http.ts';
import type { OwnerApp } from '#server/owner-apps.ts';
import { ownAppOf } from './requests.ts';
import { languagesOf } from './store-apps.ts';

const TREND_DAYS = 30;
const MAX_CADENCE_DAYS = 90;
const MAX_LABEL_CHARS = 80;
const MAX_DESCRIPTION_CHARS = 500;
const MAX_PROMPT_CHARS = 400;

export const aiVisibility: Handlers<typeof aiVisibilityRoutes> = {
  listCatalog: async (c) => ok(c, await listCatalog(ownerOf(c))),
  getSettings: async (c, given) =>
    ok(c, { settings: await getAppSettings((await scopeIn(c, given)).app) }),
  updateSettings: async (c, given) => {
    const { app } = await scopeIn(c, given);
    const settings = await updateSettings(app, settingsIn(given));
    return ok(c, { settings: settings ?? missing('AI visibility of this app') });
  },
  getStatus: async (c, given) => ok(c, await getStatus((await scopeIn(c, given)).app)),
  getStorefronts: async (c, given) => ok(c, await storefrontsOf((await scopeIn(c, given)).listed)),

  getOverview: async (c, given) => {
    const { app } = await scopeIn(c, given);
    return ok(c, await getOverview(app, modelIn(given)));
  },
  listCompetitors: async (c, given) => {
    const { app } = await scopeIn(c, given);
    return ok(c, await listCompetitorBenchmark(app, modelIn(given)));
  },
  getTrend: async (c, given) => {
    const { app } = await scopeIn(c, given);
    const days = limitOf(given.windowDays, TREND_DAYS, 365);
    const intentId = asText(given.intentId) ?? undefined;
    return ok(c, await listVisibilityTrend(app, modelIn(given), days, intentId));
  },
  getOpportunities: async (c, given) => {
    const { app, listed } = await scopeIn(c, given);
    return ok(c, await getOpportunities(app, await ownDomainOf(app, listed)));
  },

  listRuns: async (c, given) => {
    const { app } = await scopeIn(c, given);
    return ok(c, { runs: await listAiVisibilityRuns(app, Number(given.limit) || 30) });
  },
  getRun: async (c, given) => {
    const { app } = await scopeIn(c, given);
    return ok(c, (await getAiVisibilityRunDetail(app, String(given.runId))) ?? missing('Scan'));
  },
  getAnswer: async (c, given) => {
    const { app } = await scopeIn(c, given);
    return ok(c, (await getAnswer(app, String(given.answerId))) ?? missing('Answer'));
  },

  listIntents: async (c, given) => {
    const { app } = await scopeIn(c, given);
    return ok(c, await listIntentsWithMetrics(app, modelIn(given)));
  },
  getIntent: async (c, given) => {
    const { app } = await scopeIn(c, given);
    return ok(
      c,
      (await getIntentDetail(app, String(given.intentId), modelIn(given))) ?? missing('Intent'),
    );
  },
  getIntentSources: async (c, given) => {
    const { app, listed } = await scopeIn(c, given);
    const domain = await ownDomainOf(app, listed);
    return ok(c, await getIntentSources(app, String(given.intentId), domain));
  },
  createIntent: async (c, given) => {
    const { app } = await scopeIn(c, given);
    const label = textIn(given.label, MAX_LABEL_CHARS);
    if (!label) return refuseMissing(c, 'Give the intent a label.');
    const description = textIn(given.description, MAX_DESCRIPTION_CHARS);
    return ok(c, await addIntent({ ...app, language: 'en' }, { label, description }));
  },
  updateIntent: async (c, given) => {
    const { app } = await scopeIn(c, given);
    const label = textIn(given.label, MAX_LABEL_CHARS);
    const isChanged = await changeIntent(app, String(given.intentId), {
      ...(label && { label }),
      ...(given.description !== undefined && {
        description: textIn(given.description, MAX_DESCRIPTION_CHARS),
      }),
      ...statusIn(given.status),
    });
    return ok(c, { updated: isChanged || missing('Intent') });
  },
  createPrompt: async (c, given) => {
    const { app } = await scopeIn(c, given);
    const { text, style = 'unbranded' } = promptIn(given);
    if (!text) return refuseMissing(c, 'Write the prompt.');
    return ok(
      c,
      (await addPrompt(app, String(given.intentId), { text, style })) ?? missing('Intent'),
    );
  },
  updatePrompt: async (c, given) => {
    const { app } = await scopeIn(c, given);
    const changes = { ...promptIn(given), ...statusIn(given.status) };
    const isChanged = await changePrompt(app, String(given.promptId), changes);
    return ok(c, { updated: isChanged || missing('Prompt') });
  },

  listFixes: async (c, given) => {
    const { app } = await scopeIn(c, given);
    return ok(c, { fixes: await listFixes(app, trimmedText(given.intentId)) });
  },
  shipFix: async (c, given) => {
    const { app } = await scopeIn(c, given);
    const address = given.targetUrl === undefined ? undefined : trimmedText(given.targetUrl);
    if (address && !/^https?:$/.test(URL.parse(address)?.protocol ?? '')) {
      return error(c, 'INVALID_PARAM', 'Enter the full address of the page: https://…', 400);
    }
    return ok(c, (await shipFix(app, String(given.fixId), address)) ?? missing('Open fix'));
  },
  dismissFix: async (c, given) => {
    const { app } = await scopeIn(c, given);
    if (given.status !== 'dismissed') {
      return error(c, 'INVALID_PARAM', 'A fix can only be dismissed.', 400);
    }
    return ok(c, (await dismissFix(app, String(given.fixId))) ?? missing('Open fix'));
  },
};

type Scope = { app: AppInCountry; listed: OwnerApp };

/** The app that the request names, in its country; refused when it isn't one of the user's. */
async function scopeIn(c: ServerContext, given: LooseRecord): Promise<Scope> {
  const listed = await ownAppOf(c, given.appId);
  const country = String(given.country || 'us').toLowerCase();
  return { app: { ownerEmail: ownerOf(c), appId: listed.app_id, country }, listed };
}

/** Of the app's website, where the owner follows one. */
async function ownDomainOf({ ownerEmail }: AppInCountry, { id }: OwnerApp): Promise<string | null> {
  const projects = await listProjects(ownerEmail, { userAppId: id });
  return projects.find(({ websiteDomain }) => websiteDomain)?.websiteDomain ?? null;
}

const modelIn = ({ model }: LooseRecord): AiVisibilityModel =>
  isAssistant(model) ? model : 'chatgpt';

const textIn = (value: unknown, maxChars: number): string | null =>
  cutText(storableText(asText(value) ?? '').trim(), maxChars) || null;

function promptIn({ text, style }: LooseRecord) {
  const written = textIn(text, MAX_PROMPT_CHARS);
  const chosen = PROMPT_STYLES.find((known) => known === style);
  return { ...(written && { text: written }), ...(chosen && { style: chosen }) };
}

const STATUSES: readonly TrackedStatus[] = ['active', 'paused', 'archived'];

function statusIn(value: unknown): { status?: TrackedStatus } {
  const status = STATUSES.find((known) => known === value);
  return status ? { status } : {};
}

function settingsIn(body: LooseRecord): AiVisibilitySettingsChange {
  const { enabled, models, scanCadenceDays: days, weeklyDigestEnabled } = body;
  return {
    ...(typeof enabled === 'boolean' && { enabled }),
    ...(Array.isArray(models) && { models: assistantsIn(asArray(models).map(String)) }),
    ...(typeof days === 'number' && {
      scanCadenceDays: Math.min(Math.max(Math.trunc(days), 1), MAX_CADENCE_DAYS),
    }),
    ...(typeof weeklyDigestEnabled === 'boolean' && { weeklyDigestEnabled }),
  };
}

/** Google Play doesn't tell, and the App Store lists them by the alphabet. */
async function storefrontsOf(app: OwnerApp): Promise<AiVisibilityStorefronts> {
  const listed =
    parseStorePlatform(app.platform) === 'google'
      ? null
      : await getOrFetchApp(app.store_app_id ?? app.app_id, 'us', 'iphone', { skipHtml: true });
  const codes = (listed && languagesOf(listed.metadata)) ?? [];
  const languages = codes.map((code) => code.toLowerCase());
  const [first = null] = languages;
  return { languages, primaryLanguage: languages.includes('en') ? 'en' : first };
}
