/** The searches that a project watches. */

import type { KeywordBand, KeywordSort, SeoKeyword, SeoProject } from '#common/seo.ts';
import { inTransaction } from '#main/databases/connector-store.ts';
import { seoDb } from '../database.ts';
import { metricsOf, WITH_METRICS } from './keyword-metrics.ts';
import { heldBetween, newId, type Row, recordOf, where } from './rows.ts';

const MAX_LENGTH = 200;

const keywordOf = (row: Row): SeoKeyword =>
  recordOf(row, {
    flags: ['isActive', 'aiOverviewPresent', 'aiOverviewCitesProject'],
    json: { tags: [], latestTopDomains: [] },
  });

const withoutMetrics = (row: Row): SeoKeyword => ({ ...keywordOf(row), metrics: null });

type NewKeywords = {
  keywords: readonly string[];
  tags?: readonly string[];
  source?: string;
};

/** In the form in which they are compared and stored, each once. */
export function distinctKeywords(keywords: readonly string[]): string[] {
  const clean = keywords.map((keyword) => keyword.trim().toLowerCase());
  return [...new Set(clean)].filter((keyword) => keyword && keyword.length <= MAX_LENGTH);
}

/** One that the project watches already stays as it is. */
export function addKeywords(
  project: SeoProject,
  { keywords, tags = [], source = 'manual' }: NewKeywords,
): { keywords: SeoKeyword[]; added: number; skipped: number } {
  const db = seoDb();
  const { id: projectId, ownerEmail, country, languageCode, device } = project;
  const distinct = distinctKeywords(keywords);
  const now = new Date().toISOString();
  const insert = db.prepare(
    `INSERT INTO seo_keywords (id, project_id, owner_email, keyword, country, language_code, device,
       source, tags, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (project_id, keyword, country, device) DO NOTHING`,
  );
  const find = db.prepare(
    'SELECT * FROM seo_keywords WHERE project_id = ? AND keyword = ? AND country = ? AND device = ?',
  );
  return inTransaction(db, () => {
    let added = 0;
    for (const keyword of distinct) {
      const place = [projectId, ownerEmail, keyword, country, languageCode, device];
      const values = [newId('kw'), ...place, source, JSON.stringify(tags), now, now];
      added += Number(insert.run(...values).changes);
    }
    const rows = distinct.flatMap((keyword) => find.all(projectId, keyword, country, device));
    return { keywords: rows.map(withoutMetrics), added, skipped: distinct.length - added };
  });
}

const LAST_POSITION: Readonly<Record<string, number>> = { top3: 3, top10: 10, top100: 100 };

const SORT_COLUMNS: Readonly<Record<KeywordSort, string>> = {
  keyword: 'k.keyword',
  position: 'k.latest_website_position',
  appStorePosition: 'k.latest_app_store_position',
  volume: 'm.search_volume',
  difficulty: 'm.difficulty',
  cpc: 'm.cpc',
  lastCheckedAt: 'k.last_checked_at',
};

export type KeywordFilter = {
  band?: KeywordBand | undefined;
  sort?: KeywordSort | undefined;
  direction?: string | undefined;
  search?: string | undefined;
  among?: readonly string[] | undefined;
  tag?: string | undefined;
  active?: boolean | undefined;
  limit?: number | undefined;
  offset?: number | undefined;
};

const METRICS = `m.keyword AS metrics_keyword, m.search_volume, m.cpc, m.competition, m.difficulty,
  m.search_intent, m.monthly_searches, m.provider, m.refreshed_at`;

/** What isn't known comes last, in either direction. */
export function listKeywords(
  projectId: string,
  filter: KeywordFilter = {},
): { keywords: SeoKeyword[]; total: number } {
  const { band, sort = 'position', direction, search, among, tag, active, limit, offset } = filter;
  const asked = where([
    ['k.project_id = ?', projectId],
    active === undefined ? null : ['k.is_active = ?', active ? 1 : 0],
    bandClause(band),
    search ? ['instr(k.keyword, ?) > 0', search.trim().toLowerCase()] : null,
    among ? ['k.keyword IN (SELECT value FROM json_each(?))', JSON.stringify(among)] : null,
    tag ? ['instr(k.tags, ?) > 0', JSON.stringify(tag)] : null,
  ]);
  const column = SORT_COLUMNS[sort] ?? SORT_COLUMNS.position;
  const order = `${column} ${direction === 'desc' ? 'DESC' : 'ASC'} NULLS LAST, k.keyword`;
  const db = seoDb();
  const rows = db
    .prepare(
      `SELECT k.*, ${METRICS} FROM seo_keywords k ${WITH_METRICS} ${asked.sql} ORDER BY ${order} LIMIT ? OFFSET ?`,
    )
    .all(...asked.values, heldBetween(limit, 1, 500, 100), Math.max(Math.trunc(offset ?? 0), 0));
  const count = db
    .prepare(`SELECT count(*) AS total FROM seo_keywords k ${asked.sql}`)
    .get(...asked.values);
  return { keywords: rows.map(withMetrics), total: Number(count?.total ?? 0) };
}

function bandClause(band: KeywordFilter['band']): readonly [string, ...number[]] | null {
  if (band === 'not_ranking') {
    return ['k.latest_website_position IS NULL AND k.last_checked_at IS NOT NULL'];
  }
  const last = LAST_POSITION[band ?? ''];
  return last === undefined ? null : ['k.latest_website_position <= ?', last];
}

function withMetrics(row: Row): SeoKeyword {
  const { metrics_keyword, search_volume, cpc, competition, difficulty, ...others } = row;
  const { search_intent, monthly_searches, provider, refreshed_at, ...keyword } = others;
  const { country, language_code } = keyword;
  const figures = { search_volume, cpc, competition, difficulty, search_intent, monthly_searches };
  const found = { keyword: metrics_keyword, country, language_code, provider, refreshed_at };
  return {
    ...keywordOf(keyword),
    metrics: metrics_keyword === null ? null : metricsOf({ ...found, ...figures } as Row),
  };
}

const LAST_TURN = "max(ifnull(last_checked_at, ''), ifnull(last_failed_at, ''))";

/** Those never checked first, then those checked the longest ago: a small budget reaches all in time. */
export const listActiveKeywords = (projectId: string, limit: number): SeoKeyword[] =>
  activeKeywords(projectId, limit, '');

/** Those whose turn in the latest round is still to come. What was added since waits for the next one. */
export const listWaitingKeywords = (projectId: string, limit: number): SeoKeyword[] =>
  activeKeywords(
    projectId,
    limit,
    `AND max(created_at, ${LAST_TURN}) <
       (SELECT round_began_at FROM seo_projects WHERE id = project_id)`,
  );

const activeKeywords = (projectId: string, limit: number, condition: string): SeoKeyword[] =>
  seoDb()
    .prepare(
      `SELECT * FROM seo_keywords WHERE project_id = ? AND is_active = 1 ${condition}
       ORDER BY ${LAST_TURN}, created_at, rowid LIMIT ?`,
    )
    .all(projectId, limit)
    .map(withoutMetrics);

/** Its next turn comes after all others: first again, it could end every scan. */
export function markFailed(id: string): void {
  seoDb()
    .prepare('UPDATE seo_keywords SET last_failed_at = ? WHERE id = ?')
    .run(new Date().toISOString(), id);
}

export function countActiveKeywords(projectId: string): number {
  const row = seoDb()
    .prepare('SELECT count(*) AS count FROM seo_keywords WHERE project_id = ? AND is_active = 1')
    .get(projectId);
  return Number(row?.count ?? 0);
}

const ONE = `SELECT k.*, ${METRICS} FROM seo_keywords k ${WITH_METRICS} WHERE k.id = ?`;

export function getKeyword(projectId: string, id: string): SeoKeyword | null {
  const row = seoDb().prepare(`${ONE} AND k.project_id = ?`).get(id, projectId);
  return row ? withMetrics(row) : null;
}

export function findKeywordForOwner(ownerEmail: string, id: string): SeoKeyword | null {
  const row = seoDb().prepare(`${ONE} AND k.owner_email = ?`).get(id, ownerEmail);
  return row ? withMetrics(row) : null;
}

export function setKeywordActive(projectId: string, id: string, active: boolean): void {
  seoDb()
    .prepare(
      'UPDATE seo_keywords SET is_active = ?, updated_at = ? WHERE id = ? AND project_id = ?',
    )
    .run(active ? 1 : 0, new Date().toISOString(), id, projectId);
}

export function removeKeyword(projectId: string, id: string): boolean {
  const removal = seoDb().prepare('DELETE FROM seo_keywords WHERE id = ? AND project_id = ?');
  return removal.run(id, projectId).changes > 0;
}
