/** How often a keyword is searched and what it costs: the same for every project. */

import type { SeoKeywordMetrics, SeoProject } from '#common/seo.ts';
import { timeDaysAgo } from '#common/times.ts';
import { inTransaction } from '#main/databases/connector-store.ts';
import { seoDb } from '../database.ts';
import { type Row, recordOf } from './rows.ts';

/** Volumes change from month to month. */
const METRICS_STALE_DAYS = 30;

/** Where keywords are searched. */
export type Market = Pick<SeoProject, 'country' | 'languageCode'>;

/** Joins them to the keywords `k`. */
export const WITH_METRICS = `LEFT JOIN seo_keyword_metrics m
  ON m.keyword = k.keyword AND m.country = k.country AND m.language_code = k.language_code`;

export const metricsOf = (row: Row): SeoKeywordMetrics =>
  recordOf(row, { json: { monthlySearches: [] } });

const normalized = (text: string) => text.trim().toLowerCase();

/** By the keyword as it is stored. */
export function readManyKeywordMetrics(
  keywords: readonly string[],
  { country, languageCode }: Market,
): Map<string, SeoKeywordMetrics> {
  const rows = seoDb()
    .prepare(
      `SELECT * FROM seo_keyword_metrics
       WHERE country = ? AND language_code = ? AND keyword IN (SELECT value FROM json_each(?))`,
    )
    .all(normalized(country), normalized(languageCode), JSON.stringify(keywords.map(normalized)));
  return new Map(rows.map((row) => [String(row.keyword), metricsOf(row)]));
}

/** Those without metrics or with old ones, as they were given. */
export function findStaleKeywords(keywords: readonly string[], market: Market): string[] {
  const stored = readManyKeywordMetrics(keywords, market);
  const oldest = timeDaysAgo(METRICS_STALE_DAYS);
  return keywords.filter((keyword) => {
    const refreshedAt = stored.get(normalized(keyword))?.refreshedAt;
    return !refreshedAt || refreshedAt < oldest;
  });
}

export function saveKeywordMetrics(list: readonly SeoKeywordMetrics[]): number {
  const db = seoDb();
  const save = db.prepare(
    `INSERT OR REPLACE INTO seo_keyword_metrics (keyword, country, language_code, search_volume, cpc,
       competition, difficulty, search_intent, monthly_searches, provider, refreshed_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  inTransaction(db, () => {
    for (const metrics of list) {
      const { searchVolume, cpc, competition, difficulty, searchIntent, monthlySearches } = metrics;
      save.run(
        normalized(metrics.keyword),
        normalized(metrics.country),
        normalized(metrics.languageCode),
        searchVolume,
        cpc,
        competition,
        difficulty,
        searchIntent,
        JSON.stringify(monthlySearches),
        metrics.provider,
        metrics.refreshedAt,
      );
    }
  });
  return list.length;
}

type RankedMetrics = Pick<SeoKeywordMetrics, 'keyword' | 'searchVolume' | 'cpc' | 'difficulty'> & {
  intent: SeoKeywordMetrics['searchIntent'];
};

/** A list of ranked keywords says nothing of competition and months: what is known of these stays. */
export function saveMetricsOfRanked(ranked: readonly RankedMetrics[], market: Market): void {
  const keywords = ranked.map(({ keyword }) => keyword);
  const stored = readManyKeywordMetrics(keywords, market);
  const refreshedAt = new Date().toISOString();
  saveKeywordMetrics(
    ranked.map(({ keyword, searchVolume, cpc, difficulty, intent }) => {
      const { competition = null, monthlySearches = [] } = stored.get(normalized(keyword)) ?? {};
      const found = { searchVolume, cpc, difficulty, searchIntent: intent };
      const { country, languageCode } = market;
      const known = { competition, monthlySearches, provider: 'dataforseo', refreshedAt };
      return { keyword, country, languageCode, ...found, ...known };
    }),
  );
}
