/** What is known of a domain, and what is wrong with a website. */

import { keepPreviousData, useQuery, useQueryClient } from '@tanstack/react-query';
import type {
  DomainReportKind,
  SeoReplies,
  SeoSiteAudit,
  SeoSiteAuditDetail,
} from '#bridge/seo.ts';
import { withQuery } from '#renderer/data/orvanta-client.ts';
import { call } from '../request-routing.ts';
import { useSeoChange } from './change.ts';
import { seoKeys } from './keys.ts';

/** Reads only what is stored; an empty domain is the project's own. */
export const useDomainReport = <Kind extends DomainReportKind>(
  kind: Kind,
  projectId: string,
  domain: string,
) =>
  useQuery({
    queryKey: [...seoKeys.domainReports(kind, projectId), domain],
    queryFn: () =>
      call<SeoReplies[`GET /domain/${Kind}?project&domain`]>(
        'GET',
        withQuery(`/domain/${kind}`, { project: projectId, domain: domain || undefined }),
      ),
    staleTime: 60_000,
    // A mistyped domain is told at once, not after the report of the last one.
    retry: false,
    placeholderData: keepPreviousData,
  });

type Analysis = { projectId: string; domain: string; refresh: boolean };

/** Asks the provider, unless a report is still new and `refresh` doesn't insist. */
export const useRunDomainReport = <Kind extends DomainReportKind>(kind: Kind) =>
  useSeoChange(
    ({ domain, ...analysis }: Analysis) =>
      call<SeoReplies[`POST /domain/${Kind}`]>('POST', `/domain/${kind}`, {
        ...analysis,
        ...(domain && { domain }),
      }),
    (_, { projectId }) => [seoKeys.domainReports(kind, projectId)],
  );

export const isAuditActive = ({ status }: Pick<SeoSiteAudit, 'status'>): boolean =>
  status === 'queued' || status === 'running';

const POLL_MS = 3000;

export const useSiteAudits = (projectId: string) =>
  useQuery({
    queryKey: seoKeys.audits(projectId),
    queryFn: async () => {
      const path = withQuery('/audits', { project: projectId, limit: 20 });
      return (await call<SeoReplies['GET /audits?project&limit']>('GET', path)).audits;
    },
    refetchInterval: ({ state }) => (state.data?.some(isAuditActive) ? POLL_MS : false),
  });

export function useSiteAudit(id: string) {
  const queryClient = useQueryClient();
  return useQuery({
    queryKey: seoKeys.audit(id),
    queryFn: async (): Promise<SeoSiteAuditDetail> => {
      const { audit } = await call<SeoReplies['GET /audits/:id']>('GET', `/audits/${id}`);
      // The list learns of the end at once.
      if (!isAuditActive(audit)) {
        void queryClient.invalidateQueries({ queryKey: seoKeys.audits(audit.projectId) });
      }
      return audit;
    },
    refetchInterval: ({ state }) => (state.data && isAuditActive(state.data) ? POLL_MS : false),
  });
}

export const useStartSiteAudit = () =>
  useSeoChange(
    async (wanted: { projectId: string; url: string; maxPages: number }) =>
      (await call<SeoReplies['POST /audits']>('POST', '/audits', wanted)).audit,
    ({ projectId }) => [seoKeys.audits(projectId)],
  );

export const useDeleteSiteAudit = (projectId: string) =>
  useSeoChange(
    (id: string) => call('DELETE', `/audits/${id}`),
    () => [seoKeys.audits(projectId)],
  );
