/** The owner's accounts at ad networks, and what the ads there cost. */

import type {
  AdAccountRef,
  MetaAdAccount,
  MetaAdsConnectionStatus,
  TikTokAdsConnectionStatus,
} from '../ad-connections.ts';
import type { TikTokPerformance } from '../ads-payloads.ts';
import type { LooseRecord } from '../loose-values.ts';
import { coreRoute } from './route.ts';

/** A page of what Meta itself answers. */
export type MetaPage = { data: LooseRecord[]; paging?: unknown };

type MetaPageOf = { adAccountId: string; limit?: number; after?: string | undefined };

export type MetaInsightsLevel = 'campaign' | 'adset' | 'ad';

export const metaAdsRoutes = {
  getStatus: coreRoute<object, MetaAdsConnectionStatus>()(
    'GET',
    '/connect/meta-ads/credentials/status',
  ),
  saveToken: coreRoute<{ accessToken: string }, MetaAdsConnectionStatus>()(
    'POST',
    '/connect/meta-ads/credentials',
  ),
  disconnect: coreRoute<object, null>()('DELETE', '/connect/meta-ads/credentials'),
  /** As Meta lists them now. */
  listAdAccounts: coreRoute<object, { data: Pick<MetaAdAccount, 'id' | 'name' | 'currency'>[] }>()(
    'GET',
    '/connect/meta-ads/ad-accounts',
  ),
  /** As they were last seen. */
  listStoredAdAccounts: coreRoute<object, MetaAdAccount[]>()(
    'GET',
    '/connect/meta-ads/ad-accounts/stored',
  ),
  selectAdAccounts: coreRoute<
    { adAccountIds: readonly string[]; preferredDefaultId: string },
    AdAccountRef[]
  >()('PUT', '/connect/meta-ads/ad-accounts/selection'),
  listCampaigns: coreRoute<MetaPageOf, MetaPage>()('GET', '/connect/meta-ads/campaigns'),
  listAdSets: coreRoute<MetaPageOf, MetaPage>()('GET', '/connect/meta-ads/adsets'),
  listAds: coreRoute<MetaPageOf, MetaPage>()('GET', '/connect/meta-ads/ads'),
  getInsights: coreRoute<
    MetaPageOf & {
      targetType: 'ad_account';
      level: MetaInsightsLevel;
      since: string;
      until: string;
    },
    /** The first page says how many units of the account's currency a dollar bought on those days. */
    MetaPage & { unitsPerDollar?: number | null }
  >()('GET', '/connect/meta-ads/insights'),
};

export const tiktokAdsRoutes = {
  getStatus: coreRoute<object, TikTokAdsConnectionStatus>()(
    'GET',
    '/connect/tiktok-ads/credentials/status',
  ),
  saveToken: coreRoute<{ accessToken: string; advertiserId: string }, TikTokAdsConnectionStatus>()(
    'POST',
    '/connect/tiktok-ads/credentials',
  ),
  disconnect: coreRoute<object, null>()('DELETE', '/connect/tiktok-ads/credentials'),
  /** Asks TikTok for them, and keeps them. */
  listAdvertisers: coreRoute<object, LooseRecord[]>()('GET', '/connect/tiktok-ads/advertisers'),
  /** Whose ads are shown and changed from now on. */
  selectAdvertiser: coreRoute<{ advertiserId: string }, TikTokAdsConnectionStatus>()(
    'PUT',
    '/connect/tiktok-ads/advertisers/selection',
  ),
  /**
   * Of so many complete days where the advertiser is: the one in use unless one is named. Of the rows, `limit`
   * that follow the first `offset`.
   */
  getPerformance: coreRoute<
    { level: string; days: number; advertiserId?: string; offset?: number; limit?: number },
    TikTokPerformance
  >()('GET', '/connect/tiktok-ads/performance'),
};

export const adsSignInRoutes = {
  /** The owner goes on in the browser at the address, where one is needed. */
  startSignIn: coreRoute<
    { network: 'meta-ads' | 'tiktok-ads' | 'revenuecat' },
    { authorizeUrl?: string; connected?: boolean; alreadyConnected?: boolean }
  >()('GET', '/connect/:network/oauth/start'),
};
