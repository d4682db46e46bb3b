/**
 * The hosted web API for tests of those who ask it: it has no database, makes its records up at each question,
 * and fails when a test wants it to. An application's is in `hosted-web-api.ts`.
 */

import type { HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import type {
  AiVisibilityCompetitor,
  AiVisibilityIntent,
  AiVisibilityOverview,
} from '#common/ai-visibility.ts';
import { aiVisibilityRoutes } from '#common/api/ai-visibility.ts';
import {
  type KeywordVisibility,
  keywordMarketRoutes,
  ownRankRoutes,
  type TrendingKeywords,
} from '#common/api/keywords.ts';
import { myAppRoutes } from '#common/api/my-apps.ts';
import { type KeywordIdea, storeAppRoutes, storePageRoutes } from '#common/api/store-apps.ts';
import type { TableRow } from '#common/database.ts';
import { area, serve } from '#server/api/area.ts';
import { errorHandler } from '#server/api/errors.ts';
import { missing } from '#server/api/requests.ts';
import { ok, type ServerEnv } from '#server/http.ts';
import {
  type Company,
  type CompanyApp,
  reviewsOf,
  SEARCH_TERMS,
  searchTermsOf,
} from './company.ts';
import { between, noise } from './noise.ts';
import { type DemoService, startService } from './service.ts';

export type WebApiService = DemoService & {
  /** The headers of whoever is signed in. */
  headers: () => Record<string, string>;
  /** Sign-in tokens last an hour. */
  expireTokens: () => void;
};

export async function startWebApi(company: Company): Promise<WebApiService> {
  let token = 'token-1';
  const app = new Hono<{ Bindings: HttpBindings }>();
  app.use(async (c, next) =>
    c.req.header('authorization') === `Bearer ${token}` ? next() : c.json(errorBody(401), 401),
  );
  const appIn = (given: { appId?: unknown }) =>
    company.apps.find(({ appleId, packageName }) =>
      [appleId, packageName].includes(String(given.appId)),
    ) ?? missing('App');

  const { getOverview, listIntents, listCompetitors: listSeenApps } = aiVisibilityRoutes;
  const { getMovers, getVisibility } = ownRankRoutes;
  const { listTrending } = keywordMarketRoutes;
  const { getKeywords } = storeAppRoutes;
  const { listNewestReviews } = storePageRoutes;
  const { listCompetitors } = myAppRoutes;
  const typed = new Hono<ServerEnv>().onError(errorHandler);
  serve(typed, [
    ...area({ getMovers, getVisibility, listTrending, getKeywords }, async () => ({
      getMovers: (c, given) => ok(c, movers(appIn(given), Number(given.days))),
      getVisibility: (c, given) => ok(c, appIn(given) && VISIBILITY),
      listTrending: (c, { country, days }) =>
        ok(c, { ...TRENDING, country: String(country), period: `${days}d` }),
      getKeywords: (c, { appId }) => ok(c, { keywords: keywordsOf(appId), discovering: false }),
    })),
    ...area({ getOverview, listIntents, listSeenApps }, async () => ({
      getOverview: (c, given) => ok(c, overview(appIn(given))),
      listIntents: (c, given) => ok(c, appIn(given) && intents()),
      listSeenApps: (c, given) => ok(c, appIn(given) && [HARBOUR_GLASS]),
    })),
    ...area({ listNewestReviews, listCompetitors }, async () => ({
      listNewestReviews: (c, given) => {
        const reviews = reviewsOf(company, appIn(given), 'apple')
          .filter(({ country }) => country.code.toLowerCase() === given.country)
          .slice(0, 50)
          .map(({ text, day, ...review }) => ({ ...review, content: text, date: `${day}T08:00Z` }));
        return ok(c, { reviews, hasMore: false });
      },
      listCompetitors: (c, given) => ok(c, competitorsOf(appIn(given))),
    })),
  ]);
  app.route('/', typed);
  const service = await startService(app, errorBody);
  return {
    ...service,
    headers: () => ({ Authorization: `Bearer ${token}` }),
    expireTokens: () => {
      token = `token-${Number(token.slice(6)) + 1}`;
    },
  };
}

const errorBody = (status: number) => ({ error: { code: `HTTP_${status}`, message: 'Refused.' } });

const keywordsOf = (appId: unknown): KeywordIdea[] =>
  SEARCH_TERMS.map((keyword, place) => ({
    ...{ keyword, volumeScore: 40, difficulty: 30, opportunity: null, competitorRanks: {} },
    rank: place % 3 ? Math.floor(noise(`rank|${appId}|${keyword}`) * 40) + 1 : null,
  }));

const VISIBILITY: KeywordVisibility = {
  ...{ score: 40, topContributors: [{ keyword: 'tide chart', rank: 4 }] },
  breakdown: { top3: 0, top10: 1, top30: 5, top100: 8 },
};

const TRENDING: Pick<TrendingKeywords, 'source' | 'total' | 'keywords'> = {
  source: 'rank_growth',
  total: 1,
  keywords: [
    {
      ...{ keyword: 'tide chart', growthPercent: 12, maxReach: 900, currentReach: 900 },
      ...{ volumeScore: 50, resultCount: 200, difficulty: 40, topApps: [] },
    },
  ],
};

/** The second one's page could not be read. */
function competitorsOf({ index }: CompanyApp): TableRow<'user_app_competitors'>[] {
  const row = {
    ...{ id: '1', user_id: '1', user_app_id: '1', created_at: '2026-01-05T04:00:00Z', notes: null },
    ...{ competitor_store_app_id: null, competitor_platform: 'ios', competitor_icon_url: null },
  };
  return [
    {
      ...{ ...row, competitor_app_id: 990_001 + index },
      ...{ competitor_name: 'Harbour Glass', competitor_developer: 'Glass & Co' },
    },
    {
      ...{ ...row, competitor_app_id: 990_101 + index },
      ...{ competitor_name: ' ', competitor_developer: null },
    },
  ];
}

/** Every other term has gained places, and the last one is new. */
function movers(app: CompanyApp, days: number) {
  const { index } = app;
  const entries = searchTermsOf(app).map((keyword, place) => {
    const currentRank = 3 + Math.floor(noise(`rank|${index}|${keyword}`) * 40);
    const moved = 2 + Math.floor(noise(`moved|${index}|${keyword}|${days}`) * 9);
    const previousRank = Math.max(currentRank + (place % 2 ? -moved : moved), 1);
    const volumeScore = Math.round(between(20, 80, `volume|${keyword}`));
    return { keyword, previousRank, currentRank, rankChange: null, volumeScore };
  });
  const newest = entries.splice(-1);
  const isGainer = (entry: (typeof entries)[number]) => entry.previousRank > entry.currentRank;
  return {
    topGainers: entries.filter(isGainer),
    topLosers: entries.filter((entry) => !isGainer(entry)),
    newEntries: newest.map((entry) => ({ ...entry, previousRank: null })),
    droppedOut: [],
  };
}

const overview = ({ index, appleId }: CompanyApp): AiVisibilityOverview => ({
  ...{ appId: appleId, country: 'us', modelSlug: 'chatgpt' },
  visibilityScore: { score: 58 - index, label: 'fair' },
  trend: { sentimentPctPrev: 70, visibilityScorePrev: 55 },
  intentsTotal: 8,
  intentsCovered: 5,
  sentimentPct: 74,
  scoredAt: '2026-01-05T04:00:00Z',
});

const intents = (): AiVisibilityIntent[] =>
  SEARCH_TERMS.map((label, place) => ({
    intentId: `intent-${place}`,
    label,
    description: null,
    status: place === 0 ? 'paused' : 'active',
    source: 'bootstrap',
    visibilityPct: 10 * place,
    sentimentPct: null,
    positionAvg: place === 1 ? null : 2.5,
    promptsTotal: 3,
    topApps: [],
  }));

const HARBOUR_GLASS: AiVisibilityCompetitor = {
  ...{ name: 'Harbour Glass', trackId: '990001', iconUrl: null },
  appearancesTotal: 31,
  intentsCovered: 5,
  positionAvg: null,
  visibilityPct: 48,
};
