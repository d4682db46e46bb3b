/** Who ranks for the project's keywords, and for which others. */

import { keepPreviousData } from '@tanstack/react-query';
import { type GapFilter, seoCompetitorRoutes as routes } from '#common/api/seo.ts';
import { MINUTE_MS } from '#common/times.ts';
import { useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';
import { ALL_SEO } from './outdated.ts';

export const useSeoCompetitors = (project: string) =>
  useApiQuery(
    routes.listCompetitors,
    { project },
    { staleTime: MINUTE_MS, select: ({ competitors }) => competitors },
  );

export const useSeoGaps = (filter: GapFilter) =>
  useApiQuery(routes.listGaps, filter, {
    staleTime: MINUTE_MS,
    placeholderData: keepPreviousData,
  });

export const useAddSeoCompetitor = () => useApiChange(routes.addCompetitor, routes.listCompetitors);
export const useRemoveSeoCompetitor = () => useApiChange(routes.removeCompetitor, ...ALL_SEO);
export const useAnalyzeCompetitor = () => useApiChange(routes.analyzeCompetitor, ...ALL_SEO);
export const useTrackGapKeywords = () => useApiChange(routes.trackGaps, ...ALL_SEO);
