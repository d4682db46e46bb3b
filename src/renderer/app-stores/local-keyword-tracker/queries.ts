/** The tracked keywords with their checks, and what changes them. */

import {
  keepPreviousData,
  useInfiniteQuery,
  useMutation,
  useQuery,
  useQueryClient,
} from '@tanstack/react-query';
import type { KeywordRankPage } from '#bridge/keyword-tracker.ts';
import { sumOf } from '#common/figures.ts';
import { desktop } from '#renderer/data/bridge.ts';

const KEY = ['keyword-ranks'];

/** Each check is stored as it ends. */
const POLL_MS = 2000;

export function useKeywordRanks(search: string, sort: NonNullable<KeywordRankPage['sort']>) {
  const isUsual = sort.key === 'added' && sort.isDescending;
  return useInfiniteQuery({
    queryKey: [...KEY, { search, sort }],
    queryFn: async ({ pageParam: offset }) => {
      const asked = { search, offset, ...(!isUsual && { sort }) };
      return { ...(await desktop().getKeywordRankData(asked)), search };
    },
    placeholderData: keepPreviousData,
    initialPageParam: 0,
    getNextPageParam: ({ rowCount }, pages) => {
      const loaded = sumOf(pages.map(({ rows }) => rows.length));
      return loaded < rowCount ? loaded : undefined;
    },
    select: ({ pages }) => pages[0] && { ...pages[0], rows: pages.flatMap(({ rows }) => rows) },
    refetchInterval: ({ state }) => (state.data?.pages[0]?.refresh ? POLL_MS : false),
  });
}

export const useTrackedKeyword = (id: string) =>
  useQuery({ queryKey: [...KEY, id], queryFn: () => desktop().getTrackedKeyword(id) });

function useChange<Input, Result>(change: (input: Input) => Promise<Result>) {
  const queryClient = useQueryClient();
  const readAgain = () => queryClient.invalidateQueries({ queryKey: KEY });
  return useMutation({
    mutationFn: (input: Input) => {
      const changing = change(input);
      // A refresh of many keywords shows how far it has come.
      readAgain();
      return changing;
    },
    onSettled: readAgain,
  });
}

export const useAddKeyword = () =>
  useChange((keyword: Parameters<ReturnType<typeof desktop>['addTrackedKeyword']>[0]) =>
    desktop().addTrackedKeyword(keyword),
  );

export const useRemoveKeyword = () => useChange((id: string) => desktop().removeTrackedKeyword(id));

export const useRefreshAll = () => useChange(() => desktop().refreshKeywordRanks());

export const useRefreshOne = () => useChange((id: string) => desktop().refreshTrackedKeyword(id));
