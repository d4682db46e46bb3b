/** Where a project stood for a keyword, check by check; the keyword itself has the latest places. */

import { setImmediate } from 'node:timers/promises';
import { rounded } from '#common/rounded.ts';
import type { OrganicItem, SeoKeyword, SeoRankCheck } from '#common/seo.ts';
import { timeDaysAgo } from '#common/times.ts';
import { inTransaction } from '#main/databases/connector-store.ts';
import { seoDb } from '../database.ts';
import type { Market } from './keyword-metrics.ts';
import { heldBetween, newId, type Row, recordOf } from './rows.ts';

const TOP_RESULTS = 10;

const rankCheckOf = (row: Row): SeoRankCheck =>
  recordOf(row, {
    flags: ['aiOverviewPresent', 'aiOverviewCitesProject'],
    json: { aiOverviewCitedDomains: [], topResults: [] },
  });

/** A keyword as it was searched: it may have moved since. */
type Searched = Pick<SeoKeyword, 'id' | 'projectId' | 'ownerEmail'> & Market & { device: string };

type NewRankCheck = Omit<SeoRankCheck, 'id' | 'keywordId' | 'projectId' | 'checkedAt'> & {
  keyword: Searched;
  snapshotId: string | null;
  /** Now, unless somebody else has looked. */
  checkedAt?: string | null | undefined;
};

export function recordRankCheck(check: NewRankCheck): SeoRankCheck {
  return inTransaction(seoDb(), () => {
    dropSamePage(check);
    const rankCheck = insertCheck(check);
    updatePositions(check.keyword.id);
    return rankCheck;
  });
}

/** A page that the latest check has read too is no news: what had moved by then stays to be seen. */
function dropSamePage({ keyword, provider, snapshotId }: NewRankCheck): void {
  if (provider !== 'pool') return;
  const { id, country, languageCode, device } = keyword;
  seoDb()
    .prepare(
      `DELETE FROM seo_rank_checks WHERE snapshot_id = ? AND rowid = (
         SELECT rowid FROM seo_rank_checks
         WHERE keyword_id = ? AND country = ? AND language_code = ? AND device = ?
         ORDER BY checked_at DESC, rowid DESC LIMIT 1
       )`,
    )
    .run(snapshotId, id, country, languageCode, device);
}

/** Where only the website's place is known. */
export const recordKnownPosition = (
  keyword: Searched,
  websitePosition: number,
  checkedAt?: string | null,
): SeoRankCheck =>
  recordRankCheck({
    keyword,
    websitePosition,
    appStorePosition: null,
    websiteResultUrl: null,
    appStoreResultUrl: null,
    aiOverviewPresent: false,
    aiOverviewCitesProject: false,
    aiOverviewCitedDomains: [],
    topResults: [],
    totalResults: null,
    provider: 'dataforseo',
    snapshotId: null,
    checkSource: 'scheduled',
    checkedAt,
  });

function insertCheck({ keyword, ...check }: NewRankCheck): SeoRankCheck {
  const row = seoDb()
    .prepare(
      `INSERT INTO seo_rank_checks (id, keyword_id, project_id, owner_email, checked_at,
         country, language_code, device,
         website_position, app_store_position, website_result_url, app_store_result_url,
         ai_overview_present, ai_overview_cites_project, ai_overview_cited_domains, top_results,
         total_results, provider, snapshot_id, check_source)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) RETURNING *`,
    )
    .get(
      newId('rank'),
      keyword.id,
      keyword.projectId,
      keyword.ownerEmail,
      check.checkedAt ?? new Date().toISOString(),
      keyword.country,
      keyword.languageCode,
      keyword.device,
      check.websitePosition,
      check.appStorePosition,
      check.websiteResultUrl,
      check.appStoreResultUrl,
      check.aiOverviewPresent ? 1 : 0,
      check.aiOverviewCitesProject ? 1 : 0,
      JSON.stringify(check.aiOverviewCitedDomains),
      JSON.stringify(check.topResults.slice(0, TOP_RESULTS)),
      check.totalResults,
      check.provider,
      check.snapshotId,
      check.checkSource,
    );
  if (!row) throw new Error('The check could not be stored.');
  return rankCheckOf(row);
}

/** Of the checks `c`, those of a keyword `k` where it is searched now: places elsewhere can't be compared. */
export const IS_OWN_CHECK = `(c.keyword_id, c.country, c.language_code, c.device)
  = (k.id, k.country, k.language_code, k.device)`;

/** Joins them to the keywords. */
const WITH_CHECKS = `JOIN seo_rank_checks c ON ${IS_OWN_CHECK}`;

/** Brings a keyword's own columns up to date with its checks. */
export function updatePositions(keywordId: string): void {
  const db = seoDb();
  const [latest, previous] = db
    .prepare(
      `SELECT c.* FROM seo_keywords k ${WITH_CHECKS} WHERE k.id = ?
       ORDER BY c.checked_at DESC, c.rowid DESC LIMIT 2`,
    )
    .all(keywordId)
    .map(rankCheckOf);
  db.prepare(
    `UPDATE seo_keywords SET
       latest_website_position = ?, latest_app_store_position = ?, last_checked_at = ?,
       previous_website_position = ?, previous_app_store_position = ?, previous_checked_at = ?,
       ai_overview_present = ?, ai_overview_cites_project = ?, latest_top_domains = ?,
       (best_website_position, best_app_store_position) = (
         SELECT min(c.website_position), min(c.app_store_position)
         FROM seo_keywords k ${WITH_CHECKS} WHERE k.id = seo_keywords.id
       ),
       updated_at = ?
     WHERE id = ?`,
  ).run(
    ...placesOf(latest),
    ...placesOf(previous),
    latest?.aiOverviewPresent ? 1 : 0,
    latest?.aiOverviewCitesProject ? 1 : 0,
    JSON.stringify(topDomainsFromResults(latest?.topResults ?? [])),
    new Date().toISOString(),
    keywordId,
  );
}

const placesOf = (check: SeoRankCheck | undefined) =>
  check ? [check.websitePosition, check.appStorePosition, check.checkedAt] : [null, null, null];

/** Each once, at its best place. */
function topDomainsFromResults(
  results: readonly Pick<OrganicItem, 'domain' | 'position'>[],
  limit = 10,
): string[] {
  const best = new Map<string, number>();
  for (const { domain, position } of results) {
    if (domain) best.set(domain, Math.min(position, best.get(domain) ?? position));
  }
  const ordered = [...best].sort(([, one], [, other]) => one - other);
  return ordered.slice(0, limit).map(([domain]) => domain);
}

/** The newest first. */
export function listRankHistory(keywordId: string, days = 90, limit = 200): SeoRankCheck[] {
  return seoDb()
    .prepare(
      `SELECT c.* FROM seo_keywords k ${WITH_CHECKS} WHERE k.id = ? AND c.checked_at >= ?
       ORDER BY c.checked_at DESC, c.rowid DESC LIMIT ?`,
    )
    .all(keywordId, timeDaysAgo(days), heldBetween(limit, 1, 1000, 200))
    .map(rankCheckOf);
}

type SerpDomain = { domain: string; appearances: number; avgPosition: number; keywords: number };

/** Of whose results so many are read at once: what else is asked has its turn in between. */
const KEYWORDS_AT_ONCE = 100;

/** Who stood among the top results lately, the most frequent first. */
export async function collectSerpDomains(projectId: string, days = 7): Promise<SerpDomain[]> {
  const since = timeDaysAgo(days);
  const checked = seoDb()
    .prepare('SELECT id FROM seo_keywords WHERE project_id = ? AND last_checked_at >= ?')
    .all(projectId, since)
    .map(({ id }) => id);
  const read = seoDb().prepare(
    `SELECT lower(result.value ->> 'domain') AS domain, count(*) AS appearances,
       sum(result.value ->> 'position') AS positions, count(DISTINCT k.id) AS keywords
     FROM seo_keywords k ${WITH_CHECKS}, json_each(top_results) AS result
     WHERE k.id IN (SELECT value FROM json_each(?)) AND c.checked_at >= ?
       AND result.value ->> 'domain' <> ''
     GROUP BY 1`,
  );
  const found = new Map<string, Omit<SerpDomain, 'avgPosition'> & { positions: number }>();
  for (let from = 0; from < checked.length; from += KEYWORDS_AT_ONCE) {
    const some = JSON.stringify(checked.slice(from, from + KEYWORDS_AT_ONCE));
    for (const row of read.all(some, since)) {
      const domain = String(row.domain);
      const none = { domain, appearances: 0, positions: 0, keywords: 0 };
      const sums = found.getOrInsert(domain, none);
      for (const sum of ['appearances', 'positions', 'keywords'] as const) {
        sums[sum] += Number(row[sum]);
      }
    }
    await setImmediate();
  }
  return [...found.values()]
    .map(({ positions, ...sums }) => ({
      ...sums,
      avgPosition: rounded(positions / sums.appearances, 1),
    }))
    .sort(
      (one, other) => other.appearances - one.appearances || one.avgPosition - other.avgPosition,
    );
}
