/** New keywords, and what is known of them. */

import { badRequest, notFound } from '../errors.ts';
import { researchKeywords } from '../keyword-research.ts';
import { readManyKeywordMetrics } from '../store/keyword-metrics.ts';
import { requireProject } from '../store/projects.ts';
import { type SeoRequest, textsOf } from './read-input.ts';

export async function handleResearch({ first, body, owner }: SeoRequest) {
  const project = requireProject(owner, String(body.projectId ?? ''));
  if (first === 'ideas') {
    const [seed] = Array.isArray(body.seeds) ? textsOf(body.seeds) : [];
    if (!seed) throw badRequest('Add a seed keyword.');
    const ideas = await researchKeywords(project, seed);
    return { ideas, count: ideas.length };
  }
  if (first === 'metrics') {
    const keywords = Array.isArray(body.keywords) ? textsOf(body.keywords) : [];
    if (keywords.length === 0) throw badRequest('Add at least one keyword.');
    const metrics = [...readManyKeywordMetrics(keywords, project).values()];
    return { metrics, fetchedCount: 0, cachedCount: metrics.length };
  }
  throw notFound();
}
