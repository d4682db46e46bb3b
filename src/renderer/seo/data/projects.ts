/** The websites and apps that are watched, and how visible each is. */

import {
  type MutationState,
  useIsMutating,
  useMutationState,
  useQuery,
  useQueryClient,
} from '@tanstack/react-query';
import type { InputOf, ReplyOf } from '#common/api/route.ts';
import { seoProjectRoutes as routes } from '#common/api/seo.ts';
import { MOVER_DAYS, type NewSeoProject, type SeoBootstrap } from '#common/seo.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { apiKey, useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';
import { ALL_SEO, KEPT_FRESH } from './outdated.ts';

export const useSeoProjects = () =>
  useApiQuery(routes.listProjects, {}, { ...KEPT_FRESH, select: ({ projects }) => projects });

export const useSeoStats = (id: string, days = 30) =>
  useApiQuery(routes.getStats, { id, days }, { ...KEPT_FRESH, select: ({ stats }) => stats });

/** What every list of moved keywords asks for. */
export const MOVERS = { days: MOVER_DAYS, limit: 6 };

const importKey = (projectId: string) => ['seo-import', projectId];

/** The keywords for which the website already ranks come along. */
export function useCreateSeoProject() {
  const queryClient = useQueryClient();
  return useApiChange(
    async (wanted: NewSeoProject) => {
      const reply = await callApi(routes.createProject, { bootstrap: true, ...wanted });
      queryClient.setQueryData(importKey(reply.project.id), reply.bootstrap);
      return reply;
    },
    ...ALL_SEO,
  );
}

/** Brings those keywords once more. */
export const useBootstrapSeoProject = () => useApiChange(routes.bootstrapProject, ...ALL_SEO);

type OfProject = { id: string };

/** One is paid for and under way, wherever it was started. */
export const useIsImporting = (projectId: string): boolean =>
  useIsMutating({
    mutationKey: apiKey(routes.bootstrapProject),
    predicate: ({ state }) => (state.variables as OfProject | undefined)?.id === projectId,
  }) > 0;

/** What came of the import with which the project began. */
export const useFirstImport = (projectId: string) =>
  useQuery<SeoBootstrap | null>({ queryKey: importKey(projectId), enabled: false }).data;

export const useUpdateSeoProject = () => useApiChange(routes.updateProject, ...ALL_SEO);
export const useDeleteSeoProject = () => useApiChange(routes.deleteProject, ...ALL_SEO);

type Scan = typeof routes.scanProject;

export const useSeoManualScan = () => useApiChange(routes.scanProject, ...ALL_SEO);

/** A scan takes minutes, so whoever comes back finds it, and what came of it. */
export function useLatestScan(projectId: string | undefined) {
  const cache = useQueryClient().getMutationCache();
  const mutationKey = apiKey(routes.scanProject);
  const scans = useMutationState({
    filters: { mutationKey },
    select: ({ state }) => state as MutationState<ReplyOf<Scan>, Error, InputOf<Scan>>,
  });
  return {
    scan: scans.findLast(({ variables }) => variables?.id === projectId),
    forget: () => {
      for (const scan of cache.findAll({ mutationKey })) {
        if (scan.state.status !== 'pending') cache.remove(scan);
      }
    },
  };
}
