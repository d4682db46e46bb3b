/** The keywords that a project watches. */

import type { KeywordBand, KeywordSort, SeoKeyword } from '#bridge/seo.ts';
import { badRequest, LocalSeoError, notFound, unsupported } from '../errors.ts';
import { checkKeywordRank } from '../rank-checks.ts';
import {
  addKeywords,
  findKeywordForOwner,
  getKeyword,
  listKeywords,
  removeKeyword,
  setKeywordActive,
} from '../store/keywords.ts';
import { requireProject } from '../store/projects.ts';
import { listRankHistory } from '../store/rank-checks.ts';
import { numberIn, type SeoRequest, textIn, textsOf } from './read-input.ts';

export async function handleKeywords(request: SeoRequest) {
  const { method, first, owner, body } = request;
  if (first === 'seed') throw unsupported('Seed keywords');
  if (first) return handleKeyword(request, first);
  switch (method) {
    case 'GET':
      return list(request);
    case 'POST': {
      const project = requireProject(owner, String(body.projectId ?? ''));
      const keywords = textsOf(body.keywords);
      if (keywords.length === 0) throw badRequest('Add at least one keyword.');
      const tags = Array.isArray(body.tags) ? textsOf(body.tags) : [];
      return addKeywords(project, { keywords, tags });
    }
    case 'DELETE': {
      const ids = Array.isArray(body.ids) ? textsOf(body.ids) : [];
      const removed = ids.filter((id) => {
        const keyword = findKeywordForOwner(owner, id);
        return keyword && removeKeyword(keyword.projectId, id);
      });
      return { deleted: removed.length };
    }
    default:
      throw notFound();
  }
}

function list({ owner, query }: SeoRequest) {
  const { id } = requireProject(owner, query.get('project') ?? '');
  const active = query.get('active');
  return listKeywords(id, {
    band: textIn(query, 'band') as KeywordBand | undefined,
    sort: textIn(query, 'sort') as KeywordSort | undefined,
    direction: textIn(query, 'direction'),
    search: textIn(query, 'search'),
    tag: textIn(query, 'tag'),
    active: active === null ? undefined : active === 'true',
    limit: numberIn(query, 'limit'),
    offset: numberIn(query, 'offset'),
  });
}

async function handleKeyword({ method, second, query, body, owner }: SeoRequest, id: string) {
  const keyword = findKeywordForOwner(owner, id);
  if (!keyword) throw notFound('Keyword not found.');
  if (!second && method === 'GET') return { keyword };
  if (!second && method === 'PATCH') {
    const { isActive } = body;
    if (typeof isActive === 'boolean') setKeywordActive(keyword.projectId, id, isActive);
    return { keyword: getKeyword(keyword.projectId, id) ?? keyword };
  }
  if (second === 'history' && method === 'GET') {
    return { history: listRankHistory(id, numberIn(query, 'days')) };
  }
  if (second === 'live-check' && method === 'POST') return liveCheck(owner, keyword);
  throw notFound();
}

async function liveCheck(owner: string, keyword: SeoKeyword) {
  const project = requireProject(owner, keyword.projectId);
  const options = { project, keyword, checkSource: 'live', isForced: true } as const;
  const outcome = await checkKeywordRank(options);
  if (outcome.status === 'checked') {
    const { organic, aiOverview } = outcome.serp;
    return { rankCheck: outcome.rankCheck, serp: { organic, aiOverview } };
  }
  const reason = outcome.status === 'failed' && outcome.error;
  throw new LocalSeoError('CHECK_FAILED', reason || 'The live check did not return a result.', 502);
}
