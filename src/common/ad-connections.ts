/**
 * What the owner has connected at Meta and TikTok. Its tokens lie with the service that the owner signs
 * in to, not in the keychain.
 */

export const AD_NETWORKS = ['meta_ads', 'tiktok_ads'] as const;

export type AdNetwork = (typeof AD_NETWORKS)[number];

export const isAdNetwork = (provider: string): provider is AdNetwork =>
  (AD_NETWORKS as readonly string[]).includes(provider);

export type MetaAdsConnection = {
  ownerEmail: string;
  metaUserId: string;
  metaUserName: string | null;
  accessToken: string;
  tokenType: string;
  /** With commas between them. */
  scopes: string | null;
  /** Null for a token without an end, here and below. */
  expiresAt: string | null;
  /** Whoever names no account means this one. */
  defaultAdAccountId: string | null;
  defaultAdAccountName: string | null;
};

export type AdAccountRef = { id: string; name: string | null };

export type MetaAdAccount = {
  /** With `act_` before it; `account_id` is without. */
  id: string;
  account_id: string | null;
  name: string | null;
  account_status: number | null;
  currency: string | null;
  timezone_name: string | null;
  business_id: string | null;
  business_name: string | null;
  /** The owner works with it. */
  selected: boolean;
};

/** What pages and models may know. */
export type MetaAdsConnectionStatus =
  | { connected: false }
  | {
      connected: true;
      /** Whose interface the token is for. */
      provider: 'direct' | 'partner';
      metaUserId: string | null;
      metaUserName: string | null;
      scopes: string | null;
      expiresAt: string | null;
      defaultAdAccountId: string | null;
      defaultAdAccountName: string | null;
      selectedAdAccounts: AdAccountRef[];
      lastVerifiedAt: string | null;
      lastError: string | null;
      syncStatus: string | null;
    };

export type TikTokAdsConnection = {
  ownerEmail: string;
  coreUserId: string | null;
  userName: string | null;
  accessToken: string;
  refreshToken: string | null;
  scopes: string | null;
  expiresAt: string | null;
  refreshExpiresAt: string | null;
  defaultAdvertiserId: string | null;
  defaultAdvertiserName: string | null;
};

export type TikTokAdvertiser = {
  advertiser_id: string;
  name: string | null;
  currency: string | null;
  timezone: string | null;
  status: string | null;
  company: string | null;
  role: string | null;
};

export type TikTokAdsConnectionStatus =
  | { connected: false; advertiserCount: 0 }
  | {
      connected: true;
      coreUserId: string | null;
      userName: string | null;
      scopes: string | null;
      expiresAt: string | null;
      refreshExpiresAt: string | null;
      defaultAdvertiserId: string | null;
      defaultAdvertiserName: string | null;
      advertiserCount: number;
      lastVerifiedAt: string | null;
      lastError: string | null;
      syncStatus: string | null;
    };
