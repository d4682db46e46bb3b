/** Reads and changes of whatever an API answers. */

import {
  type Query,
  type QueryClient,
  type QueryKey,
  queryOptions,
  skipToken,
  type UseQueryOptions,
  useMutation,
  useQuery,
  useQueryClient,
} from '@tanstack/react-query';
import type { Route, SomeRoute } from '#common/api/route.ts';
import { callApi } from './call.ts';
import { mayPass } from './error.ts';

type QueryOptions<Reply, Shown> = Pick<
  UseQueryOptions<Reply, Error, Shown>,
  | 'select'
  | 'staleTime'
  | 'gcTime'
  | 'placeholderData'
  | 'refetchInterval'
  | 'refetchOnReconnect'
  | 'refetchOnWindowFocus'
> & {
  /** After a failure that may pass by itself. */
  retries?: number;
};

/** All replies of a route are cached under it, each with its input; a change is found by it, too. */
export const apiKey = ({ apiBase, path }: SomeRoute): QueryKey => [apiBase, path];

/** For those who need more than `useApiQuery`; null waits. */
export const apiQuery = <Input extends object, Reply, Shown = Reply>(
  route: Route<Input, Reply>,
  input: NoInfer<Input> | null,
  { retries = 3, ...options }: QueryOptions<Reply, Shown> = {},
) =>
  queryOptions<Reply, Error, Shown>({
    queryKey: [...apiKey(route), input],
    queryFn: input === null ? skipToken : () => callApi(route, input),
    retry: (failures, error) => failures < retries && mayPass(error),
    ...options,
  });

/** Null waits until the input is known. */
export const useApiQuery = <Input extends object, Reply, Shown = Reply>(
  route: Route<Input, Reply>,
  input: NoInfer<Input> | null,
  options: QueryOptions<Reply, Shown> = {},
) => useQuery(apiQuery<Input, Reply, Shown>(route, input, options));

/** Asks again and again while the last answer shows work under way. */
export const pollWhile =
  <Reply>(everyMs: number, isBusy: (reply: Reply) => boolean) =>
  ({ state: { data } }: Pick<Query<Reply>, 'state'>): number | false =>
    data !== undefined && isBusy(data) ? everyMs : false;

const AFTER_FAILURE_MS = 30_000;

/** For what is on the screen or at work all the time: nobody opens it anew after a failure. */
export const afterFailure = ({ state }: Pick<Query, 'state'>): number | false =>
  state.status === 'error' && AFTER_FAILURE_MS;

/** A read, all reads of an area, or what else is cached under a key. */
export type Outdated = SomeRoute | Readonly<Record<string, SomeRoute>> | QueryKey;

export async function reload(queryClient: QueryClient, ...outdated: Outdated[]): Promise<void> {
  const keys = outdated.flatMap(keysOf);
  await Promise.all(keys.map((queryKey) => queryClient.invalidateQueries({ queryKey })));
}

export function keysOf(outdated: Outdated): QueryKey[] {
  if (isKey(outdated)) return [outdated];
  if (isRoute(outdated)) return [apiKey(outdated)];
  return Object.values(outdated)
    .filter(({ method }) => method === 'GET')
    .map(apiKey);
}

const isKey = (outdated: Outdated): outdated is QueryKey => Array.isArray(outdated);
const isRoute = (outdated: object): outdated is SomeRoute => 'apiBase' in outdated;

/**
 * After a success all that it has `outdated` loads again. It is done when the first of these has: what
 * moved doesn't jump back meanwhile.
 */
export function useApiChange<Input extends object, Reply>(
  route: Route<Input, Reply>,
  ...outdated: Outdated[]
): Change<Input, Reply>;
export function useApiChange<Input, Reply>(
  run: (input: Input) => Promise<Reply>,
  ...outdated: Outdated[]
): Change<Input, Reply>;
export function useApiChange<Input extends object, Reply>(
  change: Route<Input, Reply> | ((input: Input) => Promise<Reply>),
  ...outdated: Outdated[]
): Change<Input, Reply> {
  const queryClient = useQueryClient();
  const isRun = typeof change === 'function';
  return useMutation({
    // Others find it there, such as a page that was left and is opened again.
    mutationKey: isRun ? undefined : apiKey(change),
    mutationFn: isRun ? change : (input: Input) => callApi(change, input),
    onSuccess: async () => {
      const [shown] = outdated.map((one) => reload(queryClient, one));
      await shown;
    },
  });
}

type Change<Input, Reply> = ReturnType<typeof useMutation<Reply, Error, Input>>;
