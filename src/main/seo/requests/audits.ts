/** Audits of a project's website. */

import type { seoAuditRoutes } from '#common/api/seo.ts';
import { asText } from '#common/loose-values.ts';
import type { Handlers } from '#server/api/area.ts';
import { ownerOf } from '#server/api/requests.ts';
import { ok } from '#server/http.ts';
import { notFound } from '../errors.ts';
import { deleteSiteAudit, getSiteAudit, listSiteAudits, startSiteAudit } from '../site-audit.ts';
import { heldBetween } from '../store/rows.ts';
import { numberIn, projectIn } from './read-input.ts';

export const audits: Handlers<typeof seoAuditRoutes> = {
  listAudits: (c, { project, limit }) =>
    ok(c, {
      audits: listSiteAudits(projectIn(c, project), heldBetween(numberIn(limit), 1, 50, 20)),
    }),
  startAudit: (c, { projectId, url, maxPages }) =>
    ok(c, {
      audit: startSiteAudit(projectIn(c, projectId), asText(url), numberIn(maxPages) ?? null),
    }),
  getAudit: (c, { id }) => {
    const audit = getSiteAudit(ownerOf(c), String(id));
    if (!audit) throw notFound('Audit not found.');
    return ok(c, { audit });
  },
  deleteAudit: (c, { id }) => {
    if (!deleteSiteAudit(ownerOf(c), String(id))) throw notFound('Audit not found.');
    return ok(c, { deleted: true });
  },
};
