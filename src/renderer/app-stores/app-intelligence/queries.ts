/** What the intelligence pages read and change. */

import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import {
  type ExplorerVisit,
  getAppExplorerHistory,
  getReport,
  getReports,
  recordAppExplorerHistory,
} from '#renderer/data/hosted-api/reports.ts';
import {
  getAppIntelligence,
  getAppKeywords,
  getAppMetadata,
  getCountryRankings,
} from '#renderer/data/hosted-api/store-data.ts';

const HISTORY_KEY = ['explorer-history'];
const REPORTS_KEY = ['saved-reports'];
const POLL_MS = 4000;

export const useExplorerHistory = (userId: string) =>
  useQuery({
    queryKey: [...HISTORY_KEY, userId],
    queryFn: () => getAppExplorerHistory(userId),
  });

export const useSavedReports = (userId: string) =>
  useQuery({
    queryKey: [...REPORTS_KEY, userId],
    queryFn: () => getReports(userId),
    // The audits of new apps come by themselves.
    staleTime: 0,
  });

export const useSavedReport = (id: string) =>
  useQuery({ queryKey: ['saved-report', id], queryFn: () => getReport(id) });

/** Done only when the lists show the change. */
function useListChange<Input>(key: readonly string[], change: (input: Input) => Promise<unknown>) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: change,
    onSuccess: () => queryClient.invalidateQueries({ queryKey: key }),
  });
}

export const useHistoryChange = <Input>(change: (input: Input) => Promise<unknown>) =>
  useListChange(HISTORY_KEY, change);

export const useReportChange = <Input>(change: (input: Input) => Promise<unknown>) =>
  useListChange(REPORTS_KEY, change);

/** Once for each storefront in which the app is looked at; null until there is something to record. */
export function useRecordedVisit(visit: (ExplorerVisit & { country: string }) | null): void {
  const { mutate } = useHistoryChange(recordAppExplorerHistory);
  const lastKey = useRef('');
  const key = visit && `${visit.appId}:${visit.country}`;
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is new about the same app is no new visit
  useEffect(() => {
    if (!visit || !key || key === lastKey.current) return;
    lastKey.current = key;
    mutate(visit);
  }, [key]);
}

const keyOf = (what: string, appId: string, country: string) => [
  'app-intelligence',
  what,
  appId,
  country,
];

/** Some storefronts answer much later than others. */
function sayWhatHelps(error: Error & { code?: string }): never {
  if (error.code !== 'TIMEOUT') throw error;
  throw new Error('App Intelligence timed out — try again or pick another storefront.');
}

/** The store's page alone is enough; what else is known fills its gaps. */
export const useAppIntelligence = (appId: string, country: string) =>
  useQuery({
    queryKey: keyOf('listing', appId, country),
    queryFn: async () => {
      const [intelligence, metadata] = await Promise.all([
        getAppIntelligence(appId, country).catch(sayWhatHelps),
        getAppMetadata(appId, country).catch(() => null),
      ]);
      return { intelligence, metadata };
    },
    retry: false,
  });

/** More keywords are looked for the first time. */
export const useAppKeywords = (appId: string, country: string) =>
  useQuery({
    queryKey: keyOf('keywords', appId, country),
    queryFn: ({ client, queryKey }) =>
      getAppKeywords(appId, country, client.getQueryData(queryKey) === undefined),
    retry: false,
    refetchInterval: ({ state }) => (state.data?.discovering ? POLL_MS : false),
  });

/** Of all countries, whichever storefront is open. */
export const useChartRanks = (appId: string) =>
  useQuery({
    queryKey: ['country-rankings', appId, 'top-free'],
    queryFn: () => getCountryRankings(appId),
    retry: false,
  });
