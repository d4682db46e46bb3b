/** The automations of the hosted service. */

import { useMutation, useQueryClient } from '@tanstack/react-query';
import {
  socialAutomationRoutes as routes,
  socialMediaRoutes,
  socialPostRoutes,
} from '#common/api/social.ts';
import type { SocialAutomation } from '#common/social.ts';
import { MINUTE_MS } from '#common/times.ts';
import { callApi } from '#renderer/data/api/call.ts';
import {
  apiQuery,
  pollWhile,
  reload,
  useApiChange,
  useApiQuery,
} from '#renderer/data/api/hooks.ts';
import { getSocialAutomationRunState } from './run-state.ts';

const LOOK_AGAIN_MS = 5000;
const DELIVERY_MS = 4000;

const isRunning = (automation: SocialAutomation) =>
  getSocialAutomationRunState(automation).status === 'running';

export const useSocialAutomations = () =>
  useApiQuery(
    routes.listAutomations,
    {},
    {
      staleTime: MINUTE_MS / 2,
      refetchInterval: pollWhile(LOOK_AGAIN_MS, (automations) => automations.some(isRunning)),
    },
  );

export const useCreateSocialAutomation = () => useApiChange(routes.createAutomation, routes);
export const useUpdateSocialAutomation = () => useApiChange(routes.updateAutomation, routes);
export const useDeleteSocialAutomation = () => useApiChange(routes.deleteAutomation, routes);

/** Its card shows the run at once, and takes that back when it doesn't begin. */
export function useGenerateSocialAutomationPost() {
  const queryClient = useQueryClient();
  const { queryKey } = apiQuery(routes.listAutomations, {});
  return useMutation({
    mutationFn: ({ id, last_run_at }: SocialAutomation) =>
      callApi(routes.generatePost, { id, last_run_at }),
    onMutate: async ({ id }) => {
      await queryClient.cancelQueries({ queryKey });
      const before = queryClient.getQueryData(queryKey);
      const started = { last_run_at: new Date().toISOString(), last_error: null };
      queryClient.setQueryData(queryKey, (now) =>
        now?.map((one) => (one.id === id ? { ...one, ...started } : one)),
      );
      return before;
    },
    onError: (_error, _automation, before) => {
      if (before) queryClient.setQueryData(queryKey, before);
      // It may have begun all the same.
      void reload(queryClient, routes);
    },
    onSuccess: () => {
      void reload(queryClient, routes);
      setTimeout(
        () => void reload(queryClient, routes, socialPostRoutes, socialMediaRoutes),
        DELIVERY_MS,
      );
    },
  });
}
