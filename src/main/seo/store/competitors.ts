/** Websites that rank for the same searches, and the keywords for which they do. */

import { normalizeDomain } from '#common/domains.ts';
import type { SeoCompetitor, SeoKeywordGap, SeoProject } from '#common/seo.ts';
import { inTransaction } from '#main/databases/connector-store.ts';
import { seoDb } from '../database.ts';
import { isNoiseCompetitorDomain } from './domains.ts';
import { heldBetween, newId, type Row, recordOf, where } from './rows.ts';

const competitorOf = (row: Row) => recordOf<SeoCompetitor>(row, { flags: ['autoDiscovered'] });

type NewCompetitor = {
  domain: string;
  label?: string | null;
  kind?: string;
  autoDiscovered?: boolean;
  discoveredFrom?: string;
};

/** Null for what is no domain, and for platforms that compete with nobody. */
export function addCompetitor(
  projectId: string,
  ownerEmail: string,
  input: NewCompetitor,
): SeoCompetitor | null {
  const domain = normalizeDomain(input.domain);
  if (!domain?.includes('.') || isNoiseCompetitorDomain(domain)) return null;
  const { label = null, kind = 'website', autoDiscovered = false, discoveredFrom = null } = input;
  const now = new Date().toISOString();
  const row = seoDb()
    .prepare(
      `INSERT INTO seo_competitors (id, project_id, owner_email, domain, label, kind, auto_discovered,
         discovered_from, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (project_id, domain) DO UPDATE SET
         label = coalesce(excluded.label, label), updated_at = excluded.updated_at
       RETURNING *`,
    )
    .get(
      newId('comp'),
      projectId,
      ownerEmail,
      domain,
      label,
      kind,
      autoDiscovered ? 1 : 0,
      discoveredFrom,
      now,
      now,
    );
  return row ? competitorOf(row) : null;
}

export function getCompetitor(projectId: string, id: string): SeoCompetitor | null {
  const row = seoDb()
    .prepare('SELECT * FROM seo_competitors WHERE id = ? AND project_id = ?')
    .get(id, projectId);
  return row ? competitorOf(row) : null;
}

export function findCompetitorForOwner(ownerEmail: string, id: string): SeoCompetitor | null {
  const row = seoDb()
    .prepare('SELECT * FROM seo_competitors WHERE id = ? AND owner_email = ?')
    .get(id, ownerEmail);
  return row ? competitorOf(row) : null;
}

/** Keywords belong to the country in which they were found. */
const IN_COUNTRY = 'country = (SELECT country FROM seo_projects WHERE id = project_id)';

/** Those with the most keywords in common first. One analyzed only for another country isn't yet for this. */
export function listCompetitors(projectId: string): SeoCompetitor[] {
  const found = 'SELECT 1 FROM seo_competitor_keywords WHERE competitor_id = competitor.id';
  return seoDb()
    .prepare(
      `SELECT competitor.*, CASE WHEN EXISTS (${found} AND ${IN_COUNTRY}) OR NOT EXISTS (${found})
         THEN last_analyzed_at END AS last_analyzed_at
       FROM seo_competitors competitor WHERE project_id = ?
       ORDER BY overlap_keywords DESC, avg_position NULLS LAST, domain`,
    )
    .all(projectId)
    .map(competitorOf);
}

export function removeCompetitor(projectId: string, id: string): boolean {
  const removal = seoDb().prepare('DELETE FROM seo_competitors WHERE id = ? AND project_id = ?');
  return removal.run(id, projectId).changes > 0;
}

type Overlap = Pick<SeoCompetitor, 'overlapKeywords' | 'avgPosition'>;

export function applyCompetitorStats(id: string, { overlapKeywords, avgPosition }: Overlap): void {
  seoDb()
    .prepare(
      `UPDATE seo_competitors SET overlap_keywords = ?, avg_position = ?, updated_at = ? WHERE id = ?`,
    )
    .run(overlapKeywords, avgPosition, new Date().toISOString(), id);
}

/** After an analysis: the figures of its keywords. */
export function refreshCompetitorSummary(id: string): void {
  const now = new Date().toISOString();
  seoDb()
    .prepare(
      `UPDATE seo_competitors SET
         (overlap_keywords, avg_position) = (
           SELECT count(competitor_position), round(avg(competitor_position), 1)
           FROM seo_competitor_keywords WHERE competitor_id = seo_competitors.id AND ${IN_COUNTRY}
         ),
         last_analyzed_at = ?, updated_at = ?
       WHERE id = ?`,
    )
    .run(now, now, id);
}

/** Platforms, and those found by themselves that have nothing in common with the project. */
export function purgeNoiseCompetitors(projectId: string): number {
  const noise = listCompetitors(projectId).filter(
    ({ domain, autoDiscovered, overlapKeywords }) =>
      isNoiseCompetitorDomain(domain) || (autoDiscovered && overlapKeywords <= 0),
  );
  for (const { id } of noise) removeCompetitor(projectId, id);
  return noise.length;
}

type FoundKeyword = Pick<
  SeoKeywordGap,
  'keyword' | 'competitorPosition' | 'searchVolume' | 'difficulty' | 'cpc'
>;

/** All that a competitor ranks for in the project's country: what isn't among them any more goes. */
export function saveCompetitorKeywords(
  { id: projectId, ownerEmail, country, languageCode }: SeoProject,
  competitorId: string,
  rows: readonly FoundKeyword[],
): void {
  const db = seoDb();
  const save = db.prepare(
    `INSERT INTO seo_competitor_keywords (id, competitor_id, project_id, owner_email, keyword, country,
       language_code, competitor_position, search_volume, difficulty, cpc, discovered_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  const now = new Date().toISOString();
  inTransaction(db, () => {
    db.prepare('DELETE FROM seo_competitor_keywords WHERE competitor_id = ? AND country = ?').run(
      competitorId,
      country,
    );
    for (const { keyword, competitorPosition, searchVolume, difficulty, cpc } of rows) {
      const place = [projectId, ownerEmail, keyword, country, languageCode];
      const figures = [competitorPosition, searchVolume, difficulty, cpc];
      save.run(newId('gap'), competitorId, ...place, ...figures, now);
    }
  });
}

type CompetitorKeywordFilter = {
  competitorId?: string | undefined;
  /** Only those for which the project doesn't rank. */
  onlyGaps?: boolean;
  minVolume?: number | undefined;
  limit?: number | undefined;
};

/** For what the website ranked when its owner last had it looked up, followed keywords or not. */
const LOOKED_UP = `
  SELECT json_extract(ranked.value, '$.keyword') AS keyword,
    json_extract(ranked.value, '$.position') AS position
  FROM json_each((
    SELECT json_extract(data, '$.topKeywords') FROM seo_domain_reports report
    JOIN seo_projects project ON project.id = report.project_id
      AND project.website_domain = report.domain AND project.country = report.country
    WHERE report.project_id = ? AND kind = 'overview' ORDER BY report.created_at DESC LIMIT 1
  )) ranked`;

/** With the project's places as they are today, not as they were at the analysis. */
export function listCompetitorKeywords(
  projectId: string,
  { competitorId, onlyGaps, minVolume, limit }: CompetitorKeywordFilter = {},
): SeoKeywordGap[] {
  const asked = where([
    ['found.project_id = ?', projectId],
    competitorId ? ['competitor_id = ?', competitorId] : null,
    onlyGaps ? ['own_position IS NULL'] : null,
    minVolume === undefined ? null : ['search_volume >= ?', minVolume],
  ]);
  return seoDb()
    .prepare(
      `SELECT found.*, own.id IS NOT NULL AS is_tracked,
         iif(own.id IS NULL, looked_up.position, own.latest_website_position) AS own_position
       FROM seo_competitor_keywords found
       JOIN seo_projects project ON project.id = found.project_id
         AND project.country = found.country
       LEFT JOIN seo_keywords own ON own.project_id = project.id AND own.keyword = found.keyword
         AND own.country = found.country AND own.device = project.device
       LEFT JOIN (${LOOKED_UP}) looked_up ON looked_up.keyword = found.keyword
       ${asked.sql}
       ORDER BY search_volume DESC NULLS LAST, competitor_position NULLS LAST, found.keyword LIMIT ?`,
    )
    .all(projectId, ...asked.values, heldBetween(limit, 1, 1000, 200))
    .map(({ is_tracked, own_position, ...row }) => {
      const today = { tracked: is_tracked ?? 0, our_position: own_position ?? null };
      return recordOf<SeoKeywordGap>({ ...row, ...today }, { flags: ['tracked'] });
    });
}
