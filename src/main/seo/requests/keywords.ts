/** The keywords that a project watches, and the search for new ones. */

import type { seoKeywordRoutes } from '#common/api/seo.ts';
import type { KeywordBand, KeywordSort, SeoKeyword } from '#common/seo.ts';
import type { Handlers } from '#server/api/area.ts';
import { ownerOf } from '#server/api/requests.ts';
import { ok, type ServerContext } from '#server/http.ts';
import { badRequest, LocalSeoError, notFound } from '../errors.ts';
import { researchKeywords } from '../keyword-research.ts';
import { checkKeywordRank } from '../rank-checks.ts';
import { readManyKeywordMetrics } from '../store/keyword-metrics.ts';
import {
  addKeywords,
  findKeywordForOwner,
  getKeyword,
  listKeywords,
  removeKeyword,
  setKeywordActive,
} from '../store/keywords.ts';
import { listRankHistory } from '../store/rank-checks.ts';
import { numberIn, projectIn, textIn, textsOf } from './read-input.ts';

export const keywords: Handlers<typeof seoKeywordRoutes> = {
  listKeywords: (c, given) => {
    const { id } = projectIn(c, given.project);
    const active = textIn(given.active);
    const found = listKeywords(id, {
      band: textIn(given.band) as KeywordBand | undefined,
      sort: textIn(given.sort) as KeywordSort | undefined,
      direction: textIn(given.direction),
      search: textIn(given.search),
      among: textIn(given.among)?.split('\n'),
      tag: textIn(given.tag),
      active: active === undefined ? undefined : active === 'true',
      limit: numberIn(given.limit),
      offset: numberIn(given.offset),
    });
    return ok(c, found);
  },
  addKeywords: (c, given) => {
    const project = projectIn(c, given.projectId);
    const wanted = textsOf(given.keywords);
    if (wanted.length === 0) throw badRequest('Add at least one keyword.');
    return ok(c, addKeywords(project, { keywords: wanted, tags: textsOf(given.tags) }));
  },
  removeKeywords: (c, given) => {
    const removed = textsOf(given.ids).filter((id) => {
      const keyword = findKeywordForOwner(ownerOf(c), id);
      return keyword && removeKeyword(keyword.projectId, id);
    });
    return ok(c, { deleted: removed.length });
  },
  getKeyword: (c, { id }) => ok(c, { keyword: keywordIn(c, id) }),
  updateKeyword: (c, { id, isActive }) => {
    const keyword = keywordIn(c, id);
    if (typeof isActive === 'boolean') setKeywordActive(keyword.projectId, keyword.id, isActive);
    return ok(c, { keyword: getKeyword(keyword.projectId, keyword.id) ?? keyword });
  },
  getKeywordHistory: (c, { id, days }) =>
    ok(c, { history: listRankHistory(keywordIn(c, id).id, numberIn(days)) }),
  checkKeyword: async (c, { id }) => {
    const keyword = keywordIn(c, id);
    const project = projectIn(c, keyword.projectId);
    const options = { project, keyword, checkSource: 'live', isForced: true } as const;
    const outcome = await checkKeywordRank(options);
    if (outcome.status === 'checked') {
      const { organic, aiOverview } = outcome.serp;
      return ok(c, { rankCheck: outcome.rankCheck, serp: { organic, aiOverview } });
    }
    const reason = outcome.status === 'failed' && outcome.error;
    throw new LocalSeoError(
      'CHECK_FAILED',
      reason || 'The live check did not return a result.',
      502,
    );
  },

  findIdeas: async (c, given) => {
    const project = projectIn(c, given.projectId);
    const [seed] = textsOf(given.seeds);
    if (!seed) throw badRequest('Add a seed keyword.');
    const ideas = await researchKeywords(project, seed);
    return ok(c, { ideas, count: ideas.length });
  },
  getMetrics: (c, given) => {
    const project = projectIn(c, given.projectId);
    const wanted = textsOf(given.keywords);
    if (wanted.length === 0) throw badRequest('Add at least one keyword.');
    const metrics = [...readManyKeywordMetrics(wanted, project).values()];
    return ok(c, { metrics, fetchedCount: 0, cachedCount: metrics.length });
  },
};

function keywordIn(c: ServerContext, id: unknown): SeoKeyword {
  const keyword = findKeywordForOwner(ownerOf(c), String(id));
  if (!keyword) throw notFound('Keyword not found.');
  return keyword;
}
