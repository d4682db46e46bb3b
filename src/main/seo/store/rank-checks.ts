/** Where a project stood for a keyword, check by check; the keyword itself has the latest places. */

import type { OrganicItem, SeoKeyword, SeoRankCheck } from '#common/seo.ts';
import { timeDaysAgo } from '#common/times.ts';
import { inTransaction } from '#main/databases/connector-store.ts';
import { seoDb } from '../database.ts';
import { heldBetween, newId, type Row, recordOf } from './rows.ts';

const TOP_RESULTS = 10;

const rankCheckOf = (row: Row): SeoRankCheck =>
  recordOf(row, {
    flags: ['aiOverviewPresent', 'aiOverviewCitesProject'],
    json: { aiOverviewCitedDomains: [], topResults: [] },
  });

type NewRankCheck = Omit<SeoRankCheck, 'id' | 'keywordId' | 'projectId' | 'checkedAt'> & {
  keyword: Pick<SeoKeyword, 'id' | 'projectId' | 'ownerEmail'>;
  snapshotId: string | null;
};

export function recordRankCheck(check: NewRankCheck): SeoRankCheck {
  return inTransaction(seoDb(), () => {
    const isNews = !isKnownPage(check);
    const rankCheck = insertCheck(check);
    updatePosition(rankCheck, isNews);
    seoDb()
      .prepare(
        `UPDATE seo_keywords SET
           previous_app_store_position =
             iif(?6, latest_app_store_position, previous_app_store_position),
           latest_app_store_position = ?1,
           best_app_store_position =
             coalesce(min(best_app_store_position, ?1), best_app_store_position, ?1),
           ai_overview_present = ?2, ai_overview_cites_project = ?3, latest_top_domains = ?4
         WHERE id = ?5`,
      )
      .run(
        check.appStorePosition,
        check.aiOverviewPresent ? 1 : 0,
        check.aiOverviewCitesProject ? 1 : 0,
        JSON.stringify(topDomainsFromResults(check.topResults)),
        check.keyword.id,
        isNews ? 1 : 0,
      );
    return rankCheck;
  });
}

/** The page that the keyword's latest check has read too: nothing has moved since, and what had moved stays. */
function isKnownPage({ keyword, provider, snapshotId }: NewRankCheck): boolean {
  if (provider !== 'pool') return false;
  const latest = seoDb()
    .prepare(
      `SELECT snapshot_id FROM seo_rank_checks WHERE keyword_id = ?
       ORDER BY checked_at DESC, rowid DESC LIMIT 1`,
    )
    .get(keyword.id);
  return latest?.snapshot_id === snapshotId;
}

/** Where only the website's place is known: what the keyword's results showed before stays. */
export function recordKnownPosition(
  keyword: NewRankCheck['keyword'],
  websitePosition: number,
): SeoRankCheck {
  return inTransaction(seoDb(), () => {
    const rankCheck = insertCheck({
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
    });
    updatePosition(rankCheck, true);
    return rankCheck;
  });
}

function insertCheck({ keyword, ...check }: NewRankCheck): SeoRankCheck {
  const row = seoDb()
    .prepare(
      `INSERT INTO seo_rank_checks (id, keyword_id, project_id, owner_email, checked_at,
         website_position, app_store_position, website_result_url, app_store_result_url,
         ai_overview_present, ai_overview_cites_project, ai_overview_cited_domains, top_results,
         total_results, provider, snapshot_id, check_source)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) RETURNING *`,
    )
    .get(
      newId('rank'),
      keyword.id,
      keyword.projectId,
      keyword.ownerEmail,
      new Date().toISOString(),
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

function updatePosition(
  { keywordId, websitePosition, checkedAt }: SeoRankCheck,
  isNews: boolean,
): void {
  seoDb()
    .prepare(
      `UPDATE seo_keywords SET
         previous_website_position = iif(?4, latest_website_position, previous_website_position),
         latest_website_position = ?1,
         best_website_position = coalesce(min(best_website_position, ?1), best_website_position, ?1),
         last_checked_at = ?2, updated_at = ?2
       WHERE id = ?3`,
    )
    .run(websitePosition, checkedAt, keywordId, isNews ? 1 : 0);
}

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

/** Places in another market can't be compared. */
export const IN_THIS_MARKET =
  "checked_at > coalesce((SELECT moved_at FROM seo_keywords WHERE id = keyword_id), '')";

/** The newest first. */
export function listRankHistory(keywordId: string, days = 90, limit = 200): SeoRankCheck[] {
  return seoDb()
    .prepare(
      `SELECT * FROM seo_rank_checks WHERE keyword_id = ? AND checked_at >= ? AND ${IN_THIS_MARKET}
       ORDER BY checked_at DESC, rowid DESC LIMIT ?`,
    )
    .all(keywordId, timeDaysAgo(days), heldBetween(limit, 1, 1000, 200))
    .map(rankCheckOf);
}

type SerpDomain = { domain: string; appearances: number; avgPosition: number; keywords: number };

/** Who stood among the top results lately, the most frequent first. */
export function collectSerpDomains(projectId: string, days = 7): SerpDomain[] {
  return seoDb()
    .prepare(
      `SELECT lower(result.value ->> 'domain') AS domain, count(*) AS appearances,
         round(avg(result.value ->> 'position'), 1) AS avgPosition,
         count(DISTINCT keyword_id) AS keywords
       FROM seo_rank_checks, json_each(top_results) AS result
       WHERE project_id = ? AND checked_at >= ? AND ${IN_THIS_MARKET}
         AND result.value ->> 'domain' <> ''
       GROUP BY 1 ORDER BY appearances DESC, avgPosition`,
    )
    .all(projectId, timeDaysAgo(days)) as SerpDomain[];
}
