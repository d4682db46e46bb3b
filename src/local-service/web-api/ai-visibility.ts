/**
 * AI visibility of the user's apps: what the scans have found, and what the user sets. The co-founder on
 * this machine does the scans themselves.
 */

import { Hono } from 'hono';
import { decodeJwt } from 'jose';
import {
  type AiVisibilityModel,
  type AiVisibilitySettingsChange,
  type AiVisibilityStorefronts,
  assistantsIn,
  isAssistant,
  PROMPT_STYLES,
  type TrackedStatus,
} from '#common/ai-visibility.ts';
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
import { error, ok } from '#server/http.ts';
import type { OwnerApp } from '#server/owner-apps.ts';
import { requestToken } from '../request-token.ts';
import { bodyOf, notFound, ofApp, type WebApiContext, type WebApiEnv } from './requests.ts';
import { languagesOf } from './store-apps.ts';

const INSIGHT_DAYS = 30;
const BENCHMARK_DAYS = 14;
const MAX_CADENCE_DAYS = 90;
const MAX_LABEL_CHARS = 80;
const MAX_DESCRIPTION_CHARS = 500;
const MAX_PROMPT_CHARS = 400;

export const aiVisibilityRoutes = new Hono<WebApiEnv>()
  .get('/catalog', async (c) => ok(c, await listCatalog(emailOf(c))))

  .get(
    '/:app/settings',
    inCountry(async (c, app) => ok(c, { settings: await getAppSettings(app) })),
  )
  .put(
    '/:app/settings',
    inCountry(async (c, app) => {
      const settings = await updateSettings(app, settingsIn(await bodyOf(c)));
      return settings ? ok(c, { settings }) : notFound(c, 'AI visibility of this app');
    }),
  )
  .get(
    '/:app/status',
    inCountry(async (c, app) => ok(c, await getStatus(app))),
  )
  .get(
    '/:app/storefronts',
    inCountry(async (c, _, listed) => ok(c, await storefrontsOf(listed))),
  )

  .get(
    '/:app/overview',
    inCountry(async (c, app) => ok(c, await getOverview(app, modelOf(c)))),
  )
  .get(
    '/:app/competitors',
    inCountry(async (c, app) =>
      ok(
        c,
        await listCompetitorBenchmark(app, modelOf(c), daysIn(c, 'windowDays', BENCHMARK_DAYS)),
      ),
    ),
  )
  .get(
    '/:app/trend',
    inCountry(async (c, app) => {
      const days = daysIn(c, 'windowDays', INSIGHT_DAYS);
      return ok(c, await listVisibilityTrend(app, modelOf(c), days, c.req.query('intentId')));
    }),
  )
  .get(
    '/:app/opportunities',
    inCountry(async (c, app, listed) => {
      const days = daysIn(c, 'days', INSIGHT_DAYS);
      return ok(c, await getOpportunities(app, days, await ownDomainOf(app, listed)));
    }),
  )

  .get(
    '/:app/runs',
    inCountry(async (c, app) =>
      ok(c, { runs: await listAiVisibilityRuns(app, Number(c.req.query('limit')) || 30) }),
    ),
  )
  .get(
    '/:app/runs/:run',
    inCountry(async (c, app) => {
      const detail = await getAiVisibilityRunDetail(app, c.req.param('run') ?? '');
      return detail ? ok(c, detail) : notFound(c, 'Scan');
    }),
  )
  .get(
    '/:app/answers/:answer',
    inCountry(async (c, app) => {
      const answer = await getAnswer(app, c.req.param('answer') ?? '');
      return answer ? ok(c, answer) : notFound(c, 'Answer');
    }),
  )

  .get(
    '/:app/intents',
    inCountry(async (c, app) => ok(c, await listIntentsWithMetrics(app, modelOf(c)))),
  )
  .post(
    '/:app/intents',
    inCountry(async (c, app) => {
      const { label, description } = await bodyOf(c);
      const text = textIn(label, MAX_LABEL_CHARS);
      if (!text) return error(c, 'MISSING_PARAM', 'Give the intent a label.', 400);
      const intent = { label: text, description: textIn(description, MAX_DESCRIPTION_CHARS) };
      const language = c.req.query('language') || 'en';
      return ok(c, await addIntent({ ...app, language }, intent));
    }),
  )
  .get(
    '/:app/intents/:intent',
    inCountry(async (c, app) => {
      const detail = await getIntentDetail(app, c.req.param('intent') ?? '', modelOf(c));
      return detail ? ok(c, detail) : notFound(c, 'Intent');
    }),
  )
  .patch(
    '/:app/intents/:intent',
    inCountry(async (c, app) => {
      const { label, description, status } = await bodyOf(c);
      const text = textIn(label, MAX_LABEL_CHARS);
      const isChanged = await changeIntent(app, c.req.param('intent') ?? '', {
        ...(text && { label: text }),
        ...(description !== undefined && {
          description: textIn(description, MAX_DESCRIPTION_CHARS),
        }),
        ...statusIn(status),
      });
      return isChanged ? ok(c, { updated: true }) : notFound(c, 'Intent');
    }),
  )
  .get(
    '/:app/intents/:intent/sources',
    inCountry(async (c, app, listed) => {
      const days = daysIn(c, 'days', INSIGHT_DAYS);
      const domain = await ownDomainOf(app, listed);
      return ok(c, await getIntentSources(app, c.req.param('intent') ?? '', days, domain));
    }),
  )

  .post(
    '/:app/intents/:intent/prompts',
    inCountry(async (c, app) => {
      const body = await bodyOf(c);
      const { text, style = 'unbranded' } = promptIn(body);
      if (!text) return error(c, 'MISSING_PARAM', 'Write the prompt.', 400);
      const added = await addPrompt(app, c.req.param('intent') ?? '', { text, style });
      return added ? ok(c, added) : notFound(c, 'Intent');
    }),
  )
  .patch(
    '/:app/prompts/:prompt',
    inCountry(async (c, app) => {
      const body = await bodyOf(c);
      const changes = { ...promptIn(body), ...statusIn(body.status) };
      const isChanged = await changePrompt(app, c.req.param('prompt') ?? '', changes);
      return isChanged ? ok(c, { updated: true }) : notFound(c, 'Prompt');
    }),
  )

  .get(
    '/:app/fixes',
    inCountry(async (c, app) =>
      ok(c, { fixes: await listFixes(app, c.req.query('intentId') || null) }),
    ),
  )
  .post(
    '/:app/fixes/:fix/ship',
    inCountry(async (c, app) => {
      const { targetUrl } = await bodyOf(c);
      const address = targetUrl === undefined ? undefined : trimmedText(targetUrl);
      if (address && !/^https?:$/.test(URL.parse(address)?.protocol ?? '')) {
        return error(c, 'INVALID_PARAM', 'Enter the full address of the page: https://…', 400);
      }
      const fix = await shipFix(app, c.req.param('fix') ?? '', address);
      return fix ? ok(c, fix) : notFound(c, 'Open fix');
    }),
  )
  .patch(
    '/:app/fixes/:fix',
    inCountry(async (c, app) => {
      const { status } = await bodyOf(c);
      if (status !== 'dismissed') {
        return error(c, 'INVALID_PARAM', 'A fix can only be dismissed.', 400);
      }
      const fix = await dismissFix(app, c.req.param('fix') ?? '');
      return fix ? ok(c, fix) : notFound(c, 'Open fix');
    }),
  );

/** The token has been checked before. */
const emailOf = (c: WebApiContext): string => String(decodeJwt(requestToken(c)).email ?? '');

function inCountry(
  answer: (c: WebApiContext, app: AppInCountry, listed: OwnerApp) => Promise<Response>,
) {
  return ofApp((c, app) => {
    const country = (c.req.query('country') || 'us').toLowerCase();
    return answer(c, { ownerEmail: emailOf(c), appId: app.app_id, country }, app);
  });
}

/** Of the app's website, where the owner follows one. */
async function ownDomainOf({ ownerEmail }: AppInCountry, { id }: OwnerApp): Promise<string | null> {
  const projects = await listProjects(ownerEmail, { userAppId: id });
  return projects.find(({ websiteDomain }) => websiteDomain)?.websiteDomain ?? null;
}

function modelOf(c: WebApiContext): AiVisibilityModel {
  const model = c.req.query('model');
  return isAssistant(model) ? model : 'chatgpt';
}

const daysIn = (c: WebApiContext, name: string, usual: number): number =>
  Math.min(Math.max(Math.trunc(Number(c.req.query(name))) || usual, 1), 365);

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
