/**
 * Search engine optimisation. The engine on the owner's machine and the hosted service answer the same
 * routes with the same records; `seo-outreach.ts` has what only the service does.
 */

import type {
  AiOverview,
  DomainReportRead,
  KeywordBand,
  KeywordSort,
  NewSeoProject,
  OrganicItem,
  SeoBootstrap,
  SeoCompetitor,
  SeoCompetitorAnalysis,
  SeoDomainReport,
  SeoKeyword,
  SeoKeywordGap,
  SeoKeywordMetrics,
  SeoKeywordMovers,
  SeoProject,
  SeoProjectFields,
  SeoProjectStats,
  SeoProviderStatus,
  SeoRankCheck,
  SeoScanSummary,
  SeoSiteAudit,
  SeoSiteAuditDetail,
  SeoVisibilityPoint,
} from '../seo.ts';
import { coreRoute } from './route.ts';
import { seoLinkRoutes, seoMailboxRoutes, seoPageRoutes } from './seo-outreach.ts';

type ById = { id: string };
type InProject = { project: string };
type ForProject = { projectId: string };
type Deleted = { deleted: true };

export const seoProjectRoutes = {
  listProjects: coreRoute<object, { projects: SeoProject[] }>()('GET', '/seo/projects'),
  /** The keywords for which the website already ranks come along, unless `bootstrap` is false. */
  createProject: coreRoute<
    NewSeoProject & { bootstrap?: boolean },
    { project: SeoProject; bootstrap: SeoBootstrap | null }
  >()('POST', '/seo/projects'),
  getProject: coreRoute<ById, { project: SeoProject }>()('GET', '/seo/projects/:id'),
  updateProject: coreRoute<ById & Partial<SeoProjectFields>, { project: SeoProject }>()(
    'PATCH',
    '/seo/projects/:id',
  ),
  deleteProject: coreRoute<ById, Deleted>()('DELETE', '/seo/projects/:id'),
  getStats: coreRoute<ById & { days?: number }, { stats: SeoProjectStats }>()(
    'GET',
    '/seo/projects/:id/stats',
  ),
  getVisibility: coreRoute<ById & { days?: number }, { series: SeoVisibilityPoint[] }>()(
    'GET',
    '/seo/projects/:id/visibility',
  ),
  /** The limit holds for gainers and for losers. */
  getMovers: coreRoute<ById & { days?: number; limit?: number }, SeoKeywordMovers>()(
    'GET',
    '/seo/projects/:id/movers',
  ),
  /** The hosted service queues it and writes the positions later. */
  scanProject: coreRoute<
    ById,
    { triggered: true; mode: 'inline' | 'queued'; summary?: SeoScanSummary }
  >()('POST', '/seo/projects/:id/scan'),
  /** Imports the keywords for which the website already ranks. */
  bootstrapProject: coreRoute<ById, { bootstrap: SeoBootstrap }>()(
    'POST',
    '/seo/projects/:id/bootstrap',
  ),
};

export type KeywordFilter = InProject & {
  band?: KeywordBand;
  sort?: KeywordSort;
  direction?: 'asc' | 'desc';
  search?: string;
  /** Those of these lines alone. */
  among?: string;
  tag?: string;
  active?: 'true' | 'false';
  limit?: number;
  offset?: number;
};

export const seoKeywordRoutes = {
  listKeywords: coreRoute<KeywordFilter, { keywords: SeoKeyword[]; total: number }>()(
    'GET',
    '/seo/keywords',
  ),
  addKeywords: coreRoute<
    ForProject & { keywords: readonly string[]; tags?: readonly string[] },
    { keywords: SeoKeyword[]; added: number; skipped: number }
  >()('POST', '/seo/keywords'),
  removeKeywords: coreRoute<{ ids: readonly string[] }, { deleted: number }>()(
    'DELETE',
    '/seo/keywords',
  ),
  getKeyword: coreRoute<ById, { keyword: SeoKeyword }>()('GET', '/seo/keywords/:id'),
  /** A paused keyword keeps its history and is left out of scans. */
  updateKeyword: coreRoute<ById & { isActive: boolean }, { keyword: SeoKeyword }>()(
    'PATCH',
    '/seo/keywords/:id',
  ),
  /** The newest check first. */
  getKeywordHistory: coreRoute<ById & { days?: number }, { history: SeoRankCheck[] }>()(
    'GET',
    '/seo/keywords/:id/history',
  ),
  checkKeyword: coreRoute<
    ById,
    {
      rankCheck: SeoRankCheck;
      serp: { organic: OrganicItem[]; aiOverview: AiOverview } | null;
    }
  >()('POST', '/seo/keywords/:id/live-check'),
  /** Of the seeds the first counts. */
  findIdeas: coreRoute<
    ForProject & { seeds: readonly string[] },
    { ideas: SeoKeywordMetrics[]; count: number }
  >()('POST', '/seo/research/ideas'),
  getMetrics: coreRoute<
    ForProject & { keywords: readonly string[] },
    { metrics: SeoKeywordMetrics[]; fetchedCount: number; cachedCount: number }
  >()('POST', '/seo/research/metrics'),
};

export type GapFilter = InProject & {
  /** "gaps" leaves out those for which the project ranks too. */
  mode: 'gaps' | 'all';
  competitor?: string;
  minVolume?: number;
  limit?: number;
};

export const seoCompetitorRoutes = {
  listCompetitors: coreRoute<InProject, { competitors: SeoCompetitor[] }>()(
    'GET',
    '/seo/competitors',
  ),
  addCompetitor: coreRoute<
    ForProject & { domain: string; label?: string },
    { competitor: SeoCompetitor }
  >()('POST', '/seo/competitors'),
  removeCompetitor: coreRoute<ById, Deleted>()('DELETE', '/seo/competitors/:id'),
  analyzeCompetitor: coreRoute<ById, { analysis: SeoCompetitorAnalysis }>()(
    'POST',
    '/seo/competitors/:id/analyze',
  ),
  listGaps: coreRoute<GapFilter, { gaps: SeoKeywordGap[]; total: number }>()('GET', '/seo/gaps'),
  trackGaps: coreRoute<
    ForProject & { keywords: readonly string[] },
    { keywords: SeoKeyword[]; added: number }
  >()('POST', '/seo/gaps/track'),
};

export type DomainRead = InProject & { domain?: string };

/** Of the project's own domain unless another is named; what is new enough is bought again to `refresh`. */
export type DomainRun = ForProject & { domain?: string; refresh: boolean };

/** Reading a report never asks the provider. */
export const seoDomainRoutes = {
  getDomainOverview: coreRoute<DomainRead, DomainReportRead<'overview'>>()(
    'GET',
    '/seo/domain/overview',
  ),
  getBacklinkProfile: coreRoute<DomainRead, DomainReportRead<'backlinks'>>()(
    'GET',
    '/seo/domain/backlinks',
  ),
  runDomainOverview: coreRoute<DomainRun, { report: SeoDomainReport<'overview'> }>()(
    'POST',
    '/seo/domain/overview',
  ),
  runBacklinkProfile: coreRoute<DomainRun, { report: SeoDomainReport<'backlinks'> }>()(
    'POST',
    '/seo/domain/backlinks',
  ),
};

export const seoAuditRoutes = {
  listAudits: coreRoute<InProject & { limit: number }, { audits: SeoSiteAudit[] }>()(
    'GET',
    '/seo/audits',
  ),
  startAudit: coreRoute<ForProject & { url: string; maxPages: number }, { audit: SeoSiteAudit }>()(
    'POST',
    '/seo/audits',
  ),
  getAudit: coreRoute<ById, { audit: SeoSiteAuditDetail }>()('GET', '/seo/audits/:id'),
  deleteAudit: coreRoute<ById, Deleted>()('DELETE', '/seo/audits/:id'),
};

/** The DataForSEO account from which everything comes. */
export const seoProviderRoutes = {
  getProvider: coreRoute<object, { provider: SeoProviderStatus }>()(
    'GET',
    '/seo/settings/provider',
  ),
  setProvider: coreRoute<{ login: string; password: string }, { provider: SeoProviderStatus }>()(
    'PUT',
    '/seo/settings/provider',
  ),
  removeProvider: coreRoute<object, Deleted>()('DELETE', '/seo/settings/provider'),
};

/** What the engine on the owner's machine answers. */
export const seoEngineRoutes = {
  ...seoProjectRoutes,
  ...seoKeywordRoutes,
  ...seoCompetitorRoutes,
  ...seoDomainRoutes,
  ...seoAuditRoutes,
  ...seoProviderRoutes,
};

/** All of it, for what outdates everything. */
export const seoRoutes = {
  ...seoEngineRoutes,
  ...seoLinkRoutes,
  ...seoPageRoutes,
  ...seoMailboxRoutes,
};
