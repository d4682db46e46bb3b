/** What is known of a domain, and what is wrong with a website. */

import { keepPreviousData, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import type { Route } from '#common/api/route.ts';
import {
  seoAuditRoutes as audits,
  type DomainRead,
  type DomainRun,
  seoDomainRoutes as domains,
} from '#common/api/seo.ts';
import type {
  DomainReportKind,
  DomainReportRead,
  SeoDomainReport,
  SeoSiteAudit,
} from '#common/seo.ts';
import { MINUTE_MS } from '#common/times.ts';
import { pollWhile, reload, useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';

const READS: { [Kind in DomainReportKind]: Route<DomainRead, DomainReportRead<Kind>> } = {
  overview: domains.getDomainOverview,
  backlinks: domains.getBacklinkProfile,
};

const RUNS: { [Kind in DomainReportKind]: Route<DomainRun, { report: SeoDomainReport<Kind> }> } = {
  overview: domains.runDomainOverview,
  backlinks: domains.runBacklinkProfile,
};

/** Reads only what is stored; an empty domain is the project's own. */
export const useDomainReport = <Kind extends DomainReportKind>(
  kind: Kind,
  project: string,
  domain: string,
) =>
  useApiQuery<DomainRead, DomainReportRead<Kind>>(
    READS[kind],
    { project, domain },
    {
      staleTime: MINUTE_MS,
      // A mistyped domain is told at once, not after the report of the last one.
      retries: 0,
      placeholderData: keepPreviousData,
    },
  );

/** Asks the provider, unless a report is still new and `refresh` doesn't insist. */
export const useRunDomainReport = <Kind extends DomainReportKind>(kind: Kind) =>
  useApiChange<DomainRun, { report: SeoDomainReport<Kind> }>(RUNS[kind], READS[kind]);

export const isAuditActive = ({ status }: Pick<SeoSiteAudit, 'status'>): boolean =>
  status === 'queued' || status === 'running';

const POLL_MS = 3000;

export const useSiteAudits = (project: string) =>
  useApiQuery(
    audits.listAudits,
    { project, limit: 20 },
    {
      select: (reply) => reply.audits,
      refetchInterval: pollWhile(POLL_MS, (reply) => reply.audits.some(isAuditActive)),
    },
  );

export function useSiteAudit(id: string) {
  const queryClient = useQueryClient();
  const query = useApiQuery(
    audits.getAudit,
    { id },
    {
      select: ({ audit }) => audit,
      refetchInterval: pollWhile(POLL_MS, ({ audit }) => isAuditActive(audit)),
    },
  );
  const isEnded = query.data !== undefined && !isAuditActive(query.data);
  // The list learns of the end at once.
  useEffect(() => {
    if (isEnded) void reload(queryClient, audits.listAudits);
  }, [isEnded, queryClient]);
  return query;
}

export const useStartSiteAudit = () => useApiChange(audits.startAudit, audits.listAudits);
export const useDeleteSiteAudit = () => useApiChange(audits.deleteAudit, audits.listAudits);
