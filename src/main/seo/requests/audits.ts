/** Audits of a project's website. */

import { asText } from '#common/loose-values.ts';
import { notFound } from '../errors.ts';
import { deleteSiteAudit, getSiteAudit, listSiteAudits, startSiteAudit } from '../site-audit.ts';
import { requireProject } from '../store/projects.ts';
import { heldBetween } from '../store/rows.ts';
import { numberIn, type SeoRequest } from './read-input.ts';

export async function handleAudits({ method, first: id, query, body, owner }: SeoRequest) {
  if (!id && method === 'GET') {
    const project = requireProject(owner, query.get('project') ?? '');
    return { audits: listSiteAudits(project, heldBetween(numberIn(query, 'limit'), 1, 50, 20)) };
  }
  if (!id && method === 'POST') {
    const project = requireProject(owner, String(body.projectId ?? ''));
    const maxPages = Number.parseInt(String(body.maxPages), 10);
    const asked = Number.isNaN(maxPages) ? null : maxPages;
    return { audit: startSiteAudit(project, asText(body.url), asked) };
  }
  if (id && method === 'GET') {
    const audit = getSiteAudit(owner, id);
    if (!audit) throw notFound('Audit not found.');
    return { audit };
  }
  if (id && method === 'DELETE') {
    if (!deleteSiteAudit(owner, id)) throw notFound('Audit not found.');
    return { deleted: true };
  }
  throw notFound();
}
