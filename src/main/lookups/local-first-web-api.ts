/**
 * Answers what the public stores know from here, and asks the hosted web API for the rest. Where a
 * lookup fails here the hosted service may answer; if it can't either, the page gets the first reason.
 */

import type { ApiProxyResult } from '#bridge/hosted-service.ts';
import type {
  AppReviewPage,
  CountryRanking,
  CountryRankings,
  StoreSearchHit,
} from '#bridge/local-data.ts';
import { errorMessage } from '#common/error-message.ts';
import { asArray, fieldsOf } from '#common/loose-values.ts';
import { ServiceError } from '#common/service-error.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import {
  getAppleAdIntelligence,
  getAppleAdVariations,
} from '#integrations/ad-libraries/apple-ad-repository.ts';
import { createLogger } from '#node/logger.ts';
import { getMetaAdsLocal } from './ad-lookups.ts';
import {
  fetchAppReviewsLocal,
  getCountryRankingsLocal,
  lookupAppMetadata,
  searchAppsLocal,
} from './store-lookups.ts';

const log = createLogger('local-first');

type LocalRoute = {
  kind: string;
  /** Matches the whole path; its first group is the id of the app or the ad. */
  path: RegExp;
  /** Null when nothing here can answer. */
  answer: (id: string, query: URLSearchParams) => Promise<unknown>;
};

const LOCAL_ROUTES: readonly LocalRoute[] = [
  {
    kind: 'apple-ads',
    path: /^\/apps\/(\d+)\/apple-ads$/,
    answer: (appId, query) =>
      getAppleAdIntelligence(appId, { datePreset: query.get('datePreset') ?? undefined }),
  },
  {
    kind: 'meta-ads',
    path: /^\/apps\/([^/]+)\/meta-ads$/,
    answer: (appId, query) =>
      getMetaAdsLocal(decodeURIComponent(appId), {
        country: query.get('country') ?? undefined,
        status: query.get('status') ?? undefined,
      }),
  },
  {
    kind: 'apple-ad-detail',
    path: /^\/ads\/apple\/([^/]+)$/,
    answer: (adId, query) =>
      getAppleAdVariations(decodeURIComponent(adId), query.get('datePreset') ?? undefined),
  },
  {
    kind: 'metadata',
    path: /^\/apps\/(\d+)$/,
    answer: async (appId, query) => {
      const app = await lookupAppMetadata(appId, query.get('country') ?? 'us');
      return app && { ...app.metadata, ...app };
    },
  },
  {
    kind: 'country-rankings',
    path: /^\/apps\/(\d+)\/country-rankings$/,
    answer: (appId, query) => getCountryRankingsLocal(appId, query.get('chart') ?? 'top-free'),
  },
  {
    kind: 'reviews',
    path: /^\/orvanta\/apps\/(\d+)\/reviews$/,
    answer: (appId, query) =>
      fetchAppReviewsLocal(
        appId,
        query.get('country') ?? 'us',
        Number(query.get('page') ?? 1) || 1,
        query.get('sortBy') ?? 'mostRecent',
      ),
  },
];

type FetchWebApi = (path: string) => Promise<ApiProxyResult>;

export function createLocalFirstWebApi(fetchWebApiRaw: FetchWebApi) {
  async function fetchLocalFirstWebApi(path: string): Promise<ApiProxyResult> {
    const { found, error } = await tryLocalFetch(path);
    if (found !== null) return { ok: true, status: 200, data: found };
    const reply = await fetchWebApiRaw(path);
    if (reply.ok || !error) return reply;
    const code = error instanceof ServiceError ? error.code : undefined;
    return { ...reply, data: { error: { message: errorMessage(error), code } } };
  }

  async function searchAppsLocalFirst(input: {
    q: string;
    country: string;
    platform: string;
  }): Promise<StoreSearchHit[]> {
    const platform = parseStorePlatform(input.platform);
    const local = await attempt(
      platform === 'apple' && searchAppsLocal(input.q, input.country),
      'search',
    );
    if (local.found) return local.found;
    const query = new URLSearchParams({ q: input.q, country: input.country, platform });
    const reply = await fetchWebApiRaw(`/apps/search?${query}`);
    if (!reply.ok)
      throw local.error ?? new Error(failureOf(reply, 'The app search did not answer.'));
    return asArray(fieldsOf(reply.data).apps) as StoreSearchHit[];
  }

  async function getAppReviewsLocalFirst(input: {
    appId: string;
    country?: string;
    page?: number;
    sortBy?: string;
    platform?: string;
  }): Promise<AppReviewPage> {
    const { appId, country = 'us', page = 1, sortBy = 'mostRecent' } = input;
    if (parseStorePlatform(input.platform) === 'apple') {
      return fetchAppReviewsLocal(appId, country, page, sortBy);
    }
    const query = new URLSearchParams({ country, page: String(page), sortBy, platform: 'google' });
    const reply = await fetchWebApiRaw(
      `/orvanta/apps/${encodeURIComponent(appId)}/reviews?${query}`,
    );
    if (!reply.ok) throw new Error(failureOf(reply, 'The reviews could not be read.'));
    const data = fieldsOf(fieldsOf(reply.data).data);
    const reviews = asArray(data.reviews) as AppReviewPage['reviews'];
    return { reviews, hasMore: data.hasMore === true, page };
  }

  async function getCountryRankingsLocalFirst(input: {
    appId: string;
    chart?: string;
    platform?: string;
  }): Promise<CountryRankings> {
    const { appId, chart = 'top-free' } = input;
    const isGoogle = parseStorePlatform(input.platform) === 'google';
    const { found, error } = await attempt(
      !isGoogle && getCountryRankingsLocal(appId, chart),
      'country-rankings',
    );
    if (found && found.rankings.length > 0) return found;
    const query = new URLSearchParams({ chart, includeReviews: '0' });
    if (isGoogle) query.set('platform', 'google');
    const path = `/apps/${encodeURIComponent(appId)}/country-rankings?${query}`;
    const reply = await fetchWebApiRaw(path);
    if (reply.ok) {
      const rankings = asArray(fieldsOf(reply.data).rankings) as CountryRanking[];
      return { rankings, unreadCountries: [] };
    }
    if (!found) throw error ?? new Error(failureOf(reply, 'The charts could not be read.'));
    return found;
  }

  return {
    fetchLocalFirstWebApi,
    searchAppsLocalFirst,
    getAppReviewsLocalFirst,
    getCountryRankingsLocalFirst,
  };
}

type Attempt<Found> = { found: Found | null; error?: unknown };

async function attempt<Found>(
  lookup: Promise<Found | null> | false,
  kind: string,
): Promise<Attempt<Found>> {
  try {
    return { found: lookup ? await lookup : null };
  } catch (error) {
    log.warn('a local lookup failed', { kind, error });
    return { found: null, error };
  }
}

/** Nothing found when the hosted service has to answer. */
async function tryLocalFetch(path: string): Promise<Attempt<unknown>> {
  const { pathname, searchParams } = new URL(path, 'http://local');
  for (const route of LOCAL_ROUTES) {
    const id = route.path.exec(pathname)?.[1];
    if (!id) continue;
    const startedAt = performance.now();
    try {
      const answer = await route.answer(id, searchParams);
      const ms = Math.round(performance.now() - startedAt);
      log.debug(answer === null ? 'miss' : 'answered', { kind: route.kind, path, ms });
      return { found: answer };
    } catch (error) {
      log.warn('a local lookup failed', { path, error });
      return { found: null, error };
    }
  }
  return { found: null };
}

function failureOf(reply: ApiProxyResult, otherwise: string): string {
  const { message } = fieldsOf(fieldsOf(reply.data).error);
  return typeof message === 'string' && message ? message : otherwise;
}
