/** How much a term is searched for, and how hard it is to rank for it. */

import type { FoundApp } from '#common/api/keywords.ts';
import type { KeywordMetrics } from '#common/api/store-apps.ts';
import { mapChunks } from '#common/chunks.ts';
import { isoDaysAgo } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import { meanOf } from '#common/figures.ts';
import { normalizeKeyword } from '#common/keyword.ts';
import { pMap } from '#common/p-map.ts';
import { normalizeStoreCountry, type StorePlatform } from '#common/store-platform.ts';
import { DAY_MS } from '#common/times.ts';
import * as appStore from '#integrations/store-data/app-store.ts';
import * as googlePlay from '#integrations/store-data/google-play.ts';
import type { StoreRequest } from '#integrations/store-data/store-access.ts';
import { createLogger } from '#node/logger.ts';
import { cache } from '#server/cache.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { type KeywordSearch, SEARCH_DEPTH, searchKeyword } from './keyword-search.ts';

type KeywordMetricsMap = Map<string, KeywordMetrics>;

const ESTIMATE_DAYS = 7;
const MAX_SEARCHES = 40;
const SEARCHING_MS = 60_000;
const SEARCHES_AT_ONCE = 4;
/** They go into an address. */
const KEYWORDS_A_REQUEST = 100;

const log = createLogger('keyword-metrics');

const scoreOf = (value: number) => Math.round(Math.min(Math.max(value, 0), 100));

/** An app that stands first has nothing to gain, one far down the most; one that isn't found may never be. */
function rankFactor(rank: number | null): number {
  if (rank === null) return 0.5;
  if (rank <= 3) return 0.2;
  if (rank <= 10) return 0.6;
  return rank <= 30 ? 1 : 0.7;
}

export function computeOpportunityScore(
  volumeScore: number,
  difficulty: number,
  currentRank: number | null,
): number {
  return scoreOf((volumeScore / 100) * (100 - difficulty) * rankFactor(currentRank));
}

/** What many search for, many apps want. */
export function keywordDifficulty(measured: number | null, volumeScore: number): number {
  return scoreOf(measured ?? 20 + volumeScore * 0.6);
}

/** How far a term's place among the store's suggestions speaks for it, from 0 to 1. */
const suggestedFame = (place: number | null) => (place === null ? 0.15 : 0.9 - 0.07 * (place - 1));

/**
 * A term is searched for as far as the store suggests it, and as far as known apps answer it. Google Play
 * doesn't tell how known its apps are. Without `suggestRank` nobody could ask for suggestions; with null the
 * term isn't among them.
 */
export function estimateMetrics(
  keyword: string,
  { resultCount, apps }: KeywordSearch,
  suggestRank?: number | null,
): KeywordMetrics {
  const top = apps.slice(0, 10);
  const knownness = top.flatMap(({ reviews }) =>
    reviews === null ? [] : Math.min(Math.log10(reviews + 1) / 6, 1),
  );
  const suggested = suggestRank === undefined ? [] : [suggestedFame(suggestRank)];
  const known = meanOf(knownness);
  const demand = meanOf([...suggested, ...(known === null ? [] : [known])]) ?? suggestedFame(null);
  const fame = known ?? demand;
  const named = top.filter(({ title }) => normalizeKeyword(title ?? '').includes(keyword));
  const ratings = meanOf(top.flatMap(({ rating }) => rating ?? [])) ?? 0;
  const volumeScore = scoreOf(100 * demand * Math.sqrt(Math.min(resultCount / SEARCH_DEPTH, 1)));
  const difficulty = scoreOf(60 * fame + 25 * (named.length / 10) + 15 * (ratings / 5));
  return {
    volumeScore,
    difficulty,
    diversity: null,
    volatility: null,
    dominance: null,
    opportunity: computeOpportunityScore(volumeScore, difficulty, null),
    resultCount,
    topAppRating: top[0]?.rating ?? null,
    topAppReviews: top[0]?.reviews ?? null,
    source: 'heuristic',
    updatedAt: new Date().toISOString(),
  };
}

/** So many apps are kept with a search. */
const LISTED_APPS = 50;

export type MeasuredKeyword = { search: KeywordSearch; metrics: KeywordMetrics };

/** Searches the store, and keeps what that tells of the term itself. Fails when the store can't be asked. */
export async function measureKeyword(
  platform: StorePlatform,
  keyword: string,
  country: string,
  request: Pick<StoreRequest, 'haste'> = {},
): Promise<MeasuredKeyword> {
  const [search, suggestRank] = await Promise.all([
    searchKeyword(platform, keyword, country, request),
    suggestRankOf(platform, keyword, country),
  ]);
  const metrics = estimateMetrics(keyword, search, suggestRank);
  const key = { platform, country: normalizeStoreCountry(country, platform), keyword };
  const { resultCount, updatedAt } = metrics;
  await supabase.from('app_store_keyword_stats').upsert(
    {
      ...key,
      metrics_source: metrics.source,
      volume_score: metrics.volumeScore,
      difficulty: metrics.difficulty,
      opportunity: metrics.opportunity,
      result_count: resultCount,
      top_app_rating: metrics.topAppRating,
      top_app_reviews: metrics.topAppReviews,
      updated_at: updatedAt,
    },
    { onConflict: 'platform,country,keyword,metrics_source' },
  );
  await supabase.from('app_store_keyword_searches').upsert(
    {
      ...key,
      searched_at: updatedAt,
      result_count: resultCount,
      top_apps: search.apps.slice(0, LISTED_APPS),
    },
    { onConflict: 'platform,country,keyword' },
  );
  return { search, metrics };
}

const SUGGESTIONS = {
  apple: appStore.getKeywordSuggestions,
  google: googlePlay.getKeywordSuggestions,
} satisfies Record<StorePlatform, unknown>;

/**
 * Where the store offers the term to somebody who has typed its first word. A term of one word is offered
 * by whatever begins with it.
 */
async function suggestRankOf(
  platform: StorePlatform,
  keyword: string,
  country: string,
): Promise<number | null | undefined> {
  const [word = keyword] = keyword.split(' ');
  const reading = SUGGESTIONS[platform](word, country);
  const suggested = await optional('search suggestions', undefined, reading);
  const isOffered = (term: string) =>
    term === keyword || (word === keyword && term.startsWith(`${keyword} `));
  return suggested && (suggested.find(({ term }) => isOffered(term))?.suggestRank ?? null);
}

type StoredSearch = { checkedAt: string; resultCount: number | null; apps: FoundApp[] };

/** The newest one for the term, whoever's app it was for. */
export async function readStoredSearch(
  platform: StorePlatform,
  keyword: string,
  country: string,
): Promise<StoredSearch | null> {
  const { data: row } = await supabase
    .from('app_store_keyword_searches')
    .select('searched_at, result_count, top_apps')
    .match({ platform, keyword, country: normalizeStoreCountry(country, platform) })
    .overrideTypes<{ top_apps: FoundApp[] }>()
    .maybeSingle();
  return row && { checkedAt: row.searched_at, resultCount: row.result_count, apps: row.top_apps };
}

/** Where apps stood in the newest searches for the terms, whoever's app these were for. */
export async function readStoredPlaces(
  appIds: readonly string[],
  keywords: readonly string[],
  { platform, country }: { platform: StorePlatform; country: string },
): Promise<{ appId: string; keyword: string; rank: number }[]> {
  if (appIds.length === 0) return [];
  const searches = await mapChunks(keywords, KEYWORDS_A_REQUEST, async (part) => {
    const { data } = await supabase
      .from('app_store_keyword_searches')
      .select('keyword, top_apps')
      .match({ platform, country: normalizeStoreCountry(country, platform) })
      .in('keyword', part)
      .overrideTypes<{ top_apps: FoundApp[] }>();
    return data;
  });
  return searches.flatMap(({ keyword, top_apps: apps }) =>
    apps.flatMap(({ appId }, place) =>
      appIds.includes(appId) ? { appId, keyword, rank: place + 1 } : [],
    ),
  );
}

const COLUMNS =
  'keyword, metrics_source, volume_score, difficulty, diversity, volatility, dominance, opportunity, result_count, top_app_rating, top_app_reviews, updated_at';

/** By the keyword, trimmed and in lower case. Estimates are known for a week. */
export async function readStoredKeywordMetrics(
  keywords: readonly string[],
  country: string,
  platform: StorePlatform = 'apple',
): Promise<KeywordMetricsMap> {
  const rows = await mapChunks(
    [...new Set(keywords.map(normalizeKeyword))].filter(Boolean),
    KEYWORDS_A_REQUEST,
    async (part) => {
      const { data } = await supabase
        .from('app_store_keyword_stats')
        .select(COLUMNS)
        .eq('platform', platform)
        .eq('country', normalizeStoreCountry(country, platform))
        .in('keyword', part);
      return data;
    },
  );
  const oldest = Date.parse(isoDaysAgo(ESTIMATE_DAYS));
  const known: KeywordMetricsMap = new Map();
  for (const row of rows) {
    const isReference = row.metrics_source === 'reference';
    const isFresh = isReference || Date.parse(row.updated_at) >= oldest;
    const isBetter = isReference || !known.has(row.keyword);
    if (row.volume_score === null || !isFresh || !isBetter) continue;
    known.set(row.keyword, {
      volumeScore: row.volume_score,
      difficulty: keywordDifficulty(row.difficulty, row.volume_score),
      diversity: row.diversity,
      volatility: row.volatility,
      dominance: row.dominance,
      opportunity: row.opportunity,
      resultCount: row.result_count,
      topAppRating: row.top_app_rating,
      topAppReviews: row.top_app_reviews,
      source: isReference ? 'reference' : 'heuristic',
      updatedAt: row.updated_at,
    });
  }
  return byGivenKeyword(keywords, known);
}

function byGivenKeyword(keywords: readonly string[], known: KeywordMetricsMap): KeywordMetricsMap {
  return new Map(
    keywords.flatMap((keyword) => {
      const metrics = known.get(normalizeKeyword(keyword));
      return metrics ? [[keyword.trim().toLowerCase(), metrics] as const] : [];
    }),
  );
}

/**
 * Never raises. The stores answer only so many searches: what can't be found out within a minute is
 * absent until a later call.
 */
export async function getKeywordMetricsBatch(
  keywords: readonly string[],
  country: string,
  platform: StorePlatform = 'apple',
  { maxMs = SEARCHING_MS } = {},
): Promise<KeywordMetricsMap> {
  const stored = readStoredKeywordMetrics(keywords, country, platform);
  const known = await optional('stored keyword metrics', new Map(), stored);
  const unknown = new Set(
    keywords.filter((one) => !known.has(one.trim().toLowerCase())).map(normalizeKeyword),
  );
  const wanted = [...unknown].filter(Boolean).slice(0, MAX_SEARCHES);
  const found: KeywordMetricsMap = new Map();
  const isOver = AbortSignal.timeout(maxMs);
  const searching = pMap(wanted, SEARCHES_AT_ONCE, async (keyword) => {
    if (isOver.aborted) return;
    try {
      found.set(keyword, await searchMetrics(keyword, country, platform));
    } catch (error) {
      log.warn(`"${keyword}" could not be measured: ${errorMessage(error)}`);
    }
  });
  // A search that waits for its turn ends by itself, and what it finds is there for the next call.
  await Promise.race([
    searching,
    new Promise((resolve) => isOver.addEventListener('abort', resolve, { once: true })),
  ]);
  return new Map([...known, ...byGivenKeyword(keywords, found)]);
}

async function searchMetrics(
  keyword: string,
  country: string,
  platform: StorePlatform,
): Promise<KeywordMetrics> {
  const storefront = normalizeStoreCountry(country, platform);
  const key = `keyword-metrics:${platform}:${storefront}:${keyword}`;
  return cache.get(key, DAY_MS, async () => {
    const { metrics } = await measureKeyword(platform, keyword, storefront);
    return metrics;
  });
}
