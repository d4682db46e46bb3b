import { seoRoutes } from '#common/api/seo.ts';
import { MINUTE_MS } from '#common/times.ts';
import { localDataKeys } from '#renderer/app-stores/store-analytics/queries.ts';

/** What most changes outdate: all that is shown, and the sidebar, which counts what lies here. */
export const ALL_SEO = [seoRoutes, localDataKeys.overview];

/** Scans run by themselves too: an open page sees what they have brought. */
export const KEPT_FRESH = {
  staleTime: 30_000,
  refetchInterval: MINUTE_MS,
  refetchOnWindowFocus: true,
} as const;
