/** What all queries and changes of the co-founder's records have in common. */

import {
  type QueryKey,
  type UseQueryOptions,
  useMutation,
  useQuery,
  useQueryClient,
} from '@tanstack/react-query';
import type { Route } from '#common/api/route.ts';
import { mayPass } from '#renderer/data/api/error.ts';
import { callCofounder } from './calls.ts';

type QueryOptions<Reply> = Pick<
  UseQueryOptions<Reply>,
  'enabled' | 'staleTime' | 'gcTime' | 'placeholderData' | 'refetchInterval' | 'refetchOnReconnect'
> & {
  /** After a failure that may pass by itself. */
  retries?: number;
};

/** Under which key an answer is cached: in a family that changes can name as a whole. */
export const queryKeyOf = <Input extends object>(
  family: QueryKey,
  { path }: Route<Input, unknown>,
  input: Input,
): QueryKey => [...family, path, input];

export function useCofounderQuery<Input extends object, Reply>(
  family: QueryKey,
  route: Route<Input, Reply>,
  input: Input,
  { retries = 3, ...options }: QueryOptions<Reply> = {},
) {
  return useQuery<Reply>({
    queryKey: queryKeyOf(family, route, input),
    queryFn: () => callCofounder(route)(input),
    retry: (failures, error) => failures < retries && mayPass(error),
    ...options,
  });
}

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

/** The same, but done only when the first family has loaded: what moved doesn't jump back meanwhile. */
export function useShownChange<Input, Reply>(
  send: (input: Input) => Promise<Reply>,
  shown: QueryKey,
  ...changed: QueryKey[]
) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: send,
    onSuccess: async () => {
      for (const queryKey of changed) void queryClient.invalidateQueries({ queryKey });
      await queryClient.invalidateQueries({ queryKey: shown });
    },
  });
}
