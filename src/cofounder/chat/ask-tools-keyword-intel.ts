/** The chat's tools for search terms: who stands where, what competitors have, and what is heating up. */

import { tool } from 'ai';
import { z } from 'zod';
import { keywordRoutes } from '#common/api/keywords.ts';
import { storeDevice } from '#common/store-platform.ts';
import {
  compareKeywords,
  getAppKeywordClusters,
  getKeywordGap,
} from '#integrations/keywords/keyword-comparison.ts';
import {
  getKeywordDemandTrend,
  getTrendingKeywords,
} from '#integrations/keywords/keyword-trends.ts';
import { storeIdOf } from '#server/store-builds.ts';
import { isWebApiHosted, orvantaApiFetch } from '#server/web-api.ts';
import { getCompetitors } from '../figures/reviews-and-competitors.ts';
import type { AskToolContext } from './ask/types.ts';
import { anyAppInput } from './store-app.ts';
import { rights } from './tool-rights.ts';

const platform = z.enum(['apple', 'google']).default('apple');
const competitorIds = z
  .array(z.string())
  .optional()
  .describe('Ids of the store; those that the owner watches when left out.');

const search = {
  keyword: z.string(),
  platform,
  country: z.string().default('us'),
};

const COMPETITORS_UNREAD = "The owner's competitors can't be read just now.";

type Context = Pick<AskToolContext, 'ownerEmail' | 'appId' | 'country'>;

/** Null when the list can't be read, which isn't the same as an empty one. */
async function resolveCompetitorIds(
  ownerEmail: string,
  appId: string,
  explicit: readonly string[] = [],
): Promise<string[] | null> {
  const watched = explicit.length > 0 ? null : await getCompetitors(ownerEmail, appId);
  const ids = explicit.length > 0 ? explicit : watched?.map((competitor) => competitor.appId);
  return ids ? [...new Set(ids.map((id) => id.trim()))].filter(Boolean) : null;
}

export function buildKeywordIntelReadTools({ ownerEmail, appId: current, country }: Context) {
  return {
    keyword_demand_trend: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Whether demand and competition for one keyword are rising or declining, told by how many apps compete and how fast the first one gains reviews: whether it is worth going for.',
      inputSchema: z.object({
        keyword: z.string().min(1),
        days: z.number().min(7).max(90).default(30),
        platform,
      }),
      execute: ({ keyword, days, platform: store }) =>
        getKeywordDemandTrend(keyword, country, storeDevice(store), Math.trunc(days)),
    }),

    keyword_gap: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Which keywords the app is missing: those under which watched competitors are found and it is not, or far behind, best opportunity first.',
      inputSchema: z.object({
        appId: anyAppInput,
        platform,
        limit: z.number().min(1).max(100).default(25),
        competitorIds,
      }),
      execute: async ({ appId = current, platform: store, limit, competitorIds: given }) => {
        const others = await resolveCompetitorIds(ownerEmail, appId, given);
        if (!others) return { error: COMPETITORS_UNREAD };
        if (others.length === 0) {
          const note =
            'No competitors tracked for this app — add competitors first to compute keyword gaps.';
          return { note, gaps: [] };
        }
        const storeId = await storeIdOf(ownerEmail, appId, store);
        return getKeywordGap(storeId, others, country, storeDevice(store), Math.trunc(limit));
      },
    }),

    compare_keywords: tool({
      metadata: rights({ autonomous: true }),
      description:
        'The app beside one competitor: keywords that both rank for, those that only one of them has, and where the competitor is ahead.',
      inputSchema: z.object({
        competitorId: z.string().describe("The competitor's id in the store."),
        appId: anyAppInput,
        platform,
      }),
      execute: async ({ competitorId, appId = current, platform: store }) =>
        compareKeywords(await storeIdOf(ownerEmail, appId, store), competitorId, country, store),
    }),

    trending_keywords: tool({
      metadata: rights({ autonomous: true }),
      description:
        "A country's keywords whose first apps grow fastest just now, whichever apps those are.",
      inputSchema: z.object({
        days: z.number().min(3).max(30).default(7),
        limit: z.number().min(1).max(50).default(25),
        platform,
      }),
      execute: ({ days, limit, platform: store }) =>
        getTrendingKeywords(country, Math.trunc(days), Math.trunc(limit), store),
    }),

    // Only the hosted service sorts keywords into themes.
    ...(isWebApiHosted() && {
      keyword_clusters: tool({
        metadata: rights({ autonomous: true }),
        description:
          "The themes of the app's keywords, each with its strength, and themes where competitors are seen and the app isn't. Use it for which theme to invest in next.",
        inputSchema: z.object({ appId: anyAppInput, platform, competitorIds }),
        execute: async ({ appId = current, platform: store, competitorIds: given }) => {
          const others = await resolveCompetitorIds(ownerEmail, appId, given);
          const storeId = await storeIdOf(ownerEmail, appId, store);
          const device = storeDevice(store);
          const report = await getAppKeywordClusters(storeId, country, device, others ?? []);
          return others ? report : { ...report, gaps: null, note: COMPETITORS_UNREAD };
        },
      }),
    }),

    keyword_ranks_matrix: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Which apps a store shows for a keyword now, in their order. Use it for where an app stands when get_keyword_rank knows of no move, and for who is ahead.',
      inputSchema: z.object(search),
      execute: async (query) => {
        const asked = { ...query, device: storeDevice(query.platform) };
        const ranks = await orvantaApiFetch(keywordRoutes.getRankedApps, asked, ownerEmail);
        return ranks ?? { error: "The ranks can't be read just now." };
      },
    }),

    keyword_ranks_history: tool({
      metadata: rights({ autonomous: true }),
      description:
        'How many apps a store has shown for a keyword day by day: whether it is getting more crowded.',
      inputSchema: z.object({ ...search, days: z.number().min(1).max(90).default(14) }),
      execute: async (query) => {
        const asked = { ...query, device: storeDevice(query.platform) };
        const history = await orvantaApiFetch(keywordRoutes.getDensity, asked, ownerEmail);
        return history ?? { error: "The keyword's history can't be read just now." };
      },
    }),
  };
}
