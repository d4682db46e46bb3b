/** The automations of the hosted service. */

import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import type { NewSocialAutomation, SocialAutomation } from '#bridge/social.ts';
import { callSocial } from '../api/calls.ts';
import { getSocialAutomationRunState } from './run-state.ts';

const KEY = ['social-automations'];
const LOOK_AGAIN_MS = 5000;
const DELIVERY_MS = 4000;

const isRunning = (automation: SocialAutomation) =>
  getSocialAutomationRunState(automation).status === 'running';

export const useSocialAutomations = (enabled = true) =>
  useQuery({
    queryKey: KEY,
    queryFn: () => callSocial<SocialAutomation[]>('GET', '/automations'),
    enabled,
    staleTime: 30_000,
    refetchInterval: ({ state }) => (state.data?.some(isRunning) ?? false) && LOOK_AGAIN_MS,
  });

function useAutomationChange<Input>(change: (input: Input) => Promise<unknown>) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: change,
    onSuccess: () => void queryClient.invalidateQueries({ queryKey: KEY }),
  });
}

const pathOf = (id: string) => `/automations/${encodeURIComponent(id)}`;

export const useCreateSocialAutomation = () =>
  useAutomationChange((automation: NewSocialAutomation) =>
    callSocial('POST', '/automations', automation),
  );

export const useUpdateSocialAutomation = () =>
  useAutomationChange(({ id, ...changes }: { id: string; status: 'active' | 'paused' }) =>
    callSocial('PATCH', pathOf(id), changes),
  );

export const useDeleteSocialAutomation = () =>
  useAutomationChange((id: string) => callSocial('DELETE', pathOf(id)));

/** Its card shows the run at once, and takes that back when it doesn't begin. */
export function useGenerateSocialAutomationPost() {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: (id: string) => callSocial('POST', `${pathOf(id)}/generate`),
    onMutate: async (id) => {
      await queryClient.cancelQueries({ queryKey: KEY });
      const before = queryClient.getQueryData<SocialAutomation[]>(KEY);
      const started = { last_run_at: new Date().toISOString(), last_error: null };
      queryClient.setQueryData<SocialAutomation[]>(KEY, (now) =>
        now?.map((one) => (one.id === id ? { ...one, ...started } : one)),
      );
      return before;
    },
    onError: (_error, _id, before) => {
      if (before) queryClient.setQueryData(KEY, before);
    },
    onSuccess: () => {
      void queryClient.invalidateQueries({ queryKey: KEY });
      setTimeout(() => {
        for (const family of ['social-automations', 'social-posts', 'social-media-library']) {
          void queryClient.invalidateQueries({ queryKey: [family] });
        }
      }, DELIVERY_MS);
    },
  });
}
