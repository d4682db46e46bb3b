/** Where apps stand in the stores' own searches, checked from this machine. */

import type { StorePlatform } from '#common/store-platform.ts';

export type RankCheck = {
  checkedAt: string;
  /** Null when the app wasn't among the results, or none is tracked. */
  rank: number | null;
  resultCount: number | null;
};

export type RankedApp = {
  rank: number;
  storeAppId: string;
  title: string | null;
  developer: string | null;
  iconUrl: string | null;
  rating: number | null;
  /** Google Play gives none. */
  reviews: number | null;
};

export type LocalKeywordRow = {
  id: string;
  /** Empty where only the competing apps are recorded. */
  appStoreId: string;
  platform: StorePlatform;
  appName: string | null;
  keyword: string;
  country: string;
  /** These three are of the latest check. */
  currentRank: number | null;
  resultCount: number | null;
  lastCheckedAt: string | null;
  previousRank: number | null;
};

export type LocalKeywordDetails = LocalKeywordRow & {
  /** How many there were in all. */
  checks: number;
  /** Of the newest checks, the oldest first. */
  history: RankCheck[];
  /** Of the latest successful check. */
  rankedApps: RankedApp[];
};

export type KeywordRankSort =
  'added' | 'keyword' | 'app' | 'store' | 'rank' | 'change' | 'pool' | 'lastCheck';

export type KeywordRankPage = {
  /** In its text or its app's name. */
  search?: string;
  offset?: number;
  /** The newest keyword first unless something else is asked for. Unknown values come last. */
  sort?: { key: KeywordRankSort; isDescending: boolean };
};

export type KeywordRankData = {
  /** In the order that was asked for, with its app's picture where the store's search shows the app. */
  rows: (LocalKeywordRow & { iconUrl: string | null })[];
  /** How many are tracked or found, of which `rows` are a part. */
  rowCount: number;
  lastRefreshedAt: string | null;
  /** How far a refresh of many keywords has come; null while none runs. */
  refresh: { done: number; total: number } | null;
};

export type NewTrackedKeyword = {
  keyword: string;
  platform: string;
  country?: string;
  appStoreId?: string;
  appName?: string | null;
};

export type KeywordRefresh = {
  refreshed: number;
  failed: number;
  total: number;
  /** Why the first that failed did so. */
  failure: string | null;
};

export type KeywordTrackerRequests = {
  getKeywordRankData: (page?: KeywordRankPage) => Promise<KeywordRankData>;
  /** Null for one that has been removed. */
  getTrackedKeyword: (id: string) => Promise<LocalKeywordDetails | null>;
  /** Fails for an empty keyword; one that is tracked already stays as it is. */
  addTrackedKeyword: (keyword: NewTrackedKeyword) => Promise<void>;
  /** With its checks; whether it was there. */
  removeTrackedKeyword: (id: string) => Promise<boolean>;
  /** All, or those of one app. Each check is stored as it ends. */
  refreshKeywordRanks: (appStoreId?: string) => Promise<KeywordRefresh>;
  refreshTrackedKeyword: (id: string) => Promise<void>;
};
