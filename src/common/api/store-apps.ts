/** Any app as its store shows it, with its keywords and its ads. */

import type {
  AppleAdIntelligence,
  AppleAdVariationDetail,
  MetaAdIntelligence,
  MetaAdStatus,
} from '../ad-libraries.ts';
import type { LooseRecord } from '../loose-values.ts';
import type { StorePlatform } from '../store-platform.ts';
import { webRoute } from './route.ts';

/** What a store's page tells of an app. */
export type AppMetadata = {
  iconUrl: string | null;
  title: string | null;
  developer: string | null;
  averageUserRating: number | null;
  userRatingCount: number | null;
  /** Everything that the store says of it. */
  metadata: LooseRecord;
};

export type ListedApp = {
  title: string | null;
  developer: string | null;
  icon: string | null;
  rating: number | null;
  reviewsCount: number | null;
  description: string | null;
  screenshots: unknown[] | null;
  inAppPurchases: unknown;
  mainCategory: string | null;
  categories: unknown;
  isFree: boolean | null;
  formattedPrice: string | null;
  contentAdvisoryRating: string | null;
  fileSizeBytes: number | null;
  languageCodes: string[] | null;
  minimumOsVersion: string | null;
  lastUpdateDate: string | null;
  url: string | null;
};

/** Estimates for a month. */
export type AppMarket = {
  estimatedDownloads: number | null;
  estimatedRevenue: number | null;
  sentiment: unknown;
  topCountries: unknown[];
};

/** An app that a store shows beside another. */
export type NeighbourApp = {
  appId: string;
  title: string;
  icon: string | null;
  developer: string;
  rating: number | null;
  /** Google Play's lists have none. */
  reviewsCount: number | null;
};

export type AppIntelligence = {
  app: ListedApp;
  metadata: LooseRecord;
  similarApps: NeighbourApp[];
  /** The hosted service's alone. */
  market?: AppMarket;
};

/** A term under which an app is found, or could be. */
export type KeywordIdea = {
  keyword: string;
  volumeScore: number | null;
  difficulty: number | null;
  opportunity: number | null;
  /** Null where the app isn't found. */
  rank: number | null;
  /** By the store's id of the competitor. */
  competitorRanks: Record<string, number>;
};

/** Scores go from 0 to 100. */
export type KeywordMetrics = {
  volumeScore: number;
  difficulty: number;
  diversity: number | null;
  volatility: number | null;
  dominance: number | null;
  opportunity: number | null;
  resultCount: number | null;
  topAppRating: number | null;
  topAppReviews: number | null;
  /** Measured by the hosted service, or estimated from the store's search. */
  source: 'reference' | 'heuristic';
  updatedAt: string;
};

export type AppKeywords = {
  keywords: KeywordIdea[];
  /** More are being looked for. */
  discovering: boolean;
  /** How many terms have been searched so far, and of how many; `total` is 0 while nobody knows. */
  checked?: number;
  total?: number;
  /** Why the last search ended early. */
  failure?: string | null;
};

export type AppReviewPage = {
  reviews: { author: string; rating: number; title: string; content: string; date: string }[];
  hasMore: boolean;
  page: number;
};

export type CountryRanking = {
  rank: number;
  rankChange1D: number | null;
  country: string;
  countryCode: string;
  reviewsCount: number | null;
};

export type CountryRankings = {
  rankings: CountryRanking[];
  /** The names of those whose charts could not be read. */
  unreadCountries: string[];
};

export type StoreSearchHit = {
  id: string | number;
  appId: string | number;
  storeAppId: string;
  title: string;
  developer: string;
  iconUrl: string | null;
  /** Where the search tells it. */
  category?: string;
};

/** What a list shows of an app. */
export type AppLiveSnapshot = {
  intelligence: { app: { title: string; developer: string; icon: string | null } };
};

type InStore = { appId: string; country: string };

export const storeAppRoutes = {
  /** Before `getMetadata`, whose path fits it too. */
  searchApps: webRoute<
    { q: string; country: string; platform: StorePlatform },
    { apps: StoreSearchHit[] }
  >()('GET', '/apps/search'),
  getLiveSnapshot: webRoute<InStore & { platform: StorePlatform }, AppLiveSnapshot>()(
    'GET',
    '/apps/:appId/live-snapshot',
  ),
  getMetadata: webRoute<InStore, AppMetadata>()('GET', '/apps/:appId'),
  getIntelligence: webRoute<InStore, AppIntelligence>()('GET', '/apps/:appId/intelligence'),
  listSimilar: webRoute<InStore & { platform: StorePlatform; lang?: string }, NeighbourApp[]>()(
    'GET',
    '/apps/:appId/similar',
  ),
  /** With `discover` a search for more begins, and goes on by itself. */
  getKeywords: webRoute<
    InStore & {
      discover: 0 | 1;
      platform?: StorePlatform;
      device?: string;
      theme?: string;
      reason?: string;
      mode?: 'full' | 'lite';
    },
    AppKeywords
  >()('GET', '/orvanta/apps/:appId/keywords'),
  getKeywordMetrics: webRoute<
    { keyword: string; country: string; platform: StorePlatform },
    KeywordMetrics | null
  >()('GET', '/orvanta/keywords/metrics'),
};

/** Asked of the App Store from this machine, and else of the hosted service. */
export const storePageRoutes = {
  listNewestReviews: webRoute<InStore & { sortBy: string }, Omit<AppReviewPage, 'page'>>()(
    'GET',
    '/apps/:appId/reviews',
  ),
  getReviews: webRoute<
    InStore & { page: number; sortBy: string; platform?: StorePlatform },
    AppReviewPage
  >()('GET', '/orvanta/apps/:appId/reviews'),
  getCountryRankings: webRoute<
    { appId: string; chart: string; includeReviews?: 0 | 1; platform?: StorePlatform },
    CountryRankings
  >()('GET', '/apps/:appId/country-rankings'),
};

export const adLibraryRoutes = {
  getAppleAds: webRoute<{ appId: string; datePreset?: string }, AppleAdIntelligence>()(
    'GET',
    '/apps/:appId/apple-ads',
  ),
  getAppleAd: webRoute<{ adId: string; datePreset?: string }, AppleAdVariationDetail>()(
    'GET',
    '/ads/apple/:adId',
  ),
  getMetaAds: webRoute<
    { appId: string; country: string; status: MetaAdStatus },
    MetaAdIntelligence
  >()('GET', '/apps/:appId/meta-ads'),
};
