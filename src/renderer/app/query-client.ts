import { QueryClient } from '@tanstack/react-query';
import { fieldsOf } from '#common/loose-values.ts';
import { MINUTE_MS } from '#common/times.ts';

const MAX_RETRIES = 3;

/** A database on this machine has waited its turn already: its failure is told at once. */
const mayPass = (error: Error) => fieldsOf(error).code !== 'LOCAL_ERROR';

export function makeQueryClient(): QueryClient {
  return new QueryClient({
    defaultOptions: {
      queries: {
        staleTime: 5 * MINUTE_MS,
        gcTime: 30 * MINUTE_MS,
        refetchOnWindowFocus: false,
        retry: (failures, error) => failures < MAX_RETRIES && mayPass(error),
        // Most data lie on this machine, so an absent network is no reason to wait for it.
        networkMode: 'always',
      },
      mutations: { networkMode: 'always' },
    },
  });
}

let shared: QueryClient | null = null;

export function getQueryClient(): QueryClient {
  shared ??= makeQueryClient();
  return shared;
}
