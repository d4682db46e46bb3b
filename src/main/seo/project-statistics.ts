/** Where a project stands as a whole: figures over its keywords, day by day, and what moved most. */

import { isoDaysAgo } from '#common/days.ts';
import { rounded } from '#common/rounded.ts';
import {
  biggestMoves,
  CHECK_COUNTS_DAYS,
  type FollowedKeyword,
  keywordStats,
  MOVER_DAYS,
  type SeoKeywordMover,
  type SeoKeywordMovers,
  type SeoProject,
  type SeoProjectStats,
  type SeoVisibilityPoint,
} from '#common/seo.ts';
import { timeDaysAgo } from '#common/times.ts';
import { seoDb } from './database.ts';
import { getBudgetState, getUsageTotals } from './provider-budget.ts';
import { WITH_METRICS } from './store/keyword-metrics.ts';
import { IS_OWN_CHECK } from './store/rank-checks.ts';
import { heldBetween, recordOf } from './store/rows.ts';

/** The outreach and the links are the hosted service's. */
const NOT_HERE: Pick<SeoProjectStats, 'outreach' | 'backlinks'> = {
  outreach: { opportunities: 0, contacted: 0, replied: 0, won: 0, replyRatePct: 0 },
  backlinks: { live: 0, changed: 0, lost: 0, pending: 0 },
};

export function getProjectStats(project: SeoProject, windowDays = 30): SeoProjectStats {
  const rows = seoDb()
    .prepare(
      `SELECT latest_website_position AS latest, previous_website_position AS previous,
         last_checked_at IS NOT NULL AS is_checked, previous_checked_at IS NOT NULL AS is_compared, is_active, ai_overview_present AS has_overview,
         ai_overview_cites_project AS cites_us, search_volume
       FROM seo_keywords k ${WITH_METRICS} WHERE project_id = ?`,
    )
    .all(project.id);
  const flags = ['isChecked', 'isCompared', 'isActive', 'hasOverview', 'citesUs'];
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

type PlacedCheck = { day: string; keywordId: string; position: number | null };

/** The days that have checks, the oldest first. A keyword without one that day stands where it last was. */
export function getVisibilityTrend(projectId: string, days = 30): SeoVisibilityPoint[] {
  const checks = seoDb()
    .prepare(
      `SELECT substr(checked_at, 1, 10) AS day, keyword_id AS keywordId, website_position AS position
       FROM seo_rank_checks
       WHERE (project_id, country, language_code, device) =
           (SELECT id, country, language_code, device FROM seo_projects WHERE id = ?)
         AND checked_at >= ?
       ORDER BY checked_at`,
    )
    .all(projectId, timeDaysAgo(days + CHECK_COUNTS_DAYS)) as PlacedCheck[];
  const positions = new Map<string, number | null>();
  const sums = { known: 0, positions: 0, top3: 0, top10: 0, top100: 0 };
  const count = (position: number | null | undefined, by: 1 | -1) => {
    if (position === null || position === undefined) return;
    sums.known += by;
    sums.positions += by * position;
    if (position <= 3) sums.top3 += by;
    if (position <= 10) sums.top10 += by;
    if (position <= 100) sums.top100 += by;
  };
  const points = [...Map.groupBy(checks, ({ day }) => day)].map(([day, found]) => {
    for (const { keywordId, position } of found) {
      count(positions.get(keywordId), -1);
      count(position, 1);
      positions.set(keywordId, position);
    }
    const { known, positions: sum, ...tops } = sums;
    const avgPosition = known === 0 ? null : rounded(sum / known, 1);
    return { day, avgPosition, tracked: positions.size, ...tops };
  });
  return points.filter(({ day }) => day >= isoDaysAgo(days));
}

/**
 * Against where each keyword stood before these days, or at its first check if that came later. One that
 * wasn't checked in them hasn't moved as far as anybody knows.
 */
export function getKeywordMovers(
  projectId: string,
  days = MOVER_DAYS,
  limit = 10,
): SeoKeywordMovers {
  const keywords = seoDb()
    .prepare(
      `SELECT k.id AS keywordId, k.keyword, k.country, k.device, 'website' AS target,
         k.latest_website_position AS currentPosition, was.website_position AS previousPosition,
         m.search_volume AS searchVolume
       FROM seo_keywords k JOIN seo_rank_checks was ON was.rowid = coalesce(
         (SELECT c.rowid FROM seo_rank_checks c WHERE ${IS_OWN_CHECK} AND c.checked_at < ?2
          ORDER BY c.checked_at DESC LIMIT 1),
         (SELECT c.rowid FROM seo_rank_checks c WHERE ${IS_OWN_CHECK}
          ORDER BY c.checked_at LIMIT 1)
       ) ${WITH_METRICS}
       WHERE k.project_id = ?1 AND k.last_checked_at >= ?2
         AND was.website_position IS NOT k.latest_website_position
       ORDER BY m.search_volume DESC NULLS LAST, k.keyword`,
    )
    .all(projectId, timeDaysAgo(days)) as Omit<SeoKeywordMover, 'delta'>[];
  return biggestMoves(keywords, heldBetween(limit, 1, 50, 10));
}
