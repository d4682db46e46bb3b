/** What is known of search terms in each country: how often they are searched, and where the app stands. */

import { normalizeKeyword } from '#common/keyword.ts';
import { pMap } from '#common/p-map.ts';
import { readKeywordRanks } from '#integrations/keywords/app-store-keywords.ts';
import { extractBrandName } from '#integrations/keywords/keyword-field.ts';
import { readStoredKeywordMetrics } from '#integrations/keywords/keyword-metrics.ts';
import type { OwnerApp } from '#server/owner-apps.ts';
import { getWebSupabase } from '#server/web-database.ts';

const RANK_WINDOW_DAYS = 30;
const COUNTRIES_AT_ONCE = 4;
const MIN_BRAND_CHARS = 3;

/** All by `signalKey`. */
export type KeywordSignals = {
  volume: ReadonlyMap<string, number>;
  /** Null for a term under which the app was looked for and not found. */
  rank: ReadonlyMap<string, number | null>;
  /** Terms that the owner follows. */
  tracked: ReadonlySet<string>;
  competitorBrands: readonly string[];
};

export const signalKey = (country: string, keyword: string): string =>
  `${country.toLowerCase()}|${normalizeKeyword(keyword)}`;

type TermIn = { country: string; keyword: string };

export async function loadKeywordSignals(
  app: OwnerApp,
  terms: readonly TermIn[],
): Promise<KeywordSignals> {
  const web = getWebSupabase();
  const volume = new Map<string, number>();
  const rank = new Map<string, number | null>();
  const byCountry = Map.groupBy(terms, ({ country }) => country.toLowerCase());
  const measuring = pMap([...byCountry], COUNTRIES_AT_ONCE, async ([country, found]) => {
    const keywords = [...new Set(found.map(({ keyword }) => normalizeKeyword(keyword)))];
    const listed = { platform: 'apple', appId: app.store_app_id ?? app.app_id, country } as const;
    const [metrics, ranks] = await Promise.all([
      readStoredKeywordMetrics(keywords, country),
      readKeywordRanks(listed, RANK_WINDOW_DAYS, keywords),
    ]);
    for (const [keyword, { volumeScore }] of metrics) {
      volume.set(signalKey(country, keyword), volumeScore);
    }
    // They come oldest first.
    for (const reading of ranks) rank.set(signalKey(country, reading.keyword), reading.rank);
  });
  const [{ data: followed }, { data: competitors }] = await Promise.all([
    web
      .from('user_tracked_keywords')
      .select('keyword, country, is_active')
      .eq('user_app_id', app.id),
    web.from('user_app_competitors').select('competitor_name').eq('user_app_id', app.id),
    measuring,
  ]);
  const brands = competitors.map(({ competitor_name }) => extractBrandName(competitor_name ?? ''));
  return {
    volume,
    rank,
    tracked: new Set(
      followed
        .filter((row) => row.is_active !== false)
        .map((row) => signalKey(row.country ?? 'us', row.keyword)),
    ),
    competitorBrands: [...new Set(brands)].filter((brand) => brand.length >= MIN_BRAND_CHARS),
  };
}
