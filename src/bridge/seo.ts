/**
 * Search engine optimisation, answered in the main process from the owner's own DataForSEO account.
 * The hosted service answers the same paths with the same records.
 */

import type { SeoKeywordMover, SeoProject, SeoProjectStats } from '#common/seo.ts';

export type { SeoKeywordMover, SeoProject, SeoProjectStats };

/** What its owner can say of a project. */
export type SeoProjectFields = Pick<
  SeoProject,
  | 'userAppId'
  | 'appId'
  | 'platform'
  | 'name'
  | 'websiteUrl'
  | 'appStoreUrl'
  | 'country'
  | 'languageCode'
  | 'device'
  | 'productDescription'
  | 'targetAudience'
  | 'outreachPersona'
  | 'scanIntervalHours'
  | 'enabled'
  | 'dataPoolEnabled'
  | 'outreachEnabled'
  | 'outreachAutopilot'
  | 'dailyProviderBudgetCents'
>;

export type NewSeoProject = Pick<SeoProjectFields, 'name'> & Partial<SeoProjectFields>;

/** What an import of the keywords for which the website already ranks has brought. */
export type SeoBootstrap = {
  keywordsAdded: number;
  positionsSeeded: number;
  competitorsAdded: number;
  /** Why nothing was imported. */
  skipped: 'no_domain' | 'no_credentials' | 'budget' | 'no_rankings' | null;
  /** A sentence for the user. */
  message: string;
};

export type SeoScanSummary = {
  checked: number;
  /** Those of them that a search of the same day answered. */
  fromPool: number;
  improved: number;
  declined: number;
  failed: number;
  /** Since one check after the other had failed. */
  notTried: number;
  skippedBudget: number;
  competitorsAdded: number;
  /** Why the scan did nothing: "disabled", "no_keywords" or a reason of the hosted service. */
  skipped?: string;
  /** Why the first check that failed did so. */
  failure?: string;
};

/** Only days with checks have one. */
export type SeoVisibilityPoint = {
  day: string;
  avgPosition: number | null;
  top3: number;
  top10: number;
  top100: number;
  tracked: number;
};

export type SearchIntent = 'informational' | 'navigational' | 'commercial' | 'transactional';

export type MonthlySearches = { year: number; month: number; searchVolume: number };

export type SeoKeywordMetrics = {
  keyword: string;
  country: string;
  languageCode: string;
  /** Searches a month. */
  searchVolume: number | null;
  cpc: number | null;
  /** From 0 to 1. */
  competition: number | null;
  /** From 0 to 100. */
  difficulty: number | null;
  searchIntent: SearchIntent | null;
  monthlySearches: MonthlySearches[];
  provider: string;
  refreshedAt: string;
};

export type SeoKeyword = {
  id: string;
  projectId: string;
  ownerEmail: string;
  keyword: string;
  country: string;
  languageCode: string;
  device: string;
  isActive: boolean;
  /** "manual", "bootstrap", "competitor_gap" and others of the hosted service. */
  source: string;
  tags: string[];
  latestWebsitePosition: number | null;
  /** Where the app's store page stands in the same results. */
  latestAppStorePosition: number | null;
  previousWebsitePosition: number | null;
  previousAppStorePosition: number | null;
  bestWebsitePosition: number | null;
  bestAppStorePosition: number | null;
  aiOverviewPresent: boolean;
  aiOverviewCitesProject: boolean;
  /** Of the latest results, the best first, at most ten. */
  latestTopDomains: string[];
  lastCheckedAt: string | null;
  createdAt: string;
  updatedAt: string;
  metrics: SeoKeywordMetrics | null;
};

export type KeywordBand = 'top3' | 'top10' | 'top100' | 'not_ranking';

export type KeywordSort =
  'keyword' | 'position' | 'appStorePosition' | 'volume' | 'difficulty' | 'cpc' | 'lastCheckedAt';

export type OrganicItem = {
  /** Among the organic results. */
  position: number;
  url: string;
  /** In lower case, without a leading "www.". */
  domain: string;
  title: string;
  description: string | null;
  isAppStoreListing: boolean;
};

export type AiOverview = { present: boolean; citedDomains: string[]; text: string | null };

export type SeoRankCheck = {
  id: string;
  keywordId: string;
  projectId: string;
  checkedAt: string;
  websitePosition: number | null;
  appStorePosition: number | null;
  websiteResultUrl: string | null;
  appStoreResultUrl: string | null;
  aiOverviewPresent: boolean;
  aiOverviewCitesProject: boolean;
  aiOverviewCitedDomains: string[];
  /** By position, at most ten. */
  topResults: OrganicItem[];
  totalResults: number | null;
  provider: string;
  checkSource: 'live' | 'scheduled';
};

export type SeoCompetitor = {
  id: string;
  projectId: string;
  domain: string;
  label: string | null;
  kind: string;
  autoDiscovered: boolean;
  discoveredFrom: string | null;
  /** How many keywords it shares with the project. */
  overlapKeywords: number;
  avgPosition: number | null;
  lastAnalyzedAt: string | null;
  createdAt: string;
  updatedAt: string;
};

/** A keyword for which a competitor ranks; a gap where the project doesn't. */
export type SeoKeywordGap = {
  id: string;
  competitorId: string;
  projectId: string;
  keyword: string;
  country: string;
  languageCode: string;
  competitorPosition: number | null;
  ourPosition: number | null;
  searchVolume: number | null;
  difficulty: number | null;
  cpc: number | null;
  tracked: boolean;
  discoveredAt: string;
};

export type SeoCompetitorAnalysis = {
  competitorId: string;
  domain: string;
  keywordsFound: number;
  gaps: number;
  /** Millionths of a US dollar. */
  costMicros: number;
  keywords: SeoKeywordGap[];
};

export type SeoProviderStatus = {
  provider: 'dataforseo';
  configured: boolean;
  /** The hosted service's own key is in use. */
  usingPlatformKey: boolean;
  /** Masked. */
  login: string | null;
  lastVerifiedAt: string | null;
  verifyError: string | null;
  balanceUsd: number | null;
};

// Domain reports

export type DomainReportKind = 'overview' | 'backlinks';

export type DomainOverview = {
  domain: string;
  country: string;
  languageCode: string;
  organicKeywords: number;
  /** Visits a month, estimated. */
  organicTraffic: number;
  trafficValueUsd: number | null;
  /** Each counts those before it too. */
  positions: { top3: number; top10: number; top20: number; top50: number; top100: number };
  movement: { new: number; up: number; down: number; lost: number };
  topKeywords: {
    keyword: string;
    position: number | null;
    url: string | null;
    searchVolume: number | null;
    difficulty: number | null;
    cpc: number | null;
    traffic: number | null;
    intent: SearchIntent | null;
  }[];
  topPages: { url: string; keywords: number; traffic: number }[];
  competitors: {
    domain: string;
    commonKeywords: number;
    avgPosition: number | null;
    traffic: number | null;
  }[];
};

export type BacklinkProfile = {
  domain: string;
  summary: {
    rank: number;
    backlinks: number;
    referringDomains: number;
    referringMainDomains: number;
    referringIps: number;
    nofollowDomains: number;
    brokenBacklinks: number;
    spamScore: number;
    firstSeen: string | null;
  };
  referringDomains: {
    domain: string;
    rank: number;
    backlinks: number;
    spamScore: number;
    firstSeen: string | null;
  }[];
  anchors: {
    anchor: string;
    backlinks: number;
    referringDomains: number;
    firstSeen: string | null;
  }[];
  /** The strongest link of each of the strongest domains. */
  backlinks: {
    urlFrom: string;
    urlTo: string;
    domainFrom: string;
    anchor: string | null;
    dofollow: boolean;
    rank: number;
    firstSeen: string | null;
    isNew: boolean;
  }[];
  tlds: { tld: string; count: number }[];
};

export type DomainReportData = { overview: DomainOverview; backlinks: BacklinkProfile };

export type SeoDomainReport<Kind extends DomainReportKind = DomainReportKind> = {
  domain: string;
  data: DomainReportData[Kind];
  /** Some of its lists failed to load, and are empty. */
  isPartial: boolean;
  fetchedAt: string;
};

type DomainReportRead<Kind extends DomainReportKind> = {
  report: SeoDomainReport<Kind> | null;
  recent: { domain: string; fetchedAt: string }[];
};

// Site audits

export type AuditSeverity = 'error' | 'warning' | 'notice';

export type AuditIssueCode =
  | 'fetch_failed'
  | 'http_5xx'
  | 'http_4xx'
  | 'redirect'
  | 'insecure_url'
  | 'slow_response'
  | 'large_page'
  | 'noindex'
  | 'missing_title'
  | 'title_too_long'
  | 'title_too_short'
  | 'missing_meta_description'
  | 'meta_description_too_long'
  | 'missing_h1'
  | 'multiple_h1'
  | 'missing_canonical'
  | 'canonical_elsewhere'
  | 'thin_content'
  | 'images_missing_alt'
  | 'missing_viewport'
  | 'missing_lang'
  | 'duplicate_title'
  | 'duplicate_meta_description'
  | 'broken_internal_link'
  | 'missing_robots_txt'
  | 'missing_sitemap';

export type AuditIssue = {
  code: AuditIssueCode;
  severity: AuditSeverity;
  url: string;
  detail: string | null;
};

export type AuditPage = {
  url: string;
  /** Null when the request failed. */
  status: number | null;
  responseMs: number | null;
  redirectTo: string | null;
  title: string | null;
  wordCount: number | null;
  issueCount: number;
};

export type SeoSiteAudit = {
  id: string;
  projectId: string;
  startUrl: string;
  status: 'queued' | 'running' | 'done' | 'failed';
  maxPages: number;
  pagesCrawled: number;
  healthScore: number | null;
  issueCounts: Record<AuditSeverity, number>;
  /** Errors first, then the most frequent. */
  summary: { code: AuditIssueCode; severity: AuditSeverity; count: number }[];
  error: string | null;
  createdAt: string;
  finishedAt: string | null;
};

/** What only the reply of a single audit holds. */
export type SeoSiteAuditDetail = SeoSiteAudit & { pages: AuditPage[]; issues: AuditIssue[] };

// Requests

/** The payload of each path. What stands after "?" is read from the query. */
export type SeoReplies = {
  'GET /projects': { projects: SeoProject[] };
  /** Body: `NewSeoProject` and `bootstrap`, which imports nothing when it is false. */
  'POST /projects': { project: SeoProject; bootstrap: SeoBootstrap | null };
  'GET /projects/:id': { project: SeoProject };
  /** Body: some of `SeoProjectFields`. */
  'PATCH /projects/:id': { project: SeoProject };
  'DELETE /projects/:id': { deleted: true };
  'GET /projects/:id/stats?days': { stats: SeoProjectStats };
  'GET /projects/:id/visibility?days': { series: SeoVisibilityPoint[] };
  'GET /projects/:id/movers?days&limit': {
    gainers: SeoKeywordMover[];
    losers: SeoKeywordMover[];
  };
  /** The hosted service queues it and writes the positions later. */
  'POST /projects/:id/scan': {
    triggered: true;
    mode: 'inline' | 'queued';
    summary?: SeoScanSummary;
  };
  'POST /projects/:id/bootstrap': { bootstrap: SeoBootstrap };

  'GET /keywords?project&band&sort&direction&search&tag&active&limit&offset': {
    keywords: SeoKeyword[];
    total: number;
  };
  /** Body: `projectId`, `keywords` (a list, or a text with commas and line breaks), `tags`. */
  'POST /keywords': { keywords: SeoKeyword[]; added: number; skipped: number };
  /** Body: `ids`. */
  'DELETE /keywords': { deleted: number };
  'GET /keywords/:id': { keyword: SeoKeyword };
  /** Body: `isActive`. */
  'PATCH /keywords/:id': { keyword: SeoKeyword };
  'GET /keywords/:id/history?days': { history: SeoRankCheck[] };
  'POST /keywords/:id/live-check': {
    rankCheck: SeoRankCheck;
    serp: { organic: OrganicItem[]; aiOverview: AiOverview } | null;
  };

  /** Body: `projectId`, `seeds`, of which the first counts. */
  'POST /research/ideas': { ideas: SeoKeywordMetrics[]; count: number };
  /** Body: `projectId`, `keywords`. */
  'POST /research/metrics': {
    metrics: SeoKeywordMetrics[];
    fetchedCount: number;
    cachedCount: number;
  };

  'GET /competitors?project': { competitors: SeoCompetitor[] };
  /** Body: `projectId`, `domain`, `label`. */
  'POST /competitors': { competitor: SeoCompetitor };
  'DELETE /competitors/:id': { deleted: true };
  'POST /competitors/:id/analyze': { analysis: SeoCompetitorAnalysis };
  'GET /gaps?project&mode&competitor&minVolume&maxDifficulty&limit': {
    gaps: SeoKeywordGap[];
    total: number;
  };
  /** Body: `projectId`, `keywords`. */
  'POST /gaps/track': { keywords: SeoKeyword[]; added: number };

  'GET /settings/provider': { provider: SeoProviderStatus };
  /** Body: `login`, `password`. */
  'PUT /settings/provider': { provider: SeoProviderStatus };
  'DELETE /settings/provider': { deleted: true };

  'GET /domain/overview?project&domain': DomainReportRead<'overview'>;
  'GET /domain/backlinks?project&domain': DomainReportRead<'backlinks'>;
  /** Body: `projectId`, `domain` (else the project's own), `refresh`. */
  'POST /domain/overview': { report: SeoDomainReport<'overview'> };
  'POST /domain/backlinks': { report: SeoDomainReport<'backlinks'> };

  'GET /audits?project&limit': { audits: SeoSiteAudit[] };
  /** Body: `projectId`, `url`, `maxPages`. */
  'POST /audits': { audit: SeoSiteAudit };
  'GET /audits/:id': { audit: SeoSiteAuditDetail };
  'DELETE /audits/:id': { deleted: true };
};

/** The code of a failure for want of a DataForSEO login. */
export const NO_PROVIDER_KEY = 'provider_not_configured';

export type LocalSeoRequest = {
  /** With its query. */
  path: string;
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  body?: Record<string, unknown>;
  ownerEmail: string;
};

export type LocalSeoReply =
  { ok: true; data: unknown } | { ok: false; code: string; status: number; message: string };

export type SeoRequests = {
  /** Never fails: a refusal is a reply too. */
  seoLocalRequest: (request: LocalSeoRequest) => Promise<LocalSeoReply>;
};
