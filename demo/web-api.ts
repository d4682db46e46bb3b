/**
 * The product's hosted web API, as far as the co-founder asks it: what it has recorded of the company's
 * apps in their stores' search, their reviews and competitors, and how AI assistants see them.
 */

import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import type {
  AiVisibilityCompetitor,
  AiVisibilityIntent,
  AiVisibilityOverview,
} from '#common/ai-visibility.ts';
import { aiVisibilityRoutes } from '#common/api/ai-visibility.ts';
import { type KeywordIdea, storeAppRoutes } from '#common/api/store-apps.ts';
import { area, serve } from '#server/api/area.ts';
import { errorHandler } from '#server/api/errors.ts';
import { missing } from '#server/api/requests.ts';
import { ok, type ServerEnv } from '#server/http.ts';
import { type Company, type CompanyApp, reviewsOf, SEARCH_TERMS } from './company.ts';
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
  const appOf = (id: string) =>
    company.apps.find(({ appleId, packageName }) => [appleId, packageName].includes(id));
  const withApp = (answer: (one: CompanyApp, c: Context) => unknown) => (c: Context) => {
    const one = appOf(c.req.param('id') ?? c.req.query('appId') ?? '');
    return one ? c.json({ data: answer(one, c) }) : c.json(errorBody(404), 404);
  };

  app.get(
    '/keywords/movers',
    withApp((one, c) => movers(one, Number(c.req.query('days')))),
  );
  app.get(
    '/keywords/visibility',
    withApp(({ index }) => ({ score: 40 - index, scoreChange: 2 })),
  );
  app.get(
    '/apps/:id/reviews',
    withApp((one, c) => ({
      reviews: reviewsOf(company, one, 'apple')
        .filter(({ country }) => country.code.toLowerCase() === c.req.query('country'))
        .slice(0, 50)
        .map(({ author, rating, title, text, day }) => ({
          author,
          rating,
          title,
          content: text,
          date: `${day}T08:00:00Z`,
        })),
      hasMore: false,
    })),
  );
  app.get(
    '/user/apps/:id/competitors',
    withApp(({ index }) => [
      {
        competitor_app_id: 990_001 + index,
        competitor_name: 'Harbour Glass',
        competitor_developer: 'Glass & Co',
        competitor_icon_url: null,
      },
      {
        competitor_app_id: 990_101 + index,
        competitor_name: ' ',
        competitor_developer: null,
        competitor_icon_url: null,
      },
    ]),
  );
  const { getOverview, listIntents, listCompetitors } = aiVisibilityRoutes;
  const appIn = (given: { appId?: unknown }) => appOf(String(given.appId)) ?? missing('App');
  const { getKeywords } = storeAppRoutes;
  const typed = new Hono<ServerEnv>().onError(errorHandler);
  serve(
    typed,
    area({ getKeywords, getOverview, listIntents, listCompetitors }, async () => ({
      getKeywords: (c, { appId }) => ok(c, { keywords: keywordsOf(appId), discovering: false }),
      getOverview: (c, given) => ok(c, overview(appIn(given))),
      listIntents: (c, given) => ok(c, appIn(given) && intents()),
      listCompetitors: (c, given) => ok(c, appIn(given) && [HARBOUR_GLASS]),
    })),
  );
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

/** Every other term has gained places, and the last one is new. */
function movers({ index }: CompanyApp, days: number) {
  const entries = SEARCH_TERMS.map((keyword, place) => {
    const currentRank = 3 + Math.floor(noise(`rank|${index}|${keyword}`) * 40);
    const moved = 2 + Math.floor(noise(`moved|${index}|${keyword}|${days}`) * 9);
    const previousRank = Math.max(currentRank + (place % 2 ? -moved : moved), 1);
    const volumeScore = Math.round(between(20, 80, `volume|${keyword}`));
    return { keyword, previousRank, currentRank, volumeScore };
  });
  const newest = entries.pop();
  const isGainer = (entry: (typeof entries)[number]) => entry.previousRank > entry.currentRank;
  return {
    topGainers: entries.filter(isGainer),
    topLosers: entries.filter((entry) => !isGainer(entry)),
    newEntries: [{ ...newest, previousRank: null }],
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
