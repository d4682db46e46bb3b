/** Under which keys replies are kept: what a change outdates is everything below one of them. */

import type { DomainReportKind, KeywordBand, KeywordSort } from '#bridge/seo.ts';
import { localDataKeys } from '#renderer/app-stores/store-analytics/queries.ts';

export type KeywordFilter = {
  project: string;
  band?: KeywordBand;
  sort?: KeywordSort;
  direction?: 'asc' | 'desc';
  search?: string;
  active?: 'true' | 'false';
  limit?: number;
};

export type GapFilter = {
  project: string;
  /** "gaps" leaves out those for which the project ranks too. */
  mode: 'gaps' | 'all';
  competitor?: string;
  minVolume?: number;
  limit?: number;
};

/** Scans run by themselves too: who comes back to the window sees what they have brought. */
export const KEPT_FRESH = { staleTime: 30_000, refetchOnWindowFocus: true } as const;

/** The end of a sync outdates them too. */
const all = [...localDataKeys.all, 'seo'] as const;

export const seoKeys = {
  all,
  projects: () => [...all, 'projects'],
  stats: () => [...all, 'stats'],
  visibility: (projectId: string) => [...all, 'visibility', projectId],
  movers: (projectId: string) => [...all, 'movers', projectId],
  keywords: () => [...all, 'keywords'],
  keywordHistory: (id: string) => [...all, 'keyword-history', id],
  competitors: (projectId: string) => [...all, 'competitors', projectId],
  gaps: () => [...all, 'gaps'],
  provider: () => [...all, 'provider'],
  domainReports: (kind: DomainReportKind, projectId: string) => [
    ...all,
    'domain-report',
    kind,
    projectId,
  ],
  audits: (projectId: string) => [...all, 'audits', projectId],
  audit: (id: string) => [...all, 'audit', id],
};
