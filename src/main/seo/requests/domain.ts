/** Reports on any website. */

import type { seoDomainRoutes } from '#common/api/seo.ts';
import { asText, type LooseRecord } from '#common/loose-values.ts';
import type { DomainReportKind, DomainReportRead } from '#common/seo.ts';
import type { Handlers } from '#server/api/area.ts';
import { ok, type ServerContext } from '#server/http.ts';
import {
  getBacklinkProfile,
  getDomainOverview,
  getLatestDomainReport,
  listReportDomains,
  resolveReportDomain,
} from '../domain-reports.ts';
import { projectIn } from './read-input.ts';

export const domains: Handlers<typeof seoDomainRoutes> = {
  getDomainOverview: (c, given) => ok(c, stored(c, 'overview', given)),
  getBacklinkProfile: (c, given) => ok(c, stored(c, 'backlinks', given)),
  runDomainOverview: async (c, given) =>
    ok(c, { report: await getDomainOverview(wanted(c, given)) }),
  runBacklinkProfile: async (c, given) =>
    ok(c, { report: await getBacklinkProfile(wanted(c, given)) }),
};

function stored<Kind extends DomainReportKind>(
  c: ServerContext,
  kind: Kind,
  given: LooseRecord,
): DomainReportRead<Kind> {
  const project = projectIn(c, given.project);
  const asked = asText(given.domain);
  // The screen asks for a website where the project has none.
  const domain = asked || project.websiteDomain ? resolveReportDomain(project, asked) : null;
  return {
    report: domain === null ? null : getLatestDomainReport(project, kind, domain),
    recent: listReportDomains(project, kind),
  };
}

const wanted = (c: ServerContext, given: LooseRecord) => ({
  project: projectIn(c, given.projectId),
  asked: asText(given.domain),
  refresh: given.refresh === true,
});
