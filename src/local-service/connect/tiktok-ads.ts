/** Connecting TikTok with a token of the owner's own, and what the advertiser's ads cost. */

import type { tiktokAdsRoutes } from '#common/api/ad-networks.ts';
import { trimmedText } from '#common/loose-values.ts';
import {
  deleteTikTokAdsConnection,
  getStoredTikTokAdvertisers,
  getTikTokAdsConnectionStatus,
  requireTikTokAds,
  resolveTikTokAdvertiser,
  saveTikTokAdsConnection,
  upsertTikTokAdvertisers,
} from '#integrations/tiktok-ads/connection-store.ts';
import {
  getTikTokAdvertiserInfo,
  TikTokMarketingError,
} from '#integrations/tiktok-ads/marketing-client.ts';
import { getTikTokAdsPerformance, type TikTokLevel } from '#integrations/tiktok-ads/performance.ts';
import type { Handlers } from '#server/api/area.ts';
import { ownerOf } from '#server/api/requests.ts';
import { ok } from '#server/http.ts';

export const tiktokAds: Handlers<typeof tiktokAdsRoutes> = {
  getStatus: async (c) => ok(c, await getTikTokAdsConnectionStatus(ownerOf(c))),
  saveToken: async (c, given) => {
    const ownerEmail = ownerOf(c);
    const accessToken = trimmedText(given.accessToken);
    const advertiserId = trimmedText(given.advertiserId);
    if (!accessToken || !advertiserId) {
      throw invalidInput('TIKTOK_TOKEN_REQUIRED', 'Access token and advertiser ID are required.');
    }
    const advertisers = await getTikTokAdvertiserInfo({ accessToken }, [advertiserId]);
    const [advertiser] = advertisers;
    if (!advertiser) {
      throw invalidInput('TIKTOK_NO_ADVERTISER', 'This token does not reach that advertiser.');
    }
    await saveTikTokAdsConnection({
      ownerEmail,
      accessToken,
      defaultAdvertiserId: advertiserId,
      defaultAdvertiserName: trimmedText(advertiser.name),
    });
    await upsertTikTokAdvertisers(ownerEmail, advertisers);
    return ok(c, await getTikTokAdsConnectionStatus(ownerEmail));
  },
  disconnect: async (c) => {
    await deleteTikTokAdsConnection(ownerOf(c));
    return ok(c, null);
  },
  listAdvertisers: async (c) => {
    const connection = await requireTikTokAds(ownerOf(c));
    const stored = await getStoredTikTokAdvertisers(connection.ownerEmail);
    const ids = stored.map((advertiser) => advertiser.advertiser_id);
    const advertisers = await getTikTokAdvertiserInfo(connection, ids);
    await upsertTikTokAdvertisers(connection.ownerEmail, advertisers);
    return ok(c, advertisers);
  },
  getPerformance: async (c, { level, from, to, advertiserId }) => {
    const connection = await requireTikTokAds(ownerOf(c));
    const asked = trimmedText(advertiserId) ?? undefined;
    const advertiser = await resolveTikTokAdvertiser(connection, asked);
    const performance = await getTikTokAdsPerformance({
      token: connection,
      advertiserId: advertiser.advertiser_id,
      level: level as TikTokLevel,
      from: String(from),
      to: String(to),
      currency: advertiser.currency,
    });
    return ok(c, performance);
  },
};

const invalidInput = (code: string, message: string) =>
  new TikTokMarketingError(400, code, message);
