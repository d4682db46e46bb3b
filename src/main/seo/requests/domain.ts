/** Reports on any website. Reading one never asks the provider. */

import { asText } from '#common/loose-values.ts';
import {
  getBacklinkProfile,
  getDomainOverview,
  getLatestDomainReport,
  listReportDomains,
  resolveReportDomain,
} from '../domain-reports.ts';
import { notFound } from '../errors.ts';
import { requireProject } from '../store/projects.ts';
import type { SeoRequest } from './read-input.ts';

export async function handleDomain({ method, first: kind, query, body, owner }: SeoRequest) {
  if (kind !== 'overview' && kind !== 'backlinks') throw notFound();
  if (method === 'GET') {
    const project = requireProject(owner, query.get('project') ?? '');
    const asked = query.get('domain');
    // The screen asks for a website where the project has none.
    const domain = asked || project.websiteDomain ? resolveReportDomain(project, asked) : null;
    const report = domain && getLatestDomainReport(project, kind, domain);
    return { report, recent: listReportDomains(project, kind) };
  }
  if (method !== 'POST') throw notFound();
  const project = requireProject(owner, String(body.projectId ?? ''));
  const request = { project, asked: asText(body.domain), refresh: body.refresh === true };
  const run = kind === 'overview' ? getDomainOverview : getBacklinkProfile;
  return { report: await run(request) };
}
