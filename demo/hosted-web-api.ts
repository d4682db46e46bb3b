/**
 * The product's web API as the hosted service answers it: what a machine by itself can, from the same code,
 * and besides it what needs records of everybody's apps.
 */

import { Hono, type MiddlewareHandler } from 'hono';
import { growthRoutes } from '#common/api/growth.ts';
import { keywordMarketRoutes } from '#common/api/keywords.ts';
import { competitorReportRoutes } from '#common/api/my-apps.ts';
import {
  type AppIntelligence,
  type AppMarket,
  type AppReviewPage,
  adLibraryRoutes,
  storeAppRoutes,
  storePageRoutes,
} from '#common/api/store-apps.ts';
import { userAppRoutes } from '#common/api/user-apps.ts';
import { fieldsOf, parseNumber, trimmedText } from '#common/loose-values.ts';
import { parseStorePlatform, storeDevice } from '#common/store-platform.ts';
import {
  getAppleAdIntelligence,
  getAppleAdVariations,
} from '#integrations/ad-libraries/apple-ad-repository.ts';
import { getAsoAudit } from '#integrations/growth/onboarding-audit/aso-audit.ts';
import {
  compareKeywords,
  getAppKeywordClusters,
  getKeywordGap,
} from '#integrations/keywords/keyword-comparison.ts';
import {
  getKeywordDemandTrend,
  getTrendingKeywords,
} from '#integrations/keywords/keyword-trends.ts';
import { ownRowOf } from '#local-service/web-api/requests.ts';
import { inWorkspace, webApi } from '#local-service/web-api/web-api.ts';
import { getMetaAdsLocal } from '#main/lookups/ad-lookups.ts';
import { fetchAppReviewsLocal, getCountryRankingsLocal } from '#main/lookups/store-lookups.ts';
import { area, type Handlers, serve } from '#server/api/area.ts';
import { outsideErrorHandler } from '#server/api/errors.ts';
import { missing } from '#server/api/requests.ts';
import { supabase } from '#server/database/client.ts';
import { error, jsonBody, ok, type ServerContext, type ServerEnv } from '#server/http.ts';
import { type Company, reviewsOf } from './company.ts';
import { growth } from './growth-posts.ts';
import { between } from './noise.ts';
import { WORLD } from './world.ts';

const MAX_BODY_BYTES = 8 * 1024 * 1024;

const { proposeRelease } = userAppRoutes;

export function hostedWebApi(
  company: Company,
  signedIn: MiddlewareHandler<ServerEnv>,
): Hono<ServerEnv> {
  const api = new Hono<ServerEnv>().onError(outsideErrorHandler);
  api.get(storeAppRoutes.getIntelligence.path, async (c, next) => {
    await next();
    if (!c.res.ok) return;
    const known = (await c.res.json()) as AppIntelligence;
    c.res = c.json({ ...known, market: marketOf(c.req.param('appId') ?? '', known) });
  });
  const ofStores = [
    ...area(keywordMarketRoutes, async () => keywordMarket),
    ...area(competitorReportRoutes, async () => competitorReports),
    ...area(adLibraryRoutes, async () => adLibraries),
    ...area(storePageRoutes, async () => storePages(company)),
  ];
  serve(api, ofStores, signedIn);
  const ownData = [
    ...area(growthRoutes, async () => growth),
    ...area({ proposeRelease }, async () => ({ proposeRelease: propose })),
  ];
  serve(api, ownData, jsonBody(MAX_BODY_BYTES), signedIn, inWorkspace);
  api.route('/', webApi(signedIn));
  return api.all('*', (c) => error(c, 'UNKNOWN_ROUTE', 'The web API has no such route.', 404));
}

const keywordMarket: Handlers<typeof keywordMarketRoutes> = {
  getDemand: async (c, { keyword, days }) => {
    const { country, device } = storeIn(c);
    return ok(c, await getKeywordDemandTrend(String(keyword), country, device, Number(days) || 30));
  },
  listTrending: async (c, { days, limit }) => {
    const { country, platform } = storeIn(c);
    const [period, most] = [Number(days) || 7, Number(limit) || 50];
    return ok(c, await getTrendingKeywords(country, period, most, platform));
  },
  compare: async (c, { appId, competitorId }) => {
    const { country, platform } = storeIn(c);
    return ok(c, await compareKeywords(String(appId), String(competitorId), country, platform));
  },
  getGap: async (c, { appId, limit }) => {
    const { country, device } = storeIn(c);
    const others = c.req.queries('competitorIds') ?? [];
    return ok(c, await getKeywordGap(String(appId), others, country, device, Number(limit) || 25));
  },
  getClusters: async (c, { appId }) => {
    const { country, device } = storeIn(c);
    const others = c.req.queries('competitorIds') ?? [];
    return ok(c, await getAppKeywordClusters(String(appId), country, device, others));
  },
};

function storeIn(c: ServerContext) {
  const { country = 'us', platform: named, device } = c.req.query();
  const platform = parseStorePlatform(named ?? device);
  return { country, platform, device: storeDevice(platform) };
}

const competitorReports: Handlers<typeof competitorReportRoutes> = {
  compare: async (c, given) => {
    const { country } = storeIn(c);
    const [appId, competitorId] = [String(given.appId), String(given.competitorId)];
    const [app, competitor, keywords] = await Promise.all([
      getAsoAudit(appId, country),
      getAsoAudit(competitorId, country),
      compareKeywords(appId, competitorId, country),
    ]);
    return ok(c, {
      app: app ?? missing('App'),
      competitor: competitor ?? missing('App'),
      keywords,
    });
  },
};

const adLibraries: Handlers<typeof adLibraryRoutes> = {
  getAppleAds: async (c, { appId, datePreset }) => {
    const period = { datePreset: trimmedText(datePreset) ?? undefined };
    return ok(c, await getAppleAdIntelligence(String(appId), period));
  },
  getAppleAd: async (c, { adId, datePreset }) =>
    ok(c, await getAppleAdVariations(String(adId), trimmedText(datePreset) ?? undefined)),
  getMetaAds: async (c, { appId, country, status }) =>
    ok(
      c,
      await getMetaAdsLocal(String(appId), {
        country: trimmedText(country) ?? 'us',
        status: trimmedText(status) ?? undefined,
      }),
    ),
};

/** Of Google Play it knows the company's own apps alone. */
function storePages(company: Company): Handlers<typeof storePageRoutes> {
  const onGooglePlay = (appId: unknown) =>
    company.apps.find(({ packageName }) => packageName === appId) ?? missing('App');
  const reviewsIn = async (c: ServerContext, appId: string): Promise<AppReviewPage> => {
    const { country, platform } = storeIn(c);
    const page = Number(c.req.query('page')) || 1;
    if (platform === 'apple') return fetchAppReviewsLocal(appId, country, page);
    const reviews = reviewsOf(company, onGooglePlay(appId), 'google')
      .filter((review) => review.country.code === country.toUpperCase())
      .map(({ text, day, ...review }) => ({ ...review, content: text, date: `${day}T08:00:00Z` }));
    return { reviews: reviews.slice(50 * (page - 1), 50 * page), hasMore: false, page };
  };
  return {
    listNewestReviews: async (c, { appId }) => ok(c, await reviewsIn(c, String(appId))),
    getReviews: async (c, { appId }) => ok(c, await reviewsIn(c, String(appId))),
    getCountryRankings: async (c, { appId, chart, platform }) => {
      if (platform !== 'google') {
        const found = await getCountryRankingsLocal(String(appId), trimmedText(chart) ?? undefined);
        return ok(c, found ?? missing('App'));
      }
      const { index } = onGooglePlay(appId);
      const rankings = company.countries.map(({ code, name }) => ({
        rank: Math.round(between(8, 90, `chart|${index}|${code}`)),
        rankChange1D: Math.round(between(-4, 4, `change|${index}|${code}`)),
        ...{ country: name, countryCode: code, reviewsCount: null },
      }));
      return ok(c, { rankings, unreadCountries: [] });
    },
  };
}

/** The more people have rated an app, the more it is downloaded. */
function marketOf(appId: string, { app }: AppIntelligence): AppMarket {
  const ratings = parseNumber(app.reviewsCount) ?? 0;
  const estimatedDownloads = Math.round(ratings * between(0.4, 1.1, `downloads|${appId}`));
  const positive = Math.round(20 * (app.rating ?? 0) - between(0, 8, `liked|${appId}`));
  return {
    estimatedDownloads,
    estimatedRevenue: Math.round(estimatedDownloads * between(0.2, 1.4, `revenue|${appId}`)),
    sentiment: { positive, negative: 100 - positive, basedOnRatings: ratings },
    topCountries: WORLD.slice(0, 5).map(({ code, name }) => ({ countryCode: code, country: name })),
  };
}

/** Begins a draft with the texts that are in the store. */
const propose: Handlers<{ proposeRelease: typeof proposeRelease }>['proposeRelease'] = async (
  c,
  { rowId, country, targetDate },
) => {
  const { id, user_id } = await ownRowOf(c, rowId);
  const { data: listed } = await supabase
    .from('app_store_listings')
    .select('listing')
    .match({ user_app_id: id, country: trimmedText(country)?.toLowerCase() ?? 'us' })
    .order('synced_at', { ascending: false })
    .limit(1)
    .maybeSingle();
  const { title, subtitle, description } = fieldsOf(listed?.listing);
  const { data: versions } = await supabase
    .from('app_versions')
    .select('version_number')
    .eq('user_app_id', id);
  const { data: version } = await supabase
    .from('app_versions')
    .insert({
      ...{ user_id, user_app_id: id, source: 'user', target_date: trimmedText(targetDate) },
      version_number: Math.max(0, ...versions.map((one) => one.version_number)) + 1,
      title: trimmedText(title),
      subtitle: trimmedText(subtitle),
      description: trimmedText(description),
    })
    .select()
    .single();
  return ok(c, version);
};
