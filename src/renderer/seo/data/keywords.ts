/** Tracked keywords, and the search for new ones. */

import { keepPreviousData, useQuery, useQueryClient } from '@tanstack/react-query';
import type { SeoKeywordMetrics, SeoReplies } from '#bridge/seo.ts';
import { withQuery } from '#renderer/data/orvanta-client.ts';
import { call } from '../request-routing.ts';
import { useSeoChange } from './change.ts';
import { KEPT_FRESH, type KeywordFilter, seoKeys } from './keys.ts';
import { useLatestScan } from './projects.ts';

type Keywords =
  SeoReplies['GET /keywords?project&band&sort&direction&search&tag&active&limit&offset'];

/** A scan writes one position after the other. */
const SCANNING_POLL_MS = 3000;

export function useSeoKeywords(filter: KeywordFilter) {
  const isScanning = useLatestScan(filter.project).scan?.status === 'pending';
  return useQuery({
    queryKey: [...seoKeys.keywords(), filter],
    queryFn: () => call<Keywords>('GET', withQuery('/keywords', filter)),
    ...KEPT_FRESH,
    refetchInterval: isScanning ? SCANNING_POLL_MS : false,
    placeholderData: keepPreviousData,
  });
}

/** The newest check first. */
export const useSeoKeywordHistory = (id: string, days = 90) =>
  useQuery({
    queryKey: [...seoKeys.keywordHistory(id), days],
    queryFn: async () => {
      const path = withQuery(`/keywords/${id}/history`, { days });
      return (await call<SeoReplies['GET /keywords/:id/history?days']>('GET', path)).history;
    },
    staleTime: 60_000,
  });

type NewKeywords = { projectId: string; keywords: readonly string[]; tags?: readonly string[] };

export const useAddSeoKeywords = () =>
  useSeoChange((added: NewKeywords) =>
    call<SeoReplies['POST /keywords']>('POST', '/keywords', added),
  );

/** The hosted service watches them as a group of their own. */
export const useTrackSeedKeywords = () =>
  useSeoChange((tracked: NewKeywords) => call('POST', '/keywords/seed/track', tracked));

export const useLiveCheck = () =>
  useSeoChange(
    (id: string) =>
      call<SeoReplies['POST /keywords/:id/live-check']>('POST', `/keywords/${id}/live-check`),
    (_, id) => [seoKeys.keywords(), seoKeys.keywordHistory(id)],
  );

/** A paused keyword keeps its history and is left out of scans. */
export const useSetKeywordsActive = () =>
  useSeoChange(({ ids, isActive }: { ids: readonly string[]; isActive: boolean }) =>
    Promise.all(ids.map((id) => call('PATCH', `/keywords/${id}`, { isActive }))),
  );

export const useRemoveKeywords = () =>
  useSeoChange((ids: readonly string[]) => call('DELETE', '/keywords', { ids }));

type Research = {
  projectId: string;
  /** Ideas come from seeds, figures are those of the very words given. */
  mode: 'ideas' | 'metrics';
  words: readonly string[];
};

type Found = Pick<Research, 'mode' | 'words'> & {
  rows: readonly SeoKeywordMetrics[];
  note: string | null;
};

async function research({ projectId, mode, words }: Research): Promise<Found> {
  if (mode === 'ideas') {
    const body = { projectId, seeds: words };
    const reply = await call<SeoReplies['POST /research/ideas']>('POST', '/research/ideas', body);
    const note = 'No ideas came back for those seeds. Try a broader phrase.';
    return { mode, words, rows: reply.ideas, note: reply.ideas.length > 0 ? null : note };
  }
  const { metrics, fetchedCount, cachedCount } = await call<SeoReplies['POST /research/metrics']>(
    'POST',
    '/research/metrics',
    { projectId, keywords: words },
  );
  const note = `${fetchedCount} fetched · ${cachedCount} served from cache`;
  return { mode, words, rows: metrics, note };
}

/** Each search costs, so what the last one found stays for who comes back. */
export function useKeywordResearch(projectId: string) {
  const queryClient = useQueryClient();
  const queryKey = [...seoKeys.all, 'research', projectId];
  const { data } = useQuery<Found>({ queryKey, enabled: false });
  const search = useSeoChange(
    async (wanted: Omit<Research, 'projectId'>) => {
      queryClient.setQueryData(queryKey, await research({ projectId, ...wanted }));
    },
    () => [],
  );
  return { found: data, search };
}
