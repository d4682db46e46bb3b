/** Tracked keywords, and the search for new ones. */

import { keepPreviousData, useQuery, useQueryClient } from '@tanstack/react-query';
import { type KeywordFilter, seoKeywordRoutes as routes } from '#common/api/seo.ts';
import { seoPageRoutes } from '#common/api/seo-outreach.ts';
import type { SeoKeywordMetrics } from '#common/seo.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';
import { ALL_SEO, KEPT_FRESH } from './outdated.ts';
import { useLatestScan } from './projects.ts';

/** A scan writes one position after the other. */
const SCANNING_POLL_MS = 3000;

/** As many as are ever told at once. */
const MOST_KEYWORDS = 500;

export function useSeoKeywords(filter: KeywordFilter) {
  const isScanning = useLatestScan(filter.project).scan?.status === 'pending';
  return useApiQuery(routes.listKeywords, filter, {
    ...KEPT_FRESH,
    ...(isScanning && { refetchInterval: SCANNING_POLL_MS }),
    placeholderData: keepPreviousData,
  });
}

/** Which of what a search has found the project tracks already. */
export function useTrackedAmong(project: string, rows: readonly { keyword: string }[] = []) {
  const among = rows.map(({ keyword }) => keyword).join('\n');
  const { data } = useApiQuery(
    routes.listKeywords,
    among ? { project, among, limit: MOST_KEYWORDS } : null,
    { ...KEPT_FRESH, placeholderData: keepPreviousData },
  );
  return new Set(data?.keywords.map(({ keyword }) => keyword));
}

export const useAddSeoKeywords = () => useApiChange(routes.addKeywords, ...ALL_SEO);

export const useTrackSeedKeywords = () => useApiChange(seoPageRoutes.trackSeedKeywords, ...ALL_SEO);

export const useLiveCheck = () =>
  useApiChange(routes.checkKeyword, routes.listKeywords, routes.getKeywordHistory);

export const useSetKeywordsActive = () =>
  useApiChange(
    ({ ids, isActive }: { ids: readonly string[]; isActive: boolean }) =>
      Promise.all(ids.map((id) => callApi(routes.updateKeyword, { id, isActive }))),
    ...ALL_SEO,
  );

export const useRemoveKeywords = () => useApiChange(routes.removeKeywords, ...ALL_SEO);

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
    const { ideas } = await callApi(routes.findIdeas, { projectId, seeds: words });
    const note = 'No ideas came back for those seeds. Try a broader phrase.';
    return { mode, words, rows: ideas, note: ideas.length > 0 ? null : note };
  }
  const { metrics, fetchedCount, cachedCount } = await callApi(routes.getMetrics, {
    projectId,
    keywords: words,
  });
  const note = `${fetchedCount} fetched · ${cachedCount} served from cache`;
  return { mode, words, rows: metrics, note };
}

/** Each search costs, so what the last one found stays for who comes back. */
export function useKeywordResearch(projectId: string) {
  const queryClient = useQueryClient();
  const queryKey = ['seo-research', projectId];
  const { data } = useQuery<Found>({ queryKey, enabled: false });
  const search = useApiChange(async (wanted: Omit<Research, 'projectId'>) => {
    queryClient.setQueryData(queryKey, await research({ projectId, ...wanted }));
  });
  return { found: data, search };
}
