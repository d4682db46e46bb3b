/** Connecting TikTok with a token of the owner's own, and what the advertiser's ads cost. */

import { Hono } from 'hono';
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
import { ownerOf } from '#server/api/requests.ts';
import { ok, type ServerEnv } from '#server/http.ts';

export const tiktokAdsRoutes = new Hono<ServerEnv>()
  .get('/credentials/status', async (c) => ok(c, await getTikTokAdsConnectionStatus(ownerOf(c))))
  .post('/credentials', async (c) => {
    const ownerEmail = ownerOf(c);
    const body = c.get('body');
    const accessToken = trimmedText(body.accessToken);
    const advertiserId = trimmedText(body.advertiserId);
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
  })
  .delete('/credentials', async (c) => {
    await deleteTikTokAdsConnection(ownerOf(c));
    return ok(c, null);
  })
  .get('/advertisers', async (c) => {
    const connection = await requireTikTokAds(ownerOf(c));
    const stored = await getStoredTikTokAdvertisers(connection.ownerEmail);
    const ids = stored.map((advertiser) => advertiser.advertiser_id);
    const advertisers = await getTikTokAdvertiserInfo(connection, ids);
    await upsertTikTokAdvertisers(connection.ownerEmail, advertisers);
    return ok(c, advertisers);
  })
  .get('/performance', async (c) => {
    const connection = await requireTikTokAds(ownerOf(c));
    const { level, from, to, days, advertiserId } = c.req.query();
    const advertiser = await resolveTikTokAdvertiser(connection, advertiserId);
    const performance = await getTikTokAdsPerformance({
      token: connection,
      advertiserId: advertiser.advertiser_id,
      level: (level ?? 'campaign') as TikTokLevel,
      ...(from && to && { from, to }),
      ...(days && { days: Number(days) }),
      currency: advertiser.currency,
    });
    return ok(c, performance);
  });

const invalidInput = (code: string, message: string) =>
  new TikTokMarketingError(400, code, message);
