/** Sign-in and calls to the hosted service. */

import type { KeywordDensity, KeywordTrend, RankedApps } from '#common/api/keywords.ts';
import type { ApiBase } from '#common/api/route.ts';
import type { StoreListing } from '#common/api/user-apps.ts';

/** Where the hosted service is, settled once when the application starts. */
export type HostedService = {
  databaseUrl: string;
  databaseKey: string;
  webApi: string;
  /** Ends in `/v1`. */
  coreApi: string;
  signIn: string;
  callbackUrl: string;
  /** The application's own service on this machine, there because no other is configured. */
  isLocal: boolean;
};

/** The auth client's own name for the session in its storage. */
export function sessionStorageKey({ databaseUrl }: Pick<HostedService, 'databaseUrl'>): string {
  return `sb-${new URL(databaseUrl).hostname.split('.')[0]}-auth-token`;
}

/** The code of a failure to read that storage, or a key, before the user has unlocked the keychain. */
export const KEYCHAIN_CLOSED = 'KEYCHAIN_CLOSED';

/** In the same storage pages keep the id of the workspace in use: every hosted call names it. */
export const ACTIVE_WORKSPACE_KEY = 'orvanta-active-workspace';

/** The form in which every forwarded HTTP reply reaches a page. */
export type ApiProxyResult<Data = unknown> = { ok: boolean; status: number; data: Data };

export type AuthenticatedRequest = {
  method: string;
  path: string;
  body?: unknown;
  accessToken: string;
  apiBase: ApiBase;
  /** The workspace in use unless said otherwise. */
  workspaceId?: string | null;
  /** The workspace in use belongs to somebody else. */
  isOthersWorkspace?: boolean;
};

export type StoreListingRequest = {
  rowId: string;
  country?: string;
  refresh?: boolean;
  device?: string;
  /** The auth client's session record. */
  session: Record<string, unknown>;
};

type KeywordQuery = { keyword: string; country: string; platform: string };

export type HostedServiceRequests = {
  loginWithOAuth: (authorizeUrl: string) => Promise<{ code?: string; error?: string }>;
  authStorageGet: (key: string) => Promise<string | null>;
  /** Null removes the entry. */
  authStorageSet: (key: string, value: string | null) => Promise<void>;
  callAuthenticatedApi: (request: AuthenticatedRequest) => Promise<ApiProxyResult>;
  /** Without a listing where the store has no such app. */
  syncStoreListing: (request: StoreListingRequest) => Promise<{ listing?: StoreListing }>;
  getKeywordTrends: (
    query: KeywordQuery & { appId: string; days?: number },
  ) => Promise<KeywordTrend | null>;
  getKeywordRanks: (query: KeywordQuery) => Promise<RankedApps | null>;
  getKeywordRanksHistory: (query: KeywordQuery & { days?: number }) => Promise<KeywordDensity[]>;
  openExternal: (url: string) => Promise<void>;
};
