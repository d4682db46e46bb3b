import { seoRoutes } from '#common/api/seo.ts';
import { localDataKeys } from '#renderer/app-stores/store-analytics/queries.ts';

/** What most changes outdate: all that is shown, and the sidebar, which counts what lies here. */
export const ALL_SEO = [seoRoutes, localDataKeys.overview];

/** Scans run by themselves too: who comes back to the window sees what they have brought. */
export const KEPT_FRESH = { staleTime: 30_000, refetchOnWindowFocus: true } as const;
