/** What all queries and changes of the co-founder's records have in common. */

import {
  type Query,
  type QueryKey,
  type UseQueryOptions,
  type UseQueryResult,
  useMutation,
  useQuery,
  useQueryClient,
} from '@tanstack/react-query';
import { useState } from 'react';
import { apiGet, CofounderApiError, isWorkerDown } from './calls.ts';

/** Parameters that are absent, empty or false are left out. */
export function withParameters(
  path: string,
  parameters: Readonly<Record<string, string | number | boolean | null | undefined>>,
): string {
  const given = Object.entries(parameters).filter(([, value]) => value || value === 0);
  return `${path}?${new URLSearchParams(given.map(([name, value]) => [name, String(value)]))}`;
}

type QueryOptions<Reply> = Pick<
  UseQueryOptions<Reply>,
  'enabled' | 'staleTime' | 'placeholderData' | 'refetchInterval' | 'refetchOnReconnect'
> & {
  /** After a failure that may pass by itself. */
  retries?: number;
};

export function useCofounderQuery<Reply>(
  queryKey: QueryKey,
  path: string,
  { retries = 3, ...options }: QueryOptions<Reply> = {},
) {
  return useQuery<Reply>({
    queryKey,
    queryFn: () => apiGet<Reply>(path),
    retry: (failures, error) => failures < retries && mayPass(error),
    ...options,
  });
}

/**
 * Why there are no data. While they are asked for again the reason stands, so that a page doesn't change
 * to and fro between its failure and its loading.
 */
export function useLoadError({
  data,
  error,
  errorUpdateCount,
}: Pick<UseQueryResult, 'data' | 'error' | 'errorUpdateCount'>): Error | null {
  const [latest, setLatest] = useState(error);
  if (error && error !== latest) setLatest(error);
  return data === undefined && errorUpdateCount > 0 ? (error ?? latest) : null;
}

const NOT_IMPLEMENTED = 501;

/**
 * Whoever asks again for something wrong or missing gets the same refusal, only later. A co-founder on
 * this machine that doesn't start would try in vain as well, for seconds each time.
 */
function mayPass(error: Error): boolean {
  if (isWorkerDown(error)) return false;
  if (!(error instanceof CofounderApiError)) return true;
  return error.status >= 500 && error.status !== NOT_IMPLEMENTED;
}

/** Asks again and again while the last answer shows work under way. */
export const pollWhile =
  <Reply>(everyMs: number, isBusy: (reply: Reply) => boolean) =>
  ({ state: { data } }: Pick<Query<Reply>, 'state'>): number | false =>
    data !== undefined && isBusy(data) ? everyMs : false;

/** After a success every family of records that it has `changed` loads again. */
export function useCofounderChange<Input, Reply>(
  send: (input: Input) => Promise<Reply>,
  ...changed: QueryKey[]
) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: send,
    onSuccess: () => {
      for (const queryKey of changed) void queryClient.invalidateQueries({ queryKey });
    },
  });
}
