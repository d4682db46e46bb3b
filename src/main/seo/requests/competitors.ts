/** Competitors, and the keywords that only they rank for. */

import { normalizeDomain } from '#common/domains.ts';
import { trimmedText } from '#common/loose-values.ts';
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
import { requireProject } from '../store/projects.ts';
import { numberIn, type SeoRequest, textIn, textsOf } from './read-input.ts';

export async function handleCompetitors({ method, first, second, query, body, owner }: SeoRequest) {
  if (!first && method === 'GET') {
    const { id } = requireProject(owner, query.get('project') ?? '');
    return { competitors: listCompetitors(id) };
  }
  if (!first && method === 'POST') {
    const { id } = requireProject(owner, String(body.projectId ?? ''));
    const domain = trimmedText(body.domain) ?? '';
    if (isNoiseCompetitorDomain(normalizeDomain(domain) ?? '')) {
      throw badRequest('That platform ranks for everything: comparing with it tells nothing.');
    }
    const competitor = addCompetitor(id, owner, { domain, label: trimmedText(body.label) });
    if (!competitor) throw badRequest('That domain could not be parsed.');
    return { competitor };
  }
  if (!first) throw notFound();
  const competitor = findCompetitorForOwner(owner, first);
  if (!competitor) throw notFound('Competitor not found.');
  if (!second && method === 'DELETE') {
    removeCompetitor(competitor.projectId, first);
    return { deleted: true };
  }
  if (second === 'analyze' && method === 'POST') {
    const project = requireProject(owner, competitor.projectId);
    const analysis = await analyzeCompetitor(project, first);
    if (!analysis) throw notFound('Competitor not found.');
    return { analysis };
  }
  throw notFound();
}

export async function handleGaps({ method, first, query, body, owner }: SeoRequest) {
  if (!first && method === 'GET') {
    const { id } = requireProject(owner, query.get('project') ?? '');
    const gaps = listCompetitorKeywords(id, {
      competitorId: textIn(query, 'competitor'),
      onlyGaps: (textIn(query, 'mode') ?? 'gaps') === 'gaps',
      minVolume: numberIn(query, 'minVolume'),
      limit: numberIn(query, 'limit'),
    });
    return { gaps, total: gaps.length };
  }
  if (first === 'track' && method === 'POST') {
    const project = requireProject(owner, String(body.projectId ?? ''));
    const keywords = Array.isArray(body.keywords) ? textsOf(body.keywords) : [];
    if (keywords.length === 0) throw badRequest('Select at least one keyword.');
    const { added, keywords: tracked } = addKeywords(project, {
      keywords,
      source: 'competitor_gap',
    });
    return { keywords: tracked, added };
  }
  throw notFound();
}
