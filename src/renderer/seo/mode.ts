/**
 * Which side answers: the hosted service, or the engine on this machine that works with the owner's own
 * DataForSEO account. Each keeps its own projects.
 */

import { type QueryClient, useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { seoRoutes } from '#common/api/seo.ts';
import type { DataMode } from '#common/providers.ts';
import { keysOf } from '#renderer/data/api/hooks.ts';
import { desktop, hostedService } from '#renderer/data/bridge.ts';
import { getAccessToken } from '#renderer/data/session.ts';

const ROUTE = { provider: 'dataforseo', capability: 'seo' } as const;

/** So soon a choice made in the settings is noticed here. */
const MODE_TTL_MS = 5000;

const MODE_KEY = ['seo-mode'];

/** Nothing of the other side stays in sight. */
const forgetProjects = (queryClient: QueryClient) =>
  Promise.all(keysOf(seoRoutes).map((queryKey) => queryClient.resetQueries({ queryKey })));

export const useSeoMode = () =>
  useQuery({
    queryKey: MODE_KEY,
    queryFn: async ({ client }): Promise<DataMode> => {
      const isLocal = await desktop().getRoutingMode(ROUTE.provider, ROUTE.capability);
      const mode = isLocal === 'local' ? 'local' : 'cloud';
      const before = client.getQueryData<DataMode>(MODE_KEY);
      // It was changed among the settings: the projects on screen are those of the other side.
      if (before && before !== mode) void forgetProjects(client);
      return mode;
    },
    staleTime: MODE_TTL_MS,
  });

/** For what differs between the sides; the hosted service's until the choice is known. */
export function useIsLocalSeo(): boolean {
  const { data } = useSeoMode();
  return hostedService().isLocal || data === 'local';
}

export function useSetSeoMode() {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: async (mode: DataMode) => {
      const accessToken = (await getAccessToken()) ?? undefined;
      await desktop().setRoutingPreference({ ...ROUTE, mode, accessToken });
      return mode;
    },
    onSuccess: (mode) => {
      queryClient.setQueryData(MODE_KEY, mode);
      return forgetProjects(queryClient);
    },
  });
}
