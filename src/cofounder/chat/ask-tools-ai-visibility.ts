/** The chat's tools for how AI assistants see the owner's apps. They read what scans have stored, and start none. */

import { tool } from 'ai';
import { z } from 'zod';
import { AI_VISIBILITY_MODEL_SLUGS } from '#common/ai-visibility.ts';
import type { AppInCountry } from '#integrations/growth/ai-visibility/data-model.ts';
import {
  getAiVisibilityRunDetail,
  getOverview,
  listAiVisibilityRuns,
  listCompetitorBenchmark,
  listIntentsWithMetrics,
  listVisibilityTrend,
} from '#integrations/growth/ai-visibility/reports.ts';
import { listCatalog } from '#integrations/growth/ai-visibility/tracked.ts';
import { findOwnerApp, loadOwnerApps } from '#server/owner-apps.ts';
import { buildsOf } from '#server/product-groups.ts';
import type { AskToolContext } from './ask/types.ts';
import { anyAppInput } from './store-app.ts';
import { rights } from './tool-rights.ts';

/** Beside the owner's app. */
const MAX_COMPETITORS = 20;

/** Whether any app of the owner was scanned: else the tools could answer nothing. */
export const hasAiVisibility = async (ownerEmail: string): Promise<boolean> =>
  (await listCatalog(ownerEmail)).some(({ lastScanAt }) => lastScanAt !== null);

const scope = {
  appId: anyAppInput,
  country: z
    .string()
    .length(2)
    .optional()
    .describe('A storefront; the one that was scanned when left out.'),
};
const ofAssistant = {
  ...scope,
  model: z.enum(AI_VISIBILITY_MODEL_SLUGS).default('chatgpt').describe('The AI assistant.'),
};

type Scope = { appId?: string | undefined; country?: string | undefined };

export function buildAiVisibilityReadTools(
  ctx: Pick<AskToolContext, 'ownerEmail' | 'appId' | 'country'>,
) {
  const { ownerEmail } = ctx;

  /** "0, poor" of an app that nobody has asked about would pass for a finding. */
  async function about<Answer extends object>(
    { appId: named, country: asked }: Scope,
    read: (app: AppInCountry) => Promise<Answer>,
  ) {
    const [apps, catalog] = await Promise.all([loadOwnerApps(ownerEmail), listCatalog(ownerEmail)]);
    const appId = named?.trim() || ctx.appId;
    const own = findOwnerApp(apps, appId)?.app_id ?? appId;
    // Assistants recommend a product, whichever of its builds was scanned.
    const builds = new Set([own, ...buildsOf(apps, own).map((build) => build.app_id)]);
    const scanned = [...builds].flatMap((build) =>
      catalog.filter((entry) => entry.appId === build && entry.lastScanAt !== null),
    );
    const wanted = asked?.toLowerCase();
    const found = wanted
      ? scanned.find(({ country }) => country === wanted)
      : (scanned.find(({ country }) => country === ctx.country) ?? scanned[0]);
    if (found) return read({ ownerEmail, appId: found.appId, country: found.country });
    const where = scanned.map(({ country }) => country).join(', ');
    return {
      error: where
        ? `This app was scanned in ${where} only. Ask about one of them.`
        : 'No AI assistant was ever asked about this app. The owner can set it up under AI Visibility.',
    };
  }

  return {
    ai_visibility_overview: tool({
      metadata: rights({ autonomous: true }),
      description:
        'How visible the app is in the answers of one AI assistant (ChatGPT, Claude, Gemini, Perplexity): its score, tone and covered intents at the latest scan. For questions such as whether the app shows up in ChatGPT.',
      inputSchema: z.object(ofAssistant),
      execute: ({ model, ...of }) => about(of, (app) => getOverview(app, model)),
    }),
    ai_visibility_intents: tool({
      metadata: rights({ autonomous: true }),
      description:
        'The tracked intents (what people ask AI assistants for) with how visible the app is for each: which it wins, and where it is invisible (0). Null is one that no scan has asked about yet.',
      inputSchema: z.object(ofAssistant),
      execute: ({ model, ...of }) =>
        about(of, async (app) => {
          const intents = await listIntentsWithMetrics(app, model);
          return { country: app.country, count: intents.length, intents };
        }),
    }),
    ai_visibility_competitors: tool({
      metadata: rights({ autonomous: true }),
      description:
        "Which apps an AI assistant named most for the app's intents at its last scan, and how the app ranks against them. For questions about who dominates AI answers in the category.",
      inputSchema: z.object(ofAssistant),
      execute: ({ model, ...of }) =>
        about(of, async (app) => {
          const apps = await listCompetitorBenchmark(app, model);
          const competitors = apps
            .map((one, place) => ({ rank: place + 1, ...one }))
            .filter(({ rank, isOwnerApp }) => isOwnerApp || rank <= MAX_COMPETITORS);
          return { country: app.country, count: apps.length, competitors };
        }),
    }),
    ai_visibility_trend: tool({
      metadata: rights({ autonomous: true }),
      description:
        "The app's visibility in one AI assistant's answers over time, of the whole app or of one intent: whether it improves or declines.",
      inputSchema: z.object({
        ...ofAssistant,
        windowDays: z.number().min(1).max(90).default(30).describe('Days back from the last scan.'),
        intentId: z.string().optional().describe('Of ai_visibility_intents.'),
      }),
      execute: ({ model, windowDays: days, intentId, ...of }) =>
        about(of, async (app) => {
          const series = await listVisibilityTrend(app, model, days, intentId);
          return { country: app.country, points: series.length, series };
        }),
    }),
    ai_visibility_runs: tool({
      metadata: rights({ autonomous: true }),
      description:
        'The latest scans with their state, assistants and failed answers. For whether a scan has finished, and for the history of scans. It starts none.',
      inputSchema: z.object({ ...scope, limit: z.number().min(1).max(100).default(30) }),
      execute: ({ limit, ...of }) =>
        about(of, async (app) => {
          const runs = await listAiVisibilityRuns(app, limit);
          return { country: app.country, count: runs.length, runs };
        }),
    }),
    ai_visibility_run_detail: tool({
      metadata: rights({ autonomous: true }),
      description:
        'One scan with the beginnings of its stored answers, to see what the assistants said. The owner reads whole answers under AI Visibility.',
      inputSchema: z.object({ ...scope, runId: z.string().describe('Of ai_visibility_runs.') }),
      execute: ({ runId, ...of }) =>
        about(
          of,
          async (app) =>
            (await getAiVisibilityRunDetail(app, runId)) ?? { error: 'Scan run not found' },
        ),
    }),
  };
}
