/** Who ranks for the project's keywords, and for which others. */

import { keepPreviousData, useQuery } from '@tanstack/react-query';
import type { SeoReplies } from '#bridge/seo.ts';
import { MINUTE_MS } from '#common/times.ts';
import { withQuery } from '#renderer/data/orvanta-client.ts';
import { call } from '../request-routing.ts';
import { useSeoChange } from './change.ts';
import { type GapFilter, seoKeys } from './keys.ts';

export const useSeoCompetitors = (projectId: string) =>
  useQuery({
    queryKey: seoKeys.competitors(projectId),
    queryFn: async () => {
      const path = withQuery('/competitors', { project: projectId });
      return (await call<SeoReplies['GET /competitors?project']>('GET', path)).competitors;
    },
    staleTime: MINUTE_MS,
  });

type Gaps = SeoReplies['GET /gaps?project&mode&competitor&minVolume&maxDifficulty&limit'];

export const useSeoGaps = (filter: GapFilter) =>
  useQuery({
    queryKey: [...seoKeys.gaps(), filter],
    queryFn: () => call<Gaps>('GET', withQuery('/gaps', filter)),
    staleTime: MINUTE_MS,
    placeholderData: keepPreviousData,
  });

export const useAddSeoCompetitor = () =>
  useSeoChange(
    async (competitor: { projectId: string; domain: string }) =>
      (await call<SeoReplies['POST /competitors']>('POST', '/competitors', competitor)).competitor,
    ({ projectId }) => [seoKeys.competitors(projectId)],
  );

export const useRemoveSeoCompetitor = () =>
  useSeoChange((id: string) => call('DELETE', `/competitors/${id}`));

export const useAnalyzeCompetitor = () =>
  useSeoChange(async (id: string) => {
    const path = `/competitors/${id}/analyze`;
    return (await call<SeoReplies['POST /competitors/:id/analyze']>('POST', path)).analysis;
  });

export const useTrackGapKeywords = () =>
  useSeoChange((tracked: { projectId: string; keywords: readonly string[] }) =>
    call<SeoReplies['POST /gaps/track']>('POST', '/gaps/track', tracked),
  );
