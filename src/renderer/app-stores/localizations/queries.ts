/** What the localizations tab reads and changes, here and in the App Store. */

import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { type SentTexts, type StoreTexts, storeTextRoutes } from '#common/api/store-texts.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { isRefusal } from '#renderer/data/api/error.ts';
import { listLocalizations, type StorePage } from './store.ts';

const rowsKey = (rowId: string) => ['localizations', rowId, 'rows'];

export const useLocalizations = (rowId: string) =>
  // The co-founder writes some too.
  useQuery({ queryKey: rowsKey(rowId), queryFn: () => listLocalizations(rowId), staleTime: 0 });

const TEXTS = [
  'title',
  'subtitle',
  'description',
  'keywords',
  'promotionalText',
  'whatsNew',
] as const satisfies (keyof SentTexts)[];

function storePages({
  localizations: live,
  latest = live,
  nextVersion = null,
  nextStep,
}: StoreTexts) {
  const pages = latest.map((page): StorePage => {
    const shown = live.find(({ locale }) => locale === page.locale);
    const { promotionalText: promotional_text, whatsNew: whats_new, ...texts } = page;
    const isWaiting = TEXTS.some((name) => page[name] && page[name] !== shown?.[name]);
    return { ...texts, promotional_text, whats_new, isWaiting };
  });
  return { pages, nextVersion, nextStep: nextStep ?? 'submit it in App Store Connect' };
}

/** Reading them also brings the rows up to date. */
export function useStorePages(rowId: string, isInStore: boolean) {
  const queryClient = useQueryClient();
  return useQuery({
    queryKey: ['localizations', rowId, 'store'],
    queryFn: async () => {
      const answer = await callApi(storeTextRoutes.pullTexts, { userAppId: rowId });
      // A first list that is still on its way was read before.
      await queryClient.cancelQueries({ queryKey: rowsKey(rowId) });
      await queryClient.invalidateQueries({ queryKey: rowsKey(rowId) });
      return storePages(answer);
    },
    enabled: isInStore,
    retry: false,
  });
}

export const isNotConnected = (error: Error | null): boolean =>
  isRefusal(error, 'STORE_NOT_CONNECTED');

/** Answers what the owner should know of it. */
export async function sendToStore(userAppId: string, locale: string): Promise<string> {
  const { detail } = await callApi(storeTextRoutes.publishTexts, { userAppId, locale });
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
