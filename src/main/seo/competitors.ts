/** Who else ranks for a project's searches: found in the results, and looked into on request. */

import { errorMessage } from '#common/error-message.ts';
import type { SeoCompetitorAnalysis, SeoProject } from '#common/seo.ts';
import { createLogger } from '#node/logger.ts';
import { fetchRankedKeywords } from './keyword-research.ts';
import { assertBudget } from './provider-budget.ts';
import { atProvider } from './provider-tasks.ts';
import {
  addCompetitor,
  applyCompetitorStats,
  getCompetitor,
  listCompetitorKeywords,
  listCompetitors,
  refreshCompetitorSummary,
  saveCompetitorKeywords,
} from './store/competitors.ts';
import { isNoiseCompetitorDomain } from './store/domains.ts';
import { saveMetricsOfRanked } from './store/keyword-metrics.ts';
import { collectSerpDomains } from './store/rank-checks.ts';

const log = createLogger('seo-local');

const MAX_COMPETITORS = 20;
const COMPETITOR_MIN_APPEARANCES = 3;

/** The keywords for which a competitor ranks, beside the project's own places. Null for one it hasn't. */
export async function analyzeCompetitor(
  project: SeoProject,
  competitorId: string,
): Promise<SeoCompetitorAnalysis | null> {
  const competitor = getCompetitor(project.id, competitorId);
  if (!competitor) return null;
  assertBudget(project);
  const { result: ranked, costMicros } = await atProvider(
    project,
    'competitor_keywords',
    (send) => fetchRankedKeywords(send, competitor.domain, project),
    (found) => found.length,
  );
  saveCompetitorKeywords(
    project,
    competitorId,
    ranked.map(({ position, ...found }) => ({ ...found, competitorPosition: position })),
  );
  saveMetricsOfRanked(ranked, project);
  refreshCompetitorSummary(competitorId);
  const keywords = listCompetitorKeywords(project.id, { competitorId });
  return {
    competitorId,
    domain: competitor.domain,
    keywordsFound: ranked.length,
    gaps: keywords.filter(({ ourPosition }) => ourPosition === null).length,
    costMicros,
    keywords,
  };
}

/** After a scan: websites that keep showing up in the results. Returns how many are new. */
export async function discoverCompetitors(project: SeoProject): Promise<number> {
  try {
    return await addFromResults(project);
  } catch (error) {
    log.warn(`competitor discovery failed: ${errorMessage(error)}`);
    return 0;
  }
}

async function addFromResults(project: SeoProject): Promise<number> {
  const { id: projectId, ownerEmail, websiteDomain } = project;
  const seen = (await collectSerpDomains(projectId)).filter(
    ({ domain }) => domain !== websiteDomain && !isNoiseCompetitorDomain(domain),
  );
  const known = new Map(listCompetitors(projectId).map((each) => [each.domain, each]));
  for (const { domain, keywords, avgPosition } of seen) {
    const competitor = known.get(domain);
    if (!competitor) continue;
    const overlapKeywords = Math.max(competitor.overlapKeywords, keywords);
    applyCompetitorStats(competitor.id, { overlapKeywords, avgPosition });
  }
  const found = seen
    .filter(
      ({ domain, appearances }) => appearances >= COMPETITOR_MIN_APPEARANCES && !known.has(domain),
    )
    .slice(0, Math.max(MAX_COMPETITORS - known.size, 0));
  return found.filter(({ domain, keywords, avgPosition }) => {
    const source = { autoDiscovered: true, discoveredFrom: 'serp_overlap' };
    const added = addCompetitor(projectId, ownerEmail, { domain, ...source });
    if (added) applyCompetitorStats(added.id, { overlapKeywords: keywords, avgPosition });
    return added;
  }).length;
}
