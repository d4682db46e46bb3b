/** Projects, with their figures and scans. */

import type {
  NewSeoProject,
  SeoBootstrap,
  SeoProject,
  SeoProjectFields,
  SeoReplies,
} from '#bridge/seo.ts';
import { trimmedText } from '#common/loose-values.ts';
import { badRequest, notFound } from '../errors.ts';
import { bootstrapProject } from '../project-bootstrap.ts';
import { getKeywordMovers, getProjectStats, getVisibilityTrend } from '../project-statistics.ts';
import { runManualScan } from '../scans.ts';
import {
  createProject,
  deleteProject,
  getProject,
  listProjects,
  requireProject,
  updateProject,
} from '../store/projects.ts';
import { numberIn, type SeoRequest } from './read-input.ts';

export async function handleProjects(request: SeoRequest) {
  const { method, first: id, second, query, body, owner } = request;
  if (!id) {
    if (method === 'GET') {
      return { projects: listProjects(owner) } satisfies SeoReplies['GET /projects'];
    }
    if (method === 'POST') return create(request);
    throw notFound();
  }
  const project = requireProject(owner, id);
  if (!second) {
    switch (method) {
      case 'GET':
        return { project };
      case 'PATCH': {
        const changed = updateProject(owner, id, body as Partial<SeoProjectFields>);
        if (!changed) throw notFound('Project not found.');
        return { project: changed };
      }
      case 'DELETE':
        deleteProject(owner, id);
        return { deleted: true };
      default:
        throw notFound();
    }
  }
  switch (second) {
    case 'stats':
      return { stats: getProjectStats(project, numberIn(query, 'days')) };
    case 'visibility':
      return { series: getVisibilityTrend(id, numberIn(query, 'days')) };
    case 'movers': {
      const movers = getKeywordMovers(id, numberIn(query, 'days'), numberIn(query, 'limit'));
      return {
        gainers: movers.filter(({ delta }) => delta > 0),
        losers: movers.filter(({ delta }) => delta < 0),
      };
    }
    case 'scan': {
      if (method !== 'POST') throw notFound();
      const summary = await runManualScan(owner, id);
      return { triggered: true, mode: 'inline', summary };
    }
    case 'bootstrap':
      if (method !== 'POST') throw notFound();
      return { bootstrap: await bootstrapProject(project) };
    default:
      throw notFound();
  }
}

async function create({ owner, body }: SeoRequest): Promise<SeoReplies['POST /projects']> {
  const name = trimmedText(body.name);
  if (!name) throw badRequest('A project name is required.');
  const project = createProject(owner, { ...(body as NewSeoProject), name });
  const bootstrap = body.bootstrap === false ? null : await firstImport(project);
  return { project: getProject(owner, project.id) ?? project, bootstrap };
}

/** The project stands, whatever becomes of it. */
async function firstImport(project: SeoProject): Promise<SeoBootstrap> {
  try {
    return await bootstrapProject(project);
  } catch (error) {
    const message =
      (error instanceof Error && error.message) ||
      'Project created, but importing rankings failed. Add keywords manually.';
    return { keywordsAdded: 0, positionsSeeded: 0, competitorsAdded: 0, skipped: null, message };
  }
}
