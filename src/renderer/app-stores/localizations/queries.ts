/** What the localizations tab reads and changes, here and in the App Store. */

import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { ApiError } from '#renderer/data/api/error.ts';
import { callOrvantaApi } from '#renderer/data/hosted-api/calls.ts';
import { listLocalizations } from './store.ts';

const rowsKey = (rowId: string) => ['localizations', rowId, 'rows'];

export const useLocalizations = (rowId: string) =>
  // The co-founder writes some too.
  useQuery({ queryKey: rowsKey(rowId), queryFn: () => listLocalizations(rowId), staleTime: 0 });

const callStore = <Answer>(what: 'pull' | 'publish', body: object) =>
  callOrvantaApi<Answer>('POST', `/connect/localizations/${what}`, body, 'api');

type LiveTexts = {
  locale: string;
  title: string | null;
  subtitle: string | null;
  description: string | null;
  keywords: string | null;
  promotionalText: string | null;
  whatsNew: string | null;
};

/** Reading them also brings the rows up to date. */
export function useLiveTexts(rowId: string, isInStore: boolean) {
  const queryClient = useQueryClient();
  return useQuery({
    queryKey: ['localizations', rowId, 'live'],
    queryFn: async () => {
      const answer = await callStore<{ localizations: LiveTexts[] }>('pull', { userAppId: rowId });
      await queryClient.invalidateQueries({ queryKey: rowsKey(rowId) });
      return answer.localizations;
    },
    enabled: isInStore,
    retry: false,
  });
}

export const isNotConnected = (error: Error | null): boolean =>
  error instanceof ApiError && error.code === 'STORE_NOT_CONNECTED';

/** Answers what the owner should know of it. */
export async function sendToStore(userAppId: string, locale: string): Promise<string> {
  const { detail } = await callStore<{ detail?: string }>('publish', { userAppId, locale });
  return detail ?? 'App Store Connect has the texts.';
}

/** A change is done only when the tab shows it. */
export function useLocalizationChange<Input, Answer>(
  rowId: string,
  change: (input: Input) => Promise<Answer>,
) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: change,
    onSettled: () => queryClient.invalidateQueries({ queryKey: rowsKey(rowId) }),
  });
}
