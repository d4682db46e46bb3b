import { QueryClient } from '@tanstack/react-query';
import { MINUTE_MS } from '#common/times.ts';
import { mayPass } from '#renderer/data/api/error.ts';

const MAX_RETRIES = 3;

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
