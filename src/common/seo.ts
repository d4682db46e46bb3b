/** Projects for search engines and how they do, as screens and briefs know them. */

import { meanOfKnown, sumOf } from './figures.ts';
import { rounded } from './rounded.ts';

export type SeoProject = {
  id: string;
  ownerEmail: string;
  /** The row of the linked app, and its id in the store. */
  userAppId: string | null;
  appId: string | null;
  platform: string;
  name: string;
  websiteUrl: string | null;
  appStoreUrl: string | null;
  websiteDomain: string | null;
  /** Two letters, in lower case. */
  country: string;
  languageCode: string;
  device: string;
  productDescription: string | null;
  targetAudience: string | null;
  outreachPersona: string | null;
  scanIntervalHours: number;
  /** Whether it is scanned. */
  enabled: boolean;
  dataPoolEnabled: boolean;
  outreachEnabled: boolean;
  outreachAutopilot: boolean;
  /** Nothing is limited at 0. */
  dailyProviderBudgetCents: number;
  lastScannedAt: string | null;
  lastManualScanAt: string | null;
  /** Why the latest scan ended before it had reached every keyword; null where it went through. */
  scanFailure: string | null;
  lastLinkDiscoveryAt: string | null;
  lastBacklinkVerifyAt: string | null;
  /** Some active keyword has been checked. */
  hasCheckedKeywords: boolean;
  createdAt: string;
  updatedAt: string;
};

/** Places beyond it aren't looked for; when places are compared, not being found is the one behind it. */
export const TRACKED_DEPTH = 100;

/**
 * What DataForSEO takes for a search to that depth, in US dollars: the first page of results at $0.002, nine
 * more for a quarter less, and at $0.002 the AI overview that Google loads after them.
 */
export const SEARCH_PRICE = 0.0175;

export type SeoKeywordMover = {
  keywordId: string;
  keyword: string;
  country: string;
  device: string;
  target: 'website' | 'app_store';
  /** Null when the website wasn't found. */
  currentPosition: number | null;
  previousPosition: number | null;
  /** Above 0 the keyword moved up. */
  delta: number;
  searchVolume: number | null;
};

/** So long a check tells where a keyword stands: none is checked less often than every week, but some fail. */
export const CHECK_COUNTS_DAYS = 21;

export type SeoKeywordMovers = { gainers: SeoKeywordMover[]; losers: SeoKeywordMover[] };

/** Wherever moved keywords are shown or told. */
export const MOVER_DAYS = 7;

/** Those that rose and those that fell the most, at most so many of each. */
export function biggestMoves<
  Keyword extends Pick<SeoKeywordMover, 'currentPosition' | 'previousPosition'>,
>(keywords: readonly Keyword[], limit: number) {
  const placeOf = (position: number | null) => position ?? TRACKED_DEPTH + 1;
  const moved = keywords.map((keyword) => {
    const { previousPosition, currentPosition } = keyword;
    return { ...keyword, delta: placeOf(previousPosition) - placeOf(currentPosition) };
  });
  const most = (direction: 1 | -1) =>
    moved
      .filter(({ delta }) => delta * direction > 0)
      .sort((one, other) => (other.delta - one.delta) * direction)
      .slice(0, limit);
  return { gainers: most(1), losers: most(-1) };
}

export type SeoProjectStats = {
  windowDays: number;
  keywords: {
    tracked: number;
    active: number;
    /** Those that were looked up at least once: all that the others count. */
    checked: number;
    rankingTop3: number;
    rankingTop10: number;
    rankingTop100: number;
    notRanking: number;
    improved: number;
    declined: number;
    unchanged: number;
  };
  visibility: {
    /** Null before the first check. */
    scorePct: number | null;
    previousScorePct: number | null;
    avgPosition: number | null;
    previousAvgPosition: number | null;
  };
  aiOverview: { keywordsWithOverview: number; keywordsCitingUs: number };
  /** The hosted service's alone, like the links below. */
  outreach: {
    opportunities: number;
    contacted: number;
    replied: number;
    won: number;
    replyRatePct: number;
  };
  backlinks: { live: number; changed: number; lost: number; pending: number };
  usage: {
    spentCentsToday: number;
    spentCentsTotal: number;
    dailyBudgetCents: number;
    poolHitsToday: number;
    pausedDueToBudget: boolean;
  };
};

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

export type DomainReportRead<Kind extends DomainReportKind> = {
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

/** The code of a failure for want of a DataForSEO login. */
export const NO_PROVIDER_KEY = 'provider_not_configured';

/** With its places at the latest check and at the one before; null where the website wasn't found. */
export type FollowedKeyword = {
  latest: number | null;
  previous: number | null;
  /** There was a check. */
  isChecked: boolean;
  /** And one before the latest. */
  isCompared: boolean;
  isActive: boolean;
  /** Google's own summary stands above the results, and names the project's website. */
  hasOverview: boolean;
  citesUs: boolean;
  /** Searches a month. */
  searchVolume: number | null;
};

export function keywordStats(
  followed: readonly FollowedKeyword[],
): Pick<SeoProjectStats, 'keywords' | 'visibility' | 'aiOverview'> {
  // Nobody knows yet where the others stand.
  const keywords = followed.filter(({ isChecked }) => isChecked);
  const count = (matches: (keyword: FollowedKeyword) => boolean) => keywords.filter(matches).length;
  const rankingTo = (last: number) => count(({ latest }) => latest !== null && latest <= last);
  const moved = Map.groupBy(keywords, movement);
  const isCompared = keywords.some((keyword) => keyword.isCompared);
  const latest = keywords.map((keyword) => keyword.latest);
  // What is new stood nowhere before: as it stands now it changes neither figure.
  const before = keywords.map((keyword) =>
    keyword.isCompared ? keyword.previous : keyword.latest,
  );
  return {
    keywords: {
      tracked: followed.length,
      active: followed.filter(({ isActive }) => isActive).length,
      checked: keywords.length,
      rankingTop3: rankingTo(3),
      rankingTop10: rankingTo(10),
      rankingTop100: rankingTo(100),
      notRanking: count(({ latest }) => latest === null),
      improved: moved.get('improved')?.length ?? 0,
      declined: moved.get('declined')?.length ?? 0,
      unchanged: moved.get('unchanged')?.length ?? 0,
    },
    visibility: {
      scorePct: visibility(keywords, latest),
      previousScorePct: isCompared ? visibility(keywords, before) : null,
      avgPosition: average(latest),
      previousAvgPosition: isCompared ? average(before) : null,
    },
    aiOverview: {
      keywordsWithOverview: count(({ hasOverview }) => hasOverview),
      keywordsCitingUs: count(({ citesUs }) => citesUs),
    },
  };
}

type Movement = 'improved' | 'declined' | 'unchanged';

/** Null for a keyword that is new, or was found neither time. */
export function movement({
  latest,
  previous,
  isCompared,
}: Pick<FollowedKeyword, 'latest' | 'previous' | 'isCompared'>): Movement | null {
  if (!isCompared) return null;
  if (latest === previous) return latest === null ? null : 'unchanged';
  return latest !== null && (previous === null || latest < previous) ? 'improved' : 'declined';
}

function average(positions: readonly (number | null)[]): number | null {
  const mean = meanOfKnown(positions);
  return mean === null ? null : rounded(mean, 1);
}

/** In per cent of what first places everywhere would bring, the more searched a keyword the more it counts. */
function visibility(
  keywords: readonly FollowedKeyword[],
  positions: readonly (number | null)[],
): number | null {
  const weights = keywords.map(({ searchVolume }) => searchVolume || 1);
  const whole = sumOf(weights);
  const reached = sumOf(
    weights.map((weight, at) => weight * positionWeight(positions[at] ?? null)),
  );
  return whole === 0 ? null : rounded((reached / whole) * 100, 1);
}

/** The clicks that a place gets, of those that the first one does. */
const POSITION_WEIGHTS = [
  [1, 1],
  [2, 0.62],
  [3, 0.43],
  [5, 0.28],
  [10, 0.12],
  [20, 0.03],
  [50, 0.01],
] as const;

function positionWeight(position: number | null): number {
  if (position === null) return 0;
  return POSITION_WEIGHTS.find(([last]) => position <= last)?.[1] ?? 0.002;
}
