/** What the ASO tab reads: the lists of the account's database, and what the stores show. */

import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import type { StorePlatform } from '#common/store-platform.ts';
import {
  getAppKeywords,
  getKeywordRanks,
  getKeywordTrends,
} from '#renderer/data/hosted-api/store-data.ts';
import { getCompetitors } from '../competitors/watch-list.ts';
import { getStoredKeywordRankings, getTrackedKeywords } from '../keyword-store.ts';

const ASO_KEY = ['aso'];

/** Each search of the store takes seconds. */
const POLL_MS = 4000;

type ListsOf = {
  userId: string;
  /** Whose competitors are watched. */
  appId: string;
  /** Whose rankings are shown. */
  targetId: string;
  buildIds: readonly string[];
  country: string;
};

/** All that stands on the tab, or nothing: a part of it would mislead. */
export function useKeywordLists(of: ListsOf, isDiscovering: boolean) {
  const { userId, appId, targetId, buildIds, country } = of;
  return useQuery({
    queryKey: [...ASO_KEY, 'lists', of],
    queryFn: async () => {
      const [rankings, tracked, competitors] = await Promise.all([
        getStoredKeywordRankings(targetId, country),
        getTrackedKeywords(userId, buildIds),
        getCompetitors(userId, appId),
      ]);
      return { rankings, tracked, competitors };
    },
    // Other tabs, the co-founder and each day's search change them too.
    staleTime: 0,
    refetchInterval: isDiscovering ? POLL_MS : false,
  });
}

/** A change is done only when the tab shows it. */
export function useKeywordChange<Input>(change: (input: Input) => Promise<unknown>) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: change,
    onSuccess: () => queryClient.invalidateQueries({ queryKey: [...ASO_KEY, 'lists'] }),
  });
}

const ideasKey = (storeAppId: string, country: string) => [
  ...ASO_KEY,
  'ideas',
  storeAppId,
  country,
];

/** The terms that were tried for an app, and how far a search for more has come. */
export const useKeywordIdeas = (storeAppId: string, country: string) =>
  useQuery({
    queryKey: ideasKey(storeAppId, country),
    queryFn: () => getAppKeywords(storeAppId, country),
    staleTime: 0,
    enabled: storeAppId !== '',
    retry: false,
    refetchInterval: ({ state }) => (state.data?.discovering ? POLL_MS : false),
  });

export function useDiscoverKeywords(storeAppId: string, country: string) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: () => getAppKeywords(storeAppId, country, true),
    onSuccess: (ideas) => queryClient.setQueryData(ideasKey(storeAppId, country), ideas),
  });
}

type Searched = { keyword: string; platform: StorePlatform; country: string };

const TREND_DAYS = 30;

/** The store allows so many searches: with many keywords some answers come later. */
export const useKeywordTrend = (storeAppId: string, { keyword, platform, country }: Searched) =>
  useQuery({
    queryKey: [...ASO_KEY, 'trend', storeAppId, keyword, platform, country],
    queryFn: () => getKeywordTrends(storeAppId, keyword, platform, country, TREND_DAYS),
    enabled: storeAppId !== '',
    retry: false,
    staleTime: Number.POSITIVE_INFINITY,
    refetchInterval: ({ state }) => (state.data?.isChecking ? POLL_MS : false),
  });

export const useRankedApps = ({ keyword, platform, country }: Searched) =>
  useQuery({
    queryKey: [...ASO_KEY, 'ranked apps', keyword, platform, country],
    queryFn: () => getKeywordRanks(keyword, platform, country),
    retry: false,
  });
