/** Data of any store app. */

import { type UseQueryOptions, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import type { RankedApp } from '#bridge/keyword-tracker.ts';
import type { KeywordTrend, RankedApps } from '#common/api/keywords.ts';
import {
  type AppKeywords,
  type AppLiveSnapshot,
  type AppMetadata,
  type AppReviewPage,
  type CountryRankings,
  type KeywordIdea,
  type KeywordMetrics,
  type StoreSearchHit,
  storeAppRoutes,
} from '#common/api/store-apps.ts';
import {
  asArray,
  asRecord,
  fieldsOf,
  parseNumber,
  trimmedText,
  type Unchecked,
} from '#common/loose-values.ts';
import {
  isGooglePackageAppId,
  isValidStoreAppId,
  normalizeStoreCountry,
  type StorePlatform,
} from '#common/store-platform.ts';
import { fetchPublicWebApi } from '../api/call.ts';
import { desktop } from '../bridge.ts';
import { type UserApp, userAppsKeys } from '../user-apps.ts';

/** The App Store's unless `platform` says otherwise. */
export async function getCountryRankings(
  appId: string,
  chart = 'top-free',
  platform: StorePlatform = 'apple',
): Promise<CountryRankings> {
  return desktop().getCountryRankings({ appId, chart, platform });
}

/** The App Store's unless `platform` says otherwise. */
export async function getAppReviews(
  appId: string,
  country = 'us',
  page = 1,
  sortBy = 'mostRecent',
  platform: StorePlatform = 'apple',
): Promise<AppReviewPage> {
  return desktop().getAppReviews({ appId, country, page, sortBy, platform });
}

export async function searchApps(
  query: string,
  platform: StorePlatform,
  country = 'us',
): Promise<StoreSearchHit[]> {
  return desktop().searchApps({ q: query, country, platform });
}

export const getSimilarApps = (appId: string, platform: StorePlatform, country = 'us') =>
  fetchPublicWebApi(storeAppRoutes.listSimilar, {
    ...{ appId, country, platform },
    // Google Play answers in a language, the App Store in that of the country.
    ...(platform === 'google' && { lang: 'en' }),
  });

export async function getAppLiveSnapshot(
  appId: string,
  country = 'us',
  platform: StorePlatform = 'apple',
): Promise<AppLiveSnapshot | null> {
  return desktop().getAppLiveSnapshot({ appId, country, platform });
}

export const resolveTrendsCountry = normalizeStoreCountry;

type StoreIds = Pick<UserApp, 'app_id' | 'store_app_id' | 'bundle_id'> & { is_live?: boolean };

/** Under which id the keyword services know an app; empty when they can't. */
export function resolveTrendsAppId(app: StoreIds, platform: StorePlatform): string {
  // Until it is published an app has a number that no store knows.
  if (app.is_live === false) return '';
  const storeId = app.store_app_id?.trim() ?? '';
  if (platform === 'apple' && app.app_id > 0) return String(app.app_id);
  const id = platform === 'google' ? storeId || (app.bundle_id?.trim() ?? '') : storeId;
  return isValidStoreAppId(id, platform) ? id : '';
}

/** Null where nobody has looked. */
export async function getKeywordTrends(
  appId: string,
  keyword: string,
  platform: StorePlatform,
  country = 'us',
  days = 30,
): Promise<Omit<KeywordTrend, 'keyword'> | null> {
  if (!appId.trim()) return null;
  const query = { keyword, country: resolveTrendsCountry(country, platform), days, platform };
  const trend: Unchecked<KeywordTrend> | null = asRecord(
    await desktop().getKeywordTrends({ appId, ...query }),
  );
  return (
    trend && {
      history: asArray(trend.history)
        .map((one): Unchecked<KeywordTrend['history'][number]> => fieldsOf(one))
        .map(({ date, rank }) => ({ date: String(date ?? ''), rank: parseNumber(rank) })),
      rankChange7d: parseNumber(trend.rankChange7d),
      isActive: trend.isActive !== false,
      lastQueriedAt: trimmedText(trend.lastQueriedAt),
      isChecking: trend.isChecking === true,
    }
  );
}

export async function getKeywordMetrics(
  keyword: string,
  platform: StorePlatform,
  country = 'us',
): Promise<KeywordMetrics | null> {
  const query = { keyword, country: resolveTrendsCountry(country, platform), platform };
  return fetchPublicWebApi(storeAppRoutes.getKeywordMetrics, query);
}

type KeywordRanks = { checkedAt: string | null; apps: RankedApp[] };

/** Who comes first in the store's search. */
export async function getKeywordRanks(
  keyword: string,
  platform: StorePlatform,
  country = 'us',
): Promise<KeywordRanks | null> {
  const query = { keyword, country: resolveTrendsCountry(country, platform), platform };
  const ranks: Unchecked<RankedApps> | null = asRecord(await desktop().getKeywordRanks(query));
  return (
    ranks && {
      checkedAt: trimmedText(ranks.checkedAt),
      apps: asArray(ranks.apps)
        .map((one): Unchecked<RankedApps['apps'][number]> => fieldsOf(one))
        .map((app) => ({
          rank: Number(app.rank),
          storeAppId: String(app.appId),
          title: trimmedText(app.title),
          developer: trimmedText(app.developer),
          iconUrl: trimmedText(app.iconUrl),
          rating: parseNumber(app.rating),
          reviews: parseNumber(app.reviews),
        })),
    }
  );
}

export async function getKeywordRanksHistory(
  keyword: string,
  platform: StorePlatform,
  country = 'us',
  days = 30,
): Promise<unknown[]> {
  const query = { keyword, country: resolveTrendsCountry(country, platform), days, platform };
  return asArray(await desktop().getKeywordRanksHistory(query));
}

export const useSearchApps = (
  query: string,
  country: string,
  { platform = 'apple', ...options }: SearchOptions = {},
) =>
  useQuery({
    queryKey: userAppsKeys.search(query, country, platform),
    queryFn: () => searchApps(query, platform, country),
    enabled: query.length >= 2,
    staleTime: 60_000,
    ...options,
  });

/** Searches when it is told to, also again for the same words: a store may have refused them before. */
export function useSubmittedSearch(
  country: string,
  { isSearch = () => true, ...options }: SubmittedSearchOptions,
) {
  const [submitted, setSubmitted] = useState('');
  const search = useSearchApps(submitted, country, {
    ...options,
    retry: false,
    enabled: submitted.length >= 2 && isSearch(submitted),
  });
  const submit = (words: string) => {
    if (words === submitted && isSearch(words)) void search.refetch();
    setSubmitted(words);
  };
  return { submitted, submit, search };
}

type SubmittedSearchOptions = Pick<SearchOptions, 'platform' | 'select'> & {
  /** False for what needs no search, such as an address. */
  isSearch?: (words: string) => boolean;
};

type SearchOptions = { platform?: StorePlatform } & Omit<
  UseQueryOptions<StoreSearchHit[]>,
  'queryKey' | 'queryFn'
>;

/** With `discover` a search for more begins, and goes on by itself. */
export async function getAppKeywords(
  appId: string,
  country = 'us',
  discover = false,
): Promise<Required<AppKeywords>> {
  const answer: Unchecked<AppKeywords> = await fetchPublicWebApi(storeAppRoutes.getKeywords, {
    ...{ appId, country, ...(discover ? { discover: 1, reason: 'manual' } : { discover: 0 }) },
  });
  return {
    keywords: asArray(answer.keywords).map((one) => keywordIdea(fieldsOf(one))),
    discovering: answer.discovering === true,
    checked: parseNumber(answer.checked) ?? 0,
    total: parseNumber(answer.total) ?? 0,
    failure: trimmedText(answer.failure),
  };
}

function keywordIdea(idea: Unchecked<KeywordIdea>): KeywordIdea {
  const ranks = Object.entries(fieldsOf(idea.competitorRanks));
  return {
    keyword: String(idea.keyword ?? ''),
    volumeScore: parseNumber(idea.volumeScore),
    difficulty: parseNumber(idea.difficulty),
    opportunity: parseNumber(idea.opportunity),
    rank: parseNumber(idea.rank),
    competitorRanks: Object.fromEntries(
      ranks.flatMap(([appId, rank]) => (typeof rank === 'number' ? [[appId, rank]] : [])),
    ),
  };
}

/** What is known of an app in one country. */
export const getAppIntelligence = (appId: string, country = 'us') =>
  fetchPublicWebApi(storeAppRoutes.getIntelligence, { appId, country });

export const fetchAppIntelligence = getAppIntelligence;

export const getAppMetadata = async (appId: string, country = 'us'): Promise<AppMetadata> =>
  normalizeMetadata(await fetchPublicWebApi(storeAppRoutes.getMetadata, { appId, country }));

export function normalizeMetadata(answer: unknown): AppMetadata {
  const raw = asRecord(answer) ?? {};
  const store = asRecord(raw.metadata) ?? raw;
  const pick = <Value>(own: keyof AppMetadata, stored: string) =>
    (raw[own] ?? store[stored] ?? null) as Value | null;
  return {
    iconUrl: pick('iconUrl', 'artworkUrl512'),
    title: pick('title', 'trackName'),
    developer: pick('developer', 'artistName'),
    averageUserRating: pick('averageUserRating', 'averageUserRating'),
    userRatingCount: pick('userRatingCount', 'userRatingCount'),
    metadata: store,
  };
}

/** The store that an app in the explorer's history came from. */
export const appExplorerPlatform = (appId: string): StorePlatform =>
  isGooglePackageAppId(appId) ? 'google' : 'apple';
