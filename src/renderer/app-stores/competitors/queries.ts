/** What the competitors tab reads and changes. */

import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import type { StorePlatform } from '#common/store-platform.ts';
import { HOUR_MS } from '#common/times.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { getSimilarApps } from '#renderer/data/hosted-api/store-data.ts';
import { paced } from '#renderer/data/paced.ts';
import { getTimeline } from '../timeline-events.ts';
import { similarAppsOf } from './similar-apps.ts';
import { getCompetitors } from './watch-list.ts';

const COMPETITORS_KEY = ['competitors'];

type WatchListOf = { userId: string; appId: string };

/** Store pages are read in the background, also while another page shows. */
const ALWAYS_STALE = { staleTime: 0 };

export const useCompetitors = ({ userId, appId }: WatchListOf) =>
  useQuery({
    queryKey: [...COMPETITORS_KEY, 'list', userId, appId],
    queryFn: () => getCompetitors(userId, appId),
    ...ALWAYS_STALE,
  });

export const useCompetitorTimeline = ({ userId, appId }: WatchListOf) =>
  useQuery({
    queryKey: [...COMPETITORS_KEY, 'timeline', userId, appId],
    queryFn: () => getTimeline('competitor_timeline_events', userId, appId),
    ...ALWAYS_STALE,
  });

/** A change is done only when list and timeline show it. */
export function useWatchListChange<Input>(change: (input: Input) => Promise<unknown>) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: change,
    onSuccess: () => queryClient.invalidateQueries({ queryKey: COMPETITORS_KEY }),
  });
}

/** Store pages are read in the background: at the end of each such job there may be news. */
export function useNewsOfScans(): void {
  const queryClient = useQueryClient();
  useEffect(() => {
    const readAgain = paced(
      () => void queryClient.invalidateQueries({ queryKey: COMPETITORS_KEY }),
    );
    return desktop().onCofounderLocalJob(({ status }) => {
      if (status === 'completed' || status === 'failed') readAgain();
    });
  }, [queryClient]);
}

type InStore = { platform: StorePlatform; country: string };

export const useSimilarApps = (storeAppId: string, { platform, country }: InStore) =>
  useQuery({
    queryKey: ['similar-apps', storeAppId, platform, country],
    queryFn: async () => similarAppsOf(await getSimilarApps(storeAppId, platform, country)),
    enabled: storeAppId !== '',
    retry: false,
    staleTime: HOUR_MS,
  });
