/** Fills a new project with what the provider knows of its website already. */

import { counted } from '#common/counted.ts';
import { errorMessage } from '#common/error-message.ts';
import type { SeoBootstrap, SeoProject } from '#common/seo.ts';
import { createLogger } from '#node/logger.ts';
import {
  fetchDomainCompetitors,
  fetchRankedKeywords,
  type RankedKeyword,
} from './keyword-research.ts';
import { getBudgetState } from './provider-budget.ts';
import { readLocalAuth } from './provider-login.ts';
import { atProvider } from './provider-tasks.ts';
import {
  addCompetitor,
  applyCompetitorStats,
  listCompetitors,
  purgeNoiseCompetitors,
} from './store/competitors.ts';
import { saveMetricsOfRanked } from './store/keyword-metrics.ts';
import { addKeywords, distinctKeywords } from './store/keywords.ts';
import { markScanned } from './store/projects.ts';
import { recordKnownPosition } from './store/rank-checks.ts';

const log = createLogger('seo-local');

/** Each costs its owner something at every scan. */
const BOOTSTRAP_LIMIT = 100;
const COMPETITOR_LIMIT = 10;

export async function bootstrapProject(project: SeoProject): Promise<SeoBootstrap> {
  const domain = project.websiteDomain;
  if (!domain) {
    return skipped(
      'no_domain',
      'Add a website URL so we can pull the keywords this domain already ranks for.',
    );
  }
  if (!(await readLocalAuth())) {
    return skipped(
      'no_credentials',
      'Save your DataForSEO login in Settings → Connections, then open Rank tracker and import from your site.',
    );
  }
  if (getBudgetState(project).exhausted) {
    return skipped(
      'budget',
      'Daily DataForSEO budget is spent — raise it in project settings, then import keywords.',
    );
  }
  purgeNoiseCompetitors(project.id);
  const { result: ranked } = await atProvider(
    project,
    'competitor_keywords',
    (send) => fetchRankedKeywords(send, domain, project, BOOTSTRAP_LIMIT),
    (found) => found.length,
  );
  const { added, keywords } = addKeywords(project, {
    keywords: phrasesOf(project, ranked),
    source: 'bootstrap',
  });
  saveMetricsOfRanked(ranked, project);
  const known = new Map(ranked.map((found) => [found.keyword, found]));
  let positionsSeeded = 0;
  for (const keyword of keywords) {
    const { position, foundAt } = known.get(keyword.keyword) ?? {};
    // What the project's own searches have found is newer.
    if (!position || keyword.lastCheckedAt) continue;
    recordKnownPosition(keyword, position, foundAt);
    positionsSeeded += 1;
  }
  const competitorsAdded = await importCompetitors(project, domain);
  if (positionsSeeded > 0 || competitorsAdded > 0) markScanned(project.id);
  const counts = { keywordsAdded: added, positionsSeeded, competitorsAdded };
  return { ...counts, skipped: null, message: messageOf(counts, domain) };
}

const skipped = (reason: SeoBootstrap['skipped'], message: string): SeoBootstrap => ({
  keywordsAdded: 0,
  positionsSeeded: 0,
  competitorsAdded: 0,
  skipped: reason,
  message,
});

/** The project's own name first, then the most searched. */
function phrasesOf(project: SeoProject, ranked: readonly RankedKeyword[]): string[] {
  const bySearches = ranked.toSorted(
    (one, other) => (other.searchVolume ?? 0) - (one.searchVolume ?? 0),
  );
  const phrases = [...brandSeeds(project), ...bySearches.map(({ keyword }) => keyword)];
  return distinctKeywords(phrases).slice(0, BOOTSTRAP_LIMIT);
}

function brandSeeds({ websiteDomain, name }: SeoProject): string[] {
  const domain = websiteDomain ?? '';
  const label = domain.split('.')[0] ?? '';
  return [
    domain,
    label.length >= 2 ? label : '',
    name.length >= 2 && name.length <= 40 ? name : '',
  ];
}

/** Without them the import is still worth having. */
async function importCompetitors(project: SeoProject, domain: string): Promise<number> {
  const known = new Set(listCompetitors(project.id).map((competitor) => competitor.domain));
  let added = 0;
  try {
    const { result: found } = await atProvider(
      project,
      'competitor_keywords',
      (send) => fetchDomainCompetitors(send, domain, project, COMPETITOR_LIMIT),
      (competitors) => competitors.length,
    );
    for (const { domain: name, intersections, avgPosition } of found) {
      const competitor = addCompetitor(project.id, project.ownerEmail, {
        domain: name,
        autoDiscovered: true,
        discoveredFrom: 'labs_competitors_domain',
      });
      if (!competitor) continue;
      applyCompetitorStats(competitor.id, { overlapKeywords: intersections, avgPosition });
      if (!known.has(competitor.domain)) added += 1;
    }
  } catch (error) {
    log.warn(`bootstrap domain competitors failed: ${errorMessage(error)}`);
  }
  return added;
}

type Counts = Pick<SeoBootstrap, 'keywordsAdded' | 'positionsSeeded' | 'competitorsAdded'>;

function messageOf(
  { keywordsAdded, positionsSeeded, competitorsAdded }: Counts,
  domain: string,
): string {
  const parts = [
    keywordsAdded > 0 && counted(keywordsAdded, 'keyword'),
    positionsSeeded > 0 && counted(positionsSeeded, 'position'),
    competitorsAdded > 0 && counted(competitorsAdded, 'competitor'),
  ].filter(Boolean);
  return parts.length > 0
    ? `Imported ${parts.join(', ')} for ${domain}.`
    : `Those keywords were already tracked for ${domain}.`;
}
