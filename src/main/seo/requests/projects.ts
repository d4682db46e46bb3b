/** Projects, with their figures and scans. */

import type { seoProjectRoutes } from '#common/api/seo.ts';
import { normalizeDomain } from '#common/domains.ts';
import { trimmedText } from '#common/loose-values.ts';
import type { NewSeoProject, SeoBootstrap, SeoProject, SeoProjectFields } from '#common/seo.ts';
import type { Handlers } from '#server/api/area.ts';
import { ownerOf } from '#server/api/requests.ts';
import { ok } from '#server/http.ts';
import { badRequest, notFound } from '../errors.ts';
import { bootstrapProject } from '../project-bootstrap.ts';
import { getKeywordMovers, getProjectStats, getVisibilityTrend } from '../project-statistics.ts';
import { runManualScan } from '../scans.ts';
import {
  createProject,
  deleteProject,
  getProject,
  listProjects,
  updateProject,
} from '../store/projects.ts';
import { numberIn, projectIn } from './read-input.ts';

export const projects: Handlers<typeof seoProjectRoutes> = {
  listProjects: (c) => ok(c, { projects: listProjects(ownerOf(c)) }),
  createProject: async (c, given) => {
    const owner = ownerOf(c);
    const name = trimmedText(given.name);
    if (!name) throw badRequest('A project name is required.');
    assertWebsite(given.websiteUrl);
    const project = createProject(owner, { ...(given as NewSeoProject), name });
    const bootstrap = given.bootstrap === false ? null : await firstImport(project);
    return ok(c, { project: getProject(owner, project.id) ?? project, bootstrap });
  },
  getProject: (c, { id }) => ok(c, { project: projectIn(c, id) }),
  updateProject: (c, { id, ...changes }) => {
    assertWebsite(changes.websiteUrl);
    const project = updateProject(ownerOf(c), String(id), changes as Partial<SeoProjectFields>);
    if (!project) throw notFound('Project not found.');
    return ok(c, { project });
  },
  deleteProject: (c, { id }) => {
    deleteProject(ownerOf(c), projectIn(c, id).id);
    return ok(c, { deleted: true });
  },
  getStats: (c, { id, days }) =>
    ok(c, { stats: getProjectStats(projectIn(c, id), numberIn(days)) }),
  getVisibility: (c, { id, days }) =>
    ok(c, { series: getVisibilityTrend(projectIn(c, id).id, numberIn(days)) }),
  getMovers: (c, { id, days, limit }) =>
    ok(c, getKeywordMovers(projectIn(c, id).id, numberIn(days), numberIn(limit))),
  scanProject: async (c, { id }) => {
    const summary = await runManualScan(ownerOf(c), projectIn(c, id).id);
    return ok(c, { triggered: true, mode: 'inline', summary });
  },
  bootstrapProject: async (c, { id }) =>
    ok(c, { bootstrap: await bootstrapProject(projectIn(c, id)) }),
};

/** Nothing could be found of a mistyped one, and every scan would be paid for. */
function assertWebsite(address: unknown): void {
  const typed = trimmedText(address);
  if (typed && !normalizeDomain(typed)?.includes('.')) {
    throw badRequest('Enter a valid website, like https://example.com.');
  }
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
