/** The owner's accounts at stores and the services around them, with their keys. */

import type {
  MetaAdAccount,
  MetaAdsConnection,
  TikTokAdsConnection,
  TikTokAdvertiser,
} from './ad-connections.ts';

export type StoreAccountKeys = {
  app_store_connect: {
    issuerId: string;
    keyId: string;
    privateKey: string;
    vendorNumber: string | null;
  };
  google_play: {
    clientEmail: string;
    privateKey: string;
    projectId: string | null;
    clientId: string | null;
    /** Where the bulk reports lie. */
    reportsBucket: string | null;
  };
  apple_search_ads: {
    clientId: string;
    teamId: string;
    keyId: string;
    orgId: string;
    privateKey: string;
  };
  /** One account a project, in the order of the keys. */
  revenuecat: {
    secretKey: string;
    /** Null until the key was asked what it reaches. */
    projectId: string | null;
    projectName: string | null;
  };
  superwall: { secretKey: string };
  dataforseo: { login: string; password: string };
  meta_ads: MetaAdsConnection & { adAccounts: MetaAdAccount[] };
  tiktok_ads: TikTokAdsConnection & { advertisers: TikTokAdvertiser[] };
};

export type StoreProvider = keyof StoreAccountKeys;

/** What an owner can have the hosted service keep as well; whoever signs in to an ad network does it there. */
export type KeptKeys = Omit<StoreAccountKeys, 'dataforseo' | 'meta_ads' | 'tiktok_ads'>;

/** How the latest sync of one capability ended. */
export type AccountSync = {
  capability: string;
  status: 'running' | 'success' | 'error';
  startedAt: string;
  message: string | null;
  /** When one last succeeded, this one or an earlier. */
  succeededAt: string | null;
};

export type StoreAccount<Provider extends StoreProvider = StoreProvider> =
  StoreAccountKeys[Provider] & {
    savedAt: string | null;
    syncs: AccountSync[];
  };

/** What is connected can be told without the keychain, so it is known at once. */
export type StoreConnection = { provider: StoreProvider; savedAt: string | null };
