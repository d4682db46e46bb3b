/** The websites and apps that are watched, and how visible each is. */

import {
  type MutationState,
  useIsMutating,
  useMutationState,
  useQuery,
  useQueryClient,
} from '@tanstack/react-query';
import type { NewSeoProject, SeoBootstrap, SeoProjectFields, SeoReplies } from '#bridge/seo.ts';
import { withQuery } from '#renderer/data/orvanta-client.ts';
import { call } from '../request-routing.ts';
import { useSeoChange } from './change.ts';
import { KEPT_FRESH, seoKeys } from './keys.ts';

export const useSeoProjects = () =>
  useQuery({
    queryKey: seoKeys.projects(),
    queryFn: async () => (await call<SeoReplies['GET /projects']>('GET', '/projects')).projects,
  });

export const useSeoStats = (projectId: string, days = 30) =>
  useQuery({
    queryKey: [...seoKeys.stats(), projectId, days],
    queryFn: async () => {
      const path = withQuery(`/projects/${projectId}/stats`, { days });
      return (await call<SeoReplies['GET /projects/:id/stats?days']>('GET', path)).stats;
    },
    ...KEPT_FRESH,
  });

export const useSeoVisibility = (projectId: string, days = 30) =>
  useQuery({
    queryKey: [...seoKeys.visibility(projectId), days],
    queryFn: async () => {
      const path = withQuery(`/projects/${projectId}/visibility`, { days });
      return (await call<SeoReplies['GET /projects/:id/visibility?days']>('GET', path)).series;
    },
    ...KEPT_FRESH,
  });

export const useSeoMovers = (projectId: string, days = 7, limit = 10) =>
  useQuery({
    queryKey: [...seoKeys.movers(projectId), days, limit],
    queryFn: () =>
      call<SeoReplies['GET /projects/:id/movers?days&limit']>(
        'GET',
        withQuery(`/projects/${projectId}/movers`, { days, limit }),
      ),
    ...KEPT_FRESH,
  });

const IMPORTS = ['seo-imports'];

const importKey = (projectId: string) => [...seoKeys.all, 'import', projectId];

/** The keywords for which the website already ranks come along. */
export function useCreateSeoProject() {
  const queryClient = useQueryClient();
  return useSeoChange(async (wanted: NewSeoProject) => {
    const body = { bootstrap: true, ...wanted };
    const reply = await call<SeoReplies['POST /projects']>('POST', '/projects', body);
    queryClient.setQueryData(importKey(reply.project.id), reply.bootstrap);
    return reply;
  });
}

/** Brings those keywords once more. */
export const useBootstrapSeoProject = () =>
  useSeoChange(
    async (id: string) => {
      const path = `/projects/${id}/bootstrap`;
      return (await call<SeoReplies['POST /projects/:id/bootstrap']>('POST', path)).bootstrap;
    },
    undefined,
    IMPORTS,
  );

/** One is paid for and under way, wherever it was started. */
export const useIsImporting = (projectId: string): boolean =>
  useIsMutating({
    mutationKey: IMPORTS,
    predicate: ({ state }) => state.variables === projectId,
  }) > 0;

/** What came of the import with which the project began. */
export const useFirstImport = (projectId: string) =>
  useQuery<SeoBootstrap | null>({ queryKey: importKey(projectId), enabled: false }).data;

export const useUpdateSeoProject = (id: string) =>
  useSeoChange(
    async (change: Partial<SeoProjectFields>) =>
      (await call<SeoReplies['PATCH /projects/:id']>('PATCH', `/projects/${id}`, change)).project,
  );

export const useDeleteSeoProject = () =>
  useSeoChange((id: string) => call('DELETE', `/projects/${id}`));

type Scanned = SeoReplies['POST /projects/:id/scan'];

const SCANS = ['seo-scans'];

/** "queued": the hosted service writes the positions later. */
export const useSeoManualScan = () =>
  useSeoChange(
    (id: string) => call<Scanned>('POST', `/projects/${id}/scan`),
    ({ mode }) => [mode === 'inline' ? seoKeys.all : seoKeys.projects()],
    SCANS,
  );

/** A scan takes minutes, so whoever comes back finds it, and what came of it. */
export function useLatestScan(projectId: string | undefined) {
  const cache = useQueryClient().getMutationCache();
  const scans = useMutationState({
    filters: { mutationKey: SCANS },
    select: ({ state }) => state as MutationState<Scanned, Error, string>,
  });
  return {
    scan: scans.findLast(({ variables }) => variables === projectId),
    forget: () => {
      for (const scan of cache.findAll({ mutationKey: SCANS })) {
        if (scan.state.status !== 'pending') cache.remove(scan);
      }
    },
  };
}
