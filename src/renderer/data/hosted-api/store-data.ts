/** Data of any store app. */

import { type UseQueryOptions, useQuery } from '@tanstack/react-query';
import type { RankedApp } from '#bridge/keyword-tracker.ts';
import type {
  AppLiveSnapshot,
  AppMetadata,
  AppReviewPage,
  CountryRankings,
  StoreSearchHit,
} from '#bridge/local-data.ts';
import {
  asArray,
  asRecord,
  fieldsOf,
  type LooseRecord,
  parseNumber,
  trimmedText,
} from '#common/loose-values.ts';
import {
  isGooglePackageAppId,
  isValidStoreAppId,
  normalizeStoreCountry,
  type StorePlatform,
} from '#common/store-platform.ts';
import { unwrapped } from '../api/call.ts';
import { desktop } from '../bridge.ts';
import { createHttpTransport, createOrvantaClient, withQuery } from '../orvanta-client.ts';
import { type UserApp, userAppsKeys } from '../user-apps.ts';
import { fetchPublicWebApi } from './calls.ts';

/** The client of the public store data. Its requests go through the main process. */
export const client = createOrvantaClient(
  createHttpTransport({
    fetch: async (address) => {
      const { status, data } = await desktop().fetchWebApi(address.slice('/api'.length));
      return Response.json(data, { status });
    },
  }),
);

const appPath = (appId: string) => `/apps/${encodeURIComponent(appId)}`;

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
  // The main process reads the App Store's feed whatever it is asked for.
  if (platform === 'apple') {
    return desktop().getAppReviews({ appId, country, page, sortBy, platform });
  }
  const answer = await client.apps.reviews(appId, { country, page, sortBy, platform });
  return answer as AppReviewPage;
}

export async function searchApps(
  query: string,
  platform: StorePlatform,
  country = 'us',
): Promise<StoreSearchHit[]> {
  return desktop().searchApps({ q: query, country, platform });
}

export const getSimilarApps = (appId: string, platform: StorePlatform, country = 'us') =>
  client.apps.similar(appId, { platform, country });

export async function getAppLiveSnapshot(
  appId: string,
  country = 'us',
  platform: StorePlatform = 'apple',
): Promise<AppLiveSnapshot | null> {
  return desktop().getAppLiveSnapshot({ appId, country, platform });
}

export const resolveTrendsCountry = normalizeStoreCountry;

type StoreIds = Pick<UserApp, 'app_id' | 'store_app_id' | 'bundle_id'>;

/** Under which id the keyword services know an app; empty when they can't. */
export function resolveTrendsAppId(app: StoreIds, platform: StorePlatform): string {
  const storeId = app.store_app_id?.trim() ?? '';
  if (platform === 'apple' && app.app_id > 0) return String(app.app_id);
  const id = platform === 'google' ? storeId || (app.bundle_id?.trim() ?? '') : storeId;
  return isValidStoreAppId(id, platform) ? id : '';
}

export type KeywordTrend = {
  /** Oldest first. */
  history: { date: string; rank: number | null }[];
  /** Places gained within a week. */
  rankChange7d: number | null;
  /** Whether anybody still looks. */
  isActive: boolean;
  lastQueriedAt: string | null;
  /** The store is being searched just now: the next answer is newer. */
  isChecking: boolean;
};

/** Null where nobody has looked. */
export async function getKeywordTrends(
  appId: string,
  keyword: string,
  platform: StorePlatform,
  country = 'us',
  days = 30,
): Promise<KeywordTrend | null> {
  if (!appId.trim()) return null;
  const query = { keyword, country: resolveTrendsCountry(country, platform), days, platform };
  const trend = asRecord(await desktop().getKeywordTrends({ appId, ...query }));
  return (
    trend && {
      history: asArray(trend.history)
        .map(fieldsOf)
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
): Promise<unknown> {
  const query = { country: resolveTrendsCountry(country, platform), platform };
  return (await client.keywords.metrics(keyword, query)).data;
}

type KeywordRanks = { checkedAt: string | null; apps: RankedApp[] };

/** Who comes first in the store's search. */
export async function getKeywordRanks(
  keyword: string,
  platform: StorePlatform,
  country = 'us',
): Promise<KeywordRanks | null> {
  const query = { keyword, country: resolveTrendsCountry(country, platform), platform };
  const ranks = asRecord(await desktop().getKeywordRanks(query));
  return (
    ranks && {
      checkedAt: trimmedText(ranks.checkedAt),
      apps: asArray(ranks.apps)
        .map(fieldsOf)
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

type SearchOptions = { platform?: StorePlatform } & Omit<
  UseQueryOptions<StoreSearchHit[]>,
  'queryKey' | 'queryFn'
>;

/** A term under which an app is found, or could be. */
export type KeywordIdea = {
  keyword: string;
  volumeScore: number | null;
  difficulty: number | null;
  opportunity: number | null;
  /** Null where the app isn't found. */
  rank: number | null;
  /** By the store's id of the competitor. */
  competitorRanks: Record<string, number>;
};

type AppKeywords = {
  keywords: KeywordIdea[];
  /** More are being looked for. */
  discovering: boolean;
  /** How many terms have been searched so far, and of how many; `total` is 0 while nobody knows. */
  checked: number;
  total: number;
  /** Why the last search ended early. */
  failure: string | null;
};

/** With `discover` a search for more begins, and goes on by itself. */
export async function getAppKeywords(
  appId: string,
  country = 'us',
  discover = false,
): Promise<AppKeywords> {
  const query = { country, discover: discover ? 1 : 0 };
  const reply = await fetchPublicWebApi(withQuery(`/orvanta${appPath(appId)}/keywords`, query));
  const answer = fieldsOf(unwrapped(reply));
  return {
    keywords: asArray(answer.keywords).map((one) => keywordIdea(fieldsOf(one))),
    discovering: answer.discovering === true,
    checked: parseNumber(answer.checked) ?? 0,
    total: parseNumber(answer.total) ?? 0,
    failure: trimmedText(answer.failure),
  };
}

function keywordIdea(idea: LooseRecord): KeywordIdea {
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

/** What is known of an app in one country: `app`, `metadata`, `market`, `similarApps`. */
export const getAppIntelligence = <Record = LooseRecord>(appId: string, country = 'us') =>
  fetchPublicWebApi<Record>(withQuery(`${appPath(appId)}/intelligence`, { country }));

export const fetchAppIntelligence = getAppIntelligence;

export async function getAppMetadata(appId: string, country = 'us'): Promise<AppMetadata> {
  return normalizeMetadata(await fetchPublicWebApi(withQuery(appPath(appId), { country })));
}

export function normalizeMetadata(answer: unknown): AppMetadata {
  const raw = asRecord(answer) ?? {};
  const store = asRecord(raw.metadata) ?? raw;
  const pick = <Value>(own: string, stored: string) =>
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
