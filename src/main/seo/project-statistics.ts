/** Where a project stands as a whole: figures over its keywords, day by day, and what moved most. */

import { rounded } from '#common/rounded.ts';
import type {
  SeoKeywordMover,
  SeoProject,
  SeoProjectStats,
  SeoVisibilityPoint,
} from '#common/seo.ts';
import { type FollowedKeyword, keywordStats, TRACKED_DEPTH } from '#common/seo.ts';
import { timeDaysAgo } from '#common/times.ts';
import { seoDb } from './database.ts';
import { getBudgetState, getUsageTotals } from './provider-budget.ts';
import { WITH_METRICS } from './store/keyword-metrics.ts';
import { IN_THIS_MARKET } from './store/rank-checks.ts';
import { heldBetween, recordOf } from './store/rows.ts';

/** The outreach and the links are the hosted service's. */
const NOT_HERE: Pick<SeoProjectStats, 'outreach' | 'backlinks'> = {
  outreach: { opportunities: 0, contacted: 0, replied: 0, won: 0, replyRatePct: 0 },
  backlinks: { live: 0, changed: 0, lost: 0, pending: 0 },
};

export function getProjectStats(project: SeoProject, windowDays = 30): SeoProjectStats {
  const rows = seoDb()
    .prepare(
      `SELECT latest_website_position AS latest, previous_website_position AS previous, is_active,
         ai_overview_present AS has_overview, ai_overview_cites_project AS cites_us, search_volume
       FROM seo_keywords k ${WITH_METRICS} WHERE project_id = ?`,
    )
    .all(project.id);
  const flags = ['isActive', 'hasOverview', 'citesUs'];
  return {
    windowDays,
    ...keywordStats(rows.map((row) => recordOf<FollowedKeyword>(row, { flags }))),
    ...NOT_HERE,
    usage: {
      ...getUsageTotals(project.id),
      dailyBudgetCents: project.dailyProviderBudgetCents,
      pausedDueToBudget: getBudgetState(project).exhausted,
    },
  };
}

/** The days that have checks, the oldest first. Of several checks a day the last counts. */
export function getVisibilityTrend(projectId: string, days = 30): SeoVisibilityPoint[] {
  const points = seoDb()
    .prepare(
      `SELECT day, avg(position) AS avgPosition, count(*) AS tracked,
         count(*) FILTER (WHERE position <= 3) AS top3,
         count(*) FILTER (WHERE position <= 10) AS top10,
         count(*) FILTER (WHERE position <= 100) AS top100
       FROM (
         SELECT substr(checked_at, 1, 10) AS day, website_position AS position,
           row_number() OVER (
             PARTITION BY keyword_id, substr(checked_at, 1, 10) ORDER BY checked_at DESC, rowid DESC
           ) AS place
         FROM seo_rank_checks WHERE project_id = ? AND checked_at >= ? AND ${IN_THIS_MARKET}
       )
       WHERE place = 1 GROUP BY day ORDER BY day`,
    )
    .all(projectId, timeDaysAgo(days)) as SeoVisibilityPoint[];
  return points.map(({ avgPosition, ...point }) => ({
    ...point,
    avgPosition: avgPosition === null ? null : rounded(avgPosition, 1),
  }));
}

const NOT_FOUND = TRACKED_DEPTH + 1;

/** Between the first and the last check of each keyword in these days, the largest change first. */
export function getKeywordMovers(projectId: string, days = 7, limit = 10): SeoKeywordMover[] {
  const movers = seoDb()
    .prepare(
      `WITH checks AS (
         SELECT DISTINCT keyword_id,
           first_value(website_position) OVER in_time AS first,
           last_value(website_position) OVER in_time AS last
         FROM seo_rank_checks WHERE project_id = ? AND checked_at >= ? AND ${IN_THIS_MARKET}
         WINDOW in_time AS (
           PARTITION BY keyword_id ORDER BY checked_at, rowid
           ROWS BETWEEN UNBOUNDED PRECEDING AND UNBOUNDED FOLLOWING
         )
       )
       SELECT k.id AS keywordId, k.keyword, k.country, k.device, last AS currentPosition,
         first AS previousPosition, coalesce(first, ${NOT_FOUND}) - coalesce(last, ${NOT_FOUND}) AS delta,
         m.search_volume AS searchVolume
       FROM checks JOIN seo_keywords k ON k.id = keyword_id ${WITH_METRICS}
       WHERE delta <> 0
       ORDER BY abs(delta) DESC, m.search_volume DESC NULLS LAST, k.keyword LIMIT ?`,
    )
    .all(projectId, timeDaysAgo(days), heldBetween(limit, 1, 50, 10)) as Omit<
    SeoKeywordMover,
    'target'
  >[];
  return movers.map((mover) => ({ ...mover, target: 'website' }));
}
