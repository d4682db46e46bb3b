/** How the product's websites are found in Google. */

import { MOVER_DAYS, type SeoKeywordMover, type SeoProjectStats } from '#common/seo.ts';
import { clipText } from '#common/short-text.ts';
import {
  getKeywordMovers,
  getProjectStats,
  listProjects,
} from '#integrations/growth/seo/project-statistics.ts';
import { optional } from '#server/optional.ts';
import { type ProductScope, selectProjectsForProduct } from './product-projects.ts';

export type SeoProjectSummary = {
  name: string;
  domain: string | null;
  linkedToApp: boolean;
  stats: Pick<SeoProjectStats, 'keywords' | 'visibility' | 'backlinks' | 'aiOverview'>;
  gainers: SeoKeywordMover[];
  losers: SeoKeywordMover[];
};

const MOVERS = 2;
const MAX_NAME = 40;

export async function collectSeoSummary(
  ownerEmail: string,
  scope: ProductScope,
): Promise<SeoProjectSummary[]> {
  const projects = await listProjects(ownerEmail, { enabled: true });
  const summaries = await Promise.all(
    selectProjectsForProduct(projects, scope).map(async (project) => {
      const [stats, movers] = await Promise.all([
        getProjectStats(project, 30),
        optional(
          'moved keywords of a website',
          { gainers: [], losers: [] },
          getKeywordMovers(ownerEmail, project.id, MOVER_DAYS, MOVERS),
        ),
      ]);
      const { name, websiteDomain: domain, appId } = project;
      return { name, domain, linkedToApp: appId !== null, stats, ...movers };
    }),
  );
  return summaries.filter(({ stats }) => stats.keywords.checked > 0);
}

/** The prompt's block. */
export function formatSeoSummary(projects: readonly SeoProjectSummary[]): string {
  if (projects.length === 0) return '';
  return [
    '## SEO — website search (Orvanta SEO project; AUTHORITATIVE, Google web rankings, not App Store)',
    ...projects.flatMap((project) => [
      projectLine(project),
      ...moversLine(project),
      ...linksLine(project.stats),
    ]),
  ].join('\n');
}

function projectLine({ name, domain, linkedToApp, stats }: SeoProjectSummary): string {
  const { keywords, visibility } = stats;
  const before = (value: number | null, unit = '') =>
    value === null ? '' : ` (prev ${value}${unit})`;
  const { scorePct, previousScorePct, avgPosition, previousAvgPosition } = visibility;
  return [
    `- "${clipText(name, MAX_NAME)}"`,
    domain ? ` (${domain})` : '',
    linkedToApp ? '' : ' — owner-level project',
    `: visibility ${scorePct}%${before(previousScorePct, '%')}`,
    avgPosition === null ? '' : ` | avg position ${avgPosition}${before(previousAvgPosition)}`,
    ` | top-10 ${keywords.rankingTop10}/${keywords.checked} keywords`,
    ` | ${keywords.improved} up, ${keywords.declined} down`,
  ].join('');
}

function moversLine({ gainers, losers }: SeoProjectSummary): string[] {
  const parts = [
    ...(gainers.length > 0 ? [`up ${gainers.map(moverText).join(', ')}`] : []),
    ...(losers.length > 0 ? [`down ${losers.map(moverText).join(', ')}`] : []),
  ];
  return parts.length > 0 ? [`  ${MOVER_DAYS}d movers: ${parts.join('; ')}`] : [];
}

const placeText = (position: number | null) => (position === null ? 'unranked' : `#${position}`);

const moverText = ({ keyword, previousPosition, currentPosition }: SeoKeywordMover) =>
  `"${keyword}" ${placeText(previousPosition)}→${placeText(currentPosition)}`;

function linksLine({ backlinks, aiOverview }: SeoProjectSummary['stats']): string[] {
  const { live, lost, changed } = backlinks;
  const { keywordsCitingUs, keywordsWithOverview } = aiOverview;
  // On the owner's machine nobody watches links, which doesn't mean that there are none.
  const isWatched = live + lost + changed > 0;
  if (!isWatched && keywordsWithOverview === 0) return [];
  const links = [`${live} live`, lost > 0 && `${lost} lost`, changed > 0 && `${changed} changed`];
  const parts = [
    isWatched && `Backlinks ${links.filter(Boolean).join(', ')}`,
    `Google AI Overviews cite us on ${keywordsCitingUs}/${keywordsWithOverview} keywords that show one`,
  ];
  return [`  ${parts.filter(Boolean).join(' | ')}`];
}
