/** The tokens of ad networks, which this service keeps, for the processes of the same machine. */

import type { LocalServiceQuestions } from '#common/local-service-messages.ts';
import {
  getMetaAdsConnectionFull,
  getStoredMetaAdAccounts,
} from '#integrations/meta-ads/connection-store.ts';
import {
  getStoredTikTokAdvertisers,
  getTikTokAdsConnectionFull,
} from '#integrations/tiktok-ads/connection-store.ts';

/** Goes over the process channel alone: no page may ask for it. */
export const readAdAccounts: LocalServiceQuestions['adAccounts'] = async (of) => {
  const { provider, ownerEmail } = of;
  if (provider === 'meta_ads') {
    const connection = await getMetaAdsConnectionFull(ownerEmail);
    if (!connection) return [];
    return [{ ...connection, adAccounts: await getStoredMetaAdAccounts(ownerEmail) }];
  }
  const connection = await getTikTokAdsConnectionFull(ownerEmail);
  if (!connection) return [];
  return [{ ...connection, advertisers: await getStoredTikTokAdvertisers(ownerEmail) }];
};
