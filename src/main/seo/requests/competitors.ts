/** Competitors, and the keywords that only they rank for. */

import type { seoCompetitorRoutes } from '#common/api/seo.ts';
import { normalizeDomain } from '#common/domains.ts';
import { trimmedText } from '#common/loose-values.ts';
import type { SeoCompetitor } from '#common/seo.ts';
import type { Handlers } from '#server/api/area.ts';
import { ownerOf } from '#server/api/requests.ts';
import { ok, type ServerContext } from '#server/http.ts';
import { analyzeCompetitor } from '../competitors.ts';
import { badRequest, notFound } from '../errors.ts';
import {
  addCompetitor,
  findCompetitorForOwner,
  listCompetitorKeywords,
  listCompetitors,
  removeCompetitor,
} from '../store/competitors.ts';
import { isNoiseCompetitorDomain } from '../store/domains.ts';
import { addKeywords } from '../store/keywords.ts';
import { numberIn, projectIn, textIn, textsOf } from './read-input.ts';

export const competitors: Handlers<typeof seoCompetitorRoutes> = {
  listCompetitors: (c, { project }) =>
    ok(c, { competitors: listCompetitors(projectIn(c, project).id) }),
  addCompetitor: (c, given) => {
    const { id } = projectIn(c, given.projectId);
    const domain = trimmedText(given.domain) ?? '';
    if (isNoiseCompetitorDomain(normalizeDomain(domain) ?? '')) {
      throw badRequest('That platform ranks for everything: comparing with it tells nothing.');
    }
    const label = trimmedText(given.label);
    const competitor = addCompetitor(id, ownerOf(c), { domain, label });
    if (!competitor) throw badRequest('That domain could not be parsed.');
    return ok(c, { competitor });
  },
  removeCompetitor: (c, given) => {
    const { projectId, id } = competitorIn(c, given.id);
    removeCompetitor(projectId, id);
    return ok(c, { deleted: true });
  },
  analyzeCompetitor: async (c, given) => {
    const { projectId, id } = competitorIn(c, given.id);
    const analysis = await analyzeCompetitor(projectIn(c, projectId), id);
    if (!analysis) throw notFound('Competitor not found.');
    return ok(c, { analysis });
  },
  listGaps: (c, given) => {
    const gaps = listCompetitorKeywords(projectIn(c, given.project).id, {
      competitorId: textIn(given.competitor),
      onlyGaps: (textIn(given.mode) ?? 'gaps') === 'gaps',
      minVolume: numberIn(given.minVolume),
      limit: numberIn(given.limit),
    });
    return ok(c, { gaps, total: gaps.length });
  },
  trackGaps: (c, given) => {
    const project = projectIn(c, given.projectId);
    const wanted = textsOf(given.keywords);
    if (wanted.length === 0) throw badRequest('Select at least one keyword.');
    const { added, keywords } = addKeywords(project, {
      keywords: wanted,
      source: 'competitor_gap',
    });
    return ok(c, { keywords, added });
  },
};

function competitorIn(c: ServerContext, id: unknown): SeoCompetitor {
  const competitor = findCompetitorForOwner(ownerOf(c), String(id));
  if (!competitor) throw notFound('Competitor not found.');
  return competitor;
}
