/**
 * Answers what the public stores know from here, and asks the hosted web API for the rest. Where a
 * lookup fails here the hosted service may answer; if it can't either, the page gets the first reason.
 */

import type { ApiProxyResult } from '#bridge/hosted-service.ts';
import { inputOf, requestOf } from '#common/api/request.ts';
import type { MembersOf, Route } from '#common/api/route.ts';
import {
  type AppReviewPage,
  adLibraryRoutes,
  type CountryRanking,
  type CountryRankings,
  type StoreSearchHit,
  storeAppRoutes,
  storePageRoutes,
} from '#common/api/store-apps.ts';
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

type Asked<Input> = Partial<Record<MembersOf<Input>, string>>;

type LocalAnswer = { path: string; answer: (address: string) => Promise<unknown> | null };

/** `answer` gives null when nothing here can. */
const from = <Input extends object, Reply>(
  route: Route<Input, Reply>,
  answer: (asked: Asked<Input>) => Promise<Reply | null> | null,
): LocalAnswer => ({
  path: route.path,
  answer: (address) => {
    const asked = inputOf(route, address);
    return asked && answer(asked);
  },
});

const isAppStoreId = (appId = ''): boolean => /^\d+$/.test(appId);

const LOCAL_ANSWERS: readonly LocalAnswer[] = [
  from(adLibraryRoutes.getAppleAds, ({ appId = '', datePreset }) =>
    isAppStoreId(appId) ? getAppleAdIntelligence(appId, { datePreset }) : null,
  ),
  from(adLibraryRoutes.getMetaAds, ({ appId = '', ...asked }) => getMetaAdsLocal(appId, asked)),
  from(adLibraryRoutes.getAppleAd, ({ adId = '', datePreset }) =>
    getAppleAdVariations(adId, datePreset),
  ),
  from(storeAppRoutes.getMetadata, async ({ appId = '', country }) => {
    const app = await lookupAppMetadata(appId, country);
    return app && { ...app.metadata, ...app };
  }),
  from(storePageRoutes.getCountryRankings, ({ appId = '', chart = 'top-free' }) =>
    isAppStoreId(appId) ? getCountryRankingsLocal(appId, chart) : null,
  ),
  from(storePageRoutes.getReviews, ({ appId = '', country, page, sortBy = 'mostRecent' }) =>
    isAppStoreId(appId)
      ? fetchAppReviewsLocal(appId, country ?? 'us', Number(page ?? 1) || 1, sortBy)
      : null,
  ),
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
    const asked = { q: input.q, country: input.country, platform };
    const reply = await fetchWebApiRaw(requestOf(storeAppRoutes.searchApps, asked).path);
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
    const asked = { appId, country, page, sortBy, platform: 'google' } as const;
    const reply = await fetchWebApiRaw(requestOf(storePageRoutes.getReviews, asked).path);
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
    const { path } = requestOf(storePageRoutes.getCountryRankings, {
      ...{ appId, chart, includeReviews: 0 },
      ...(isGoogle && { platform: 'google' }),
    });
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
async function tryLocalFetch(address: string): Promise<Attempt<unknown>> {
  for (const { path, answer } of LOCAL_ANSWERS) {
    const startedAt = performance.now();
    try {
      const found = await answer(address);
      if (found === null) continue;
      const ms = Math.round(performance.now() - startedAt);
      log.debug('answered', { path, address, ms });
      return { found };
    } catch (error) {
      log.warn('a local lookup failed', { address, error });
      return { found: null, error };
    }
  }
  return { found: null };
}

function failureOf(reply: ApiProxyResult, otherwise: string): string {
  const { message } = fieldsOf(fieldsOf(reply.data).error);
  return typeof message === 'string' && message ? message : otherwise;
}
