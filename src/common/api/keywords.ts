/** What the stores' searches tell of a term, of an app's place there, and of all terms of a country. */

import type { StoreDevice, StorePlatform } from '../store-platform.ts';
import { webRoute } from './route.ts';

/** An app among the results of a search. */
export type FoundApp = {
  appId: string;
  title: string | null;
  developer: string | null;
  iconUrl: string | null;
  rating: number | null;
  /** Google Play gives none. */
  reviews: number | null;
};

export type RankedApps = {
  keyword: string;
  country: string;
  checkedAt: string;
  resultCount: number | null;
  apps: (FoundApp & { rank: number })[];
  /** The store is being searched just now: the next answer is newer. */
  isChecking: boolean;
};

export type KeywordDensity = {
  date: string;
  resultCount: number | null;
  topAppReviews: number | null;
};

export type KeywordTrend = {
  keyword: string;
  /** Oldest first. */
  history: { date: string; rank: number | null }[];
  /** Places gained. */
  rankChange7d: number | null;
  /** Whether anybody still looks. */
  isActive: boolean;
  lastQueriedAt: string | null;
  isChecking: boolean;
};

type KeywordMove = {
  keyword: string;
  previousRank: number | null;
  currentRank: number | null;
  rankChange: number | null;
  volumeScore: number | null;
};

type KeywordRank = { keyword: string; rank: number };

export type KeywordVisibility = {
  /** From 0 to 100. */
  score: number;
  topContributors: KeywordRank[];
  /** How many terms stand among the first so many. */
  breakdown: Record<'top3' | 'top10' | 'top30' | 'top100', number>;
};

/** On the first or last day of a period. */
export type DemandEdge = { date: string; resultCount: number; topAppReviews: number | null };

export type DemandTrend = 'surging' | 'rising' | 'steady' | 'cooling' | 'declining';

export type KeywordDemandTrend = {
  keyword: string;
  country: string;
  device: string;
  windowDays: number;
  current: DemandEdge | null;
  previous: DemandEdge | null;
  resultCountDelta: number | null;
  resultCountChangePct: number | null;
  /** Reviews that the first app gains a day. */
  reviewVelocity: number | null;
  reviewVelocityPct: number | null;
  trend: DemandTrend;
  hasFullWindow: boolean;
  interpretation: string;
};

export type TrendingKeyword = {
  keyword: string;
  growthPercent: number | null;
  /** Reviews of the first app, at most; null where the store tells none. */
  maxReach: number | null;
  currentReach: number | null;
  volumeScore: number | null;
  resultCount: number | null;
  difficulty: number | null;
  topApps: { appId: string; title: string | null; icon: string | null }[];
};

export type TrendingKeywords = {
  country: string;
  period: string;
  source: 'rank_growth' | 'current_reach' | 'play_suggest';
  total: number;
  keywords: TrendingKeyword[];
};

export type ComparedKeyword = {
  keyword: string;
  yourRank: number | null;
  competitorRank: number | null;
  /** Above 0 where the app is ahead; null where only one of the two is found. */
  rankDiff: number | null;
  volumeScore: number | null;
  difficulty: number | null;
};

export type KeywordComparison = {
  appId: string;
  competitorId: string;
  country: string;
  shared: ComparedKeyword[];
  yourUnique: ComparedKeyword[];
  competitorUnique: ComparedKeyword[];
  /** Where the competitor is ahead. */
  gapAnalysis: ComparedKeyword[];
  summary: Record<
    'totalShared' | 'totalYourUnique' | 'totalCompetitorUnique' | 'totalGaps' | 'overlapPercent',
    number
  >;
};

export type KeywordGap = {
  appId: string;
  competitorIds: string[];
  country: string;
  device: StoreDevice;
  opportunities: {
    keyword: string;
    bestCompetitor: string;
    bestCompetitorRank: number;
    yourRank: number | null;
    volumeScore: number;
    difficulty: number;
    opportunityScore: number;
  }[];
  summary: Record<'totalGaps' | 'avgVolumeScore' | 'avgDifficulty', number>;
};

export type KeywordCluster = {
  clusterId: string;
  clusterLabel: string;
  keywordsRanked: number;
  avgRank: number;
  weightedVisibility: number;
  topKeywords: string[];
  strength: 'strong' | 'moderate' | 'weak';
};

export type ClusterGap = {
  clusterId: string;
  clusterLabel: string;
  topKeywords: string[];
  competitorsPresent: number;
  competitorAvgRank: number;
  yourRank: null;
  interpretation: string;
};

export type KeywordClusters = {
  appId: string;
  country: string;
  device: StoreDevice;
  /** When the country's themes were last sorted out. */
  asOf: string | null;
  total: number;
  clusters: KeywordCluster[];
  gaps: ClusterGap[];
  note?: string;
};

type InSearch = {
  keyword: string;
  country: string;
  platform: StorePlatform;
  device?: StoreDevice;
  lang?: 'en';
};
type OfApp = { appId: string; country: string };
type BesideOthers = OfApp & { device: StoreDevice; competitorIds: readonly string[] };

export const keywordRoutes = {
  getRankedApps: webRoute<InSearch, RankedApps | null>()('GET', '/keywords/ranks'),
  /** How crowded the term has been. */
  getDensity: webRoute<InSearch & { days: number }, { history: KeywordDensity[] }>()(
    'GET',
    '/keywords/ranks/history',
  ),
  getTrend: webRoute<InSearch & { appId: string; days: number }, KeywordTrend>()(
    'GET',
    '/orvanta/apps/:appId/keywords/trends',
  ),
  /** The same as `getDensity`, for pages. */
  getHistory: webRoute<InSearch & { days: number }, { history: KeywordDensity[] }>()(
    'GET',
    '/orvanta/keywords/ranks/history',
  ),
};

/** How the owner's own app has done. */
export const ownRankRoutes = {
  getMovers: webRoute<
    OfApp & { days: number },
    Record<'topGainers' | 'topLosers' | 'newEntries' | 'droppedOut', KeywordMove[]>
  >()('GET', '/keywords/movers'),
  getVisibility: webRoute<OfApp, KeywordVisibility | null>()('GET', '/keywords/visibility'),
};

/** What is reckoned from all that a service has measured, and so only where that lies. */
export const keywordMarketRoutes = {
  getDemand: webRoute<
    { keyword: string; country: string; device: StoreDevice; days: number },
    KeywordDemandTrend
  >()('GET', '/keywords/demand'),
  listTrending: webRoute<
    { country: string; platform: StorePlatform; days: number; limit: number },
    TrendingKeywords
  >()('GET', '/keywords/trending'),
  compare: webRoute<OfApp & { competitorId: string; platform: StorePlatform }, KeywordComparison>()(
    'GET',
    '/keywords/comparison',
  ),
  getGap: webRoute<BesideOthers & { limit: number }, KeywordGap>()('GET', '/keywords/gap'),
  getClusters: webRoute<BesideOthers, KeywordClusters>()('GET', '/keywords/clusters'),
};
