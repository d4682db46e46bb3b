/** Pages of results are paid for once a day, however many projects ask for the same search. */

import { isoDaysAgo } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import { asArray, fieldsOf } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import type { AiOverview, OrganicItem, SeoKeyword } from '#common/seo.ts';
import { createLogger } from '#node/logger.ts';
import { seoDb } from '../database.ts';
import { newId } from './rows.ts';

const log = createLogger('seo-local');

const MAX_STORED_ITEMS = 100;

/** A search as a project asks for it. */
export type Search = Pick<SeoKeyword, 'keyword' | 'country' | 'languageCode' | 'device'>;

export type SerpResult = Search & {
  fetchedAt: string;
  provider: string;
  organic: OrganicItem[];
  aiOverview: AiOverview;
  totalResults: number | null;
};

const NO_OVERVIEW: AiOverview = { present: false, citedDomains: [], text: null };

const today = () => isoDaysAgo(0);

const buildCacheKey = ({ keyword, country, languageCode, device }: Search): string =>
  [today(), country, languageCode, device, keyword.trim()].join('|').toLowerCase();

export function getCachedSerp(search: Search): { snapshotId: string; serp: SerpResult } | null {
  const row = seoDb()
    .prepare(
      'UPDATE seo_serp_snapshots SET hit_count = hit_count + 1 WHERE cache_key = ? RETURNING *',
    )
    .get(buildCacheKey(search));
  if (!row) return null;
  const payload = parseRecord(String(row.payload));
  return {
    snapshotId: String(row.id),
    serp: {
      ...search,
      fetchedAt: String(row.created_at),
      provider: String(row.provider),
      organic: asArray(payload?.organic) as OrganicItem[],
      aiOverview: { ...NO_OVERVIEW, ...fieldsOf(payload?.aiOverview) },
      totalResults: row.total_results === null ? null : Number(row.total_results),
    },
  };
}

/** Null when it couldn't be stored, which costs another search and nothing else. */
export function storeSerpSnapshot(serp: SerpResult): string | null {
  const { keyword, country, languageCode, device, provider, totalResults } = serp;
  const organic = serp.organic.slice(0, MAX_STORED_ITEMS);
  try {
    const row = seoDb()
      .prepare(
        `INSERT INTO seo_serp_snapshots (id, cache_key, keyword, country, language_code, device,
           fetched_on, provider, payload, item_count, total_results, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
         ON CONFLICT (cache_key) DO UPDATE SET
           payload = excluded.payload, item_count = excluded.item_count,
           total_results = excluded.total_results, provider = excluded.provider
         RETURNING id`,
      )
      .get(
        newId('snap'),
        buildCacheKey(serp),
        keyword.trim().toLowerCase(),
        country.toLowerCase(),
        languageCode.toLowerCase(),
        device,
        today(),
        provider,
        JSON.stringify({ organic, aiOverview: serp.aiOverview }),
        organic.length,
        totalResults,
        new Date().toISOString(),
      );
    return row ? String(row.id) : null;
  } catch (error) {
    log.warn(`storeSerpSnapshot failed: ${errorMessage(error)}`);
    return null;
  }
}

/** Those of earlier days answer nobody any more. */
export function pruneSnapshots(): void {
  seoDb().prepare('DELETE FROM seo_serp_snapshots WHERE fetched_on < ?').run(today());
}
