/** Where the co-founder runs, as the main process knows and changes it. */

import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { create } from 'zustand';
import type { CofounderRuntimeStatus, CofounderRuntimeUpdate } from '#bridge/cofounder.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { getAccessToken } from '#renderer/data/session.ts';
import { COFOUNDER_ANSWERS } from '../data/everything.ts';

export const RUNTIME_KEY = ['cofounder-runtime'];

/** Nobody tells when a worker has started or stopped. */
function askAgainAfter(status: CofounderRuntimeStatus | undefined): number | false {
  if (status?.mode !== 'local') return false;
  return status.running ? 5_000 : 500;
}

/** `isWatched` keeps the answer up to date while the worker starts, runs and stops. */
export const useCofounderRuntime = ({ isWatched = false } = {}) =>
  useQuery({
    queryKey: RUNTIME_KEY,
    queryFn: () => desktop().getCofounderRuntimeStatus(),
    staleTime: 0,
    refetchInterval: ({ state }) => isWatched && askAgainAfter(state.data),
  });

/** Counts the databases that were chosen or begun anew: each starts without owner and apps. */
export const useDatabaseCount = create<{ count: number }>()(() => ({ count: 0 }));

export function useUpdateCofounderRuntime() {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: (update: CofounderRuntimeUpdate) => desktop().cofounderRuntimeUpdate(update),
    onSuccess: (status, { mode, storage, postgresUrl }) => {
      queryClient.setQueryData(RUNTIME_KEY, status);
      if (postgresUrl) useDatabaseCount.setState(({ count }) => ({ count: count + 1 }));
      // Another co-founder has a history of its own, so nothing of the former one may stay.
      const reload = mode || storage || postgresUrl ? 'resetQueries' : 'invalidateQueries';
      void queryClient[reload](COFOUNDER_ANSWERS);
    },
  });
}

export function useRenewCofounder() {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: () => desktop().cofounderRuntimeRenew(),
    onSuccess: (status) => {
      queryClient.setQueryData(RUNTIME_KEY, status);
      useDatabaseCount.setState(({ count }) => ({ count: count + 1 }));
      void queryClient.resetQueries(COFOUNDER_ANSWERS);
    },
  });
}

export function useImportLocalCofounderData() {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: async () => {
      const accessToken = await getAccessToken();
      if (!accessToken) throw new Error('Sign in required.');
      return desktop().cofounderRuntimeImport(accessToken);
    },
    onSuccess: () => {
      for (const outdated of [{ queryKey: RUNTIME_KEY }, COFOUNDER_ANSWERS]) {
        void queryClient.invalidateQueries(outdated);
      }
    },
  });
}
