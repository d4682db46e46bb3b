/** Under which terms an app stands in its store's search, as it was measured. */

import { z } from 'zod';
import { allRows } from '#common/all-rows.ts';
import type { KeywordDensity } from '#common/api/keywords.ts';
import { storeAppRoutes } from '#common/api/store-apps.ts';
import { isoDaysAgo } from '#common/days.ts';
import { asArray, fieldsOf } from '#common/loose-values.ts';
import { normalizeStoreCountry, type StorePlatform, storeDevice } from '#common/store-platform.ts';
import { supabase } from '#server/database/client.ts';
import { isWebApiElsewhere, orvantaApiFetch } from '#server/web-api.ts';
import { computeOpportunityScore, readStoredKeywordMetrics } from './keyword-metrics.ts';

export type RankedKeyword = {
  keyword: string;
  rank: number;
  volumeScore: number | null;
  difficulty: number | null;
  opportunity: number | null;
};

type KeywordRankRow = {
  keyword: string;
  /** Null when the app wasn't among the results. */
  rank: number | null;
  resultCount: number | null;
  topAppReviews: number | null;
};

/** One measurement, of however many terms. */
export async function recordKeywordRanks(
  platform: StorePlatform,
  appId: string,
  country: string,
  rows: readonly KeywordRankRow[],
  scrapedAt = new Date().toISOString(),
): Promise<void> {
  // Apps that share a search may share competitors, too.
  await supabase.from('app_store_keyword_ranks').upsert(
    rows.map(({ keyword, rank, resultCount, topAppReviews }) => ({
      platform,
      app_id: appId,
      country: normalizeStoreCountry(country, platform),
      device: storeDevice(platform),
      keyword,
      scraped_at: scrapedAt,
      rank,
      result_count: resultCount,
      top_app_reviews: topAppReviews,
    })),
    { onConflict: 'platform,app_id,country,device,keyword,scraped_at', ignoreDuplicates: true },
  );
}

export type RankReading = { keyword: string; rank: number | null; scrapedAt: string };

type Storefront = {
  platform: StorePlatform;
  country: string;
  /** The one that the store's customers use most, unless said otherwise. */
  device?: string;
};

export type RankedApp = Storefront & { appId: string };

/** Oldest first. */
export const readKeywordRanks = (
  { appId, ...storefront }: RankedApp,
  days: number,
  keywords: readonly string[] | null = null,
): Promise<RankReading[]> => readRanksOfApps([appId], storefront, days, keywords);

/** Oldest first. */
export async function readRanksOfApps(
  appIds: readonly string[],
  { platform, country, device = storeDevice(platform) }: Storefront,
  days: number,
  keywords: readonly string[] | null = null,
): Promise<(RankReading & { appId: string })[]> {
  const rows = await allRows((from, to) => {
    const readings = supabase
      .from('app_store_keyword_ranks')
      .select('app_id, keyword, rank, scraped_at')
      .match({ platform, device })
      .in('app_id', appIds)
      .eq('country', normalizeStoreCountry(country, platform))
      .gte('scraped_at', isoDaysAgo(days))
      .order('scraped_at')
      .order('keyword')
      .order('app_id')
      .range(from, to);
    return keywords ? readings.in('keyword', keywords) : readings;
  });
  return rows.map((row) => ({
    appId: row.app_id,
    keyword: row.keyword,
    rank: row.rank,
    scrapedAt: row.scraped_at,
  }));
}

/** How many apps were found under a term, day by day. */
export async function readKeywordDensity(
  keyword: string,
  { platform, country, device = storeDevice(platform) }: Storefront,
  days: number,
): Promise<KeywordDensity[]> {
  const rows = await allRows((from, to) =>
    supabase
      .from('app_store_keyword_ranks')
      .select('scraped_at, result_count, top_app_reviews')
      .match({ platform, device, keyword })
      .eq('country', normalizeStoreCountry(country, platform))
      .gte('scraped_at', isoDaysAgo(days))
      .order('scraped_at')
      .order('app_id')
      .range(from, to),
  );
  const ofDay = new Map(rows.map((row) => [row.scraped_at.slice(0, 10), row]));
  return [...ofDay].map(([date, row]) => ({
    date,
    resultCount: row.result_count,
    topAppReviews: row.top_app_reviews,
  }));
}

const RANK_DAYS = 30;
const LAST_STRONG_RANK = 50;

type KeywordOptions = {
  /** Also ranks so far down that hardly anybody gets there. */
  includeWeak?: boolean;
};

/** Best first. */
export const getKeywordsForApp = (
  appId: string,
  country = 'us',
  device = 'iphone',
  options: KeywordOptions = {},
): Promise<RankedKeyword[]> =>
  rankedKeywords({ platform: 'apple', appId, country, device }, options);

export async function rankedKeywords(
  app: RankedApp,
  { includeWeak = false }: KeywordOptions,
): Promise<RankedKeyword[]> {
  const ranked = await (isWebApiElsewhere() ? askHostedService(app) : readRanked(app));
  return ranked
    .filter(({ rank }) => includeWeak || rank <= LAST_STRONG_RANK)
    .sort((one, other) => one.rank - other.rank);
}

async function readRanked(app: RankedApp): Promise<RankedKeyword[]> {
  const readings = await readKeywordRanks(app, RANK_DAYS);
  const newest = new Map(readings.map((reading) => [reading.keyword, reading]));
  const metrics = await readStoredKeywordMetrics([...newest.keys()], app.country, app.platform);
  return [...newest.values()].flatMap(({ keyword, rank }) => {
    if (rank === null) return [];
    const { volumeScore = null, difficulty = null } = metrics.get(keyword) ?? {};
    const isKnown = volumeScore !== null && difficulty !== null;
    const opportunity = isKnown ? computeOpportunityScore(volumeScore, difficulty, rank) : null;
    return [{ keyword, rank, volumeScore, difficulty, opportunity }];
  });
}

const HostedKeyword = z.object({
  keyword: z.string(),
  rank: z.number(),
  volumeScore: z.number().nullable().default(null),
  difficulty: z.number().nullable().default(null),
  opportunity: z.number().nullable().default(null),
});

/** It also lists terms under which the app isn't found. */
async function askHostedService({
  appId,
  platform,
  country,
  device = storeDevice(platform),
}: RankedApp): Promise<RankedKeyword[]> {
  const asked = { appId, discover: 0, platform, country, device } as const;
  // The signed-in user's own credential goes along.
  const reply = await orvantaApiFetch(storeAppRoutes.getKeywords, asked, '');
  if (!reply) throw new Error("The app's keywords can't be read just now.");
  return asArray(fieldsOf(reply).keywords).flatMap(
    (one) => HostedKeyword.safeParse(one).data ?? [],
  );
}
