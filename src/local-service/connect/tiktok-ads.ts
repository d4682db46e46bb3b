/** Connecting TikTok with a token of the owner's own, and what the advertiser's ads cost. */

import type { TikTokAdsConnection } from '#common/ad-connections.ts';
import type { AdsPerformanceRow } from '#common/ads-payloads.ts';
import type { tiktokAdsRoutes } from '#common/api/ad-networks.ts';
import { type LooseRecord, trimmedText } from '#common/loose-values.ts';
import {
  deleteTikTokAdsConnection,
  getStoredTikTokAdvertisers,
  getTikTokAdsConnectionStatus,
  requireTikTokAds,
  resolveTikTokAdvertiser,
  saveTikTokAdsConnection,
  setDefaultTikTokAdvertiser,
  upsertTikTokAdvertisers,
} from '#integrations/tiktok-ads/connection-store.ts';
import {
  getTikTokAdvertiserInfo,
  getTikTokAuthorizedAdvertisers,
  TikTokMarketingError,
} from '#integrations/tiktok-ads/marketing-client.ts';
import { getTikTokAdsPerformance, type TikTokLevel } from '#integrations/tiktok-ads/performance.ts';
import type { Handlers } from '#server/api/area.ts';
import { ownerOf } from '#server/api/requests.ts';
import { cache } from '#server/cache.ts';
import { config } from '#server/config/config.ts';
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
    const { ownerEmail, defaultAdvertiserId } = connection;
    const advertisers = await getTikTokAdvertiserInfo(connection, await reachedBy(connection));
    await upsertTikTokAdvertisers(ownerEmail, advertisers);
    const first = trimmedText(advertisers[0]?.advertiser_id);
    if (!defaultAdvertiserId && first) await setDefaultTikTokAdvertiser(ownerEmail, first);
    return ok(c, advertisers);
  },
  selectAdvertiser: async (c, given) => {
    const { ownerEmail } = await requireTikTokAds(ownerOf(c));
    const stored = await getStoredTikTokAdvertisers(ownerEmail);
    const chosen = stored.find((one) => one.advertiser_id === given.advertiserId);
    if (!chosen) {
      throw invalidInput('TIKTOK_NO_ADVERTISER', 'This connection does not reach that advertiser.');
    }
    await setDefaultTikTokAdvertiser(ownerEmail, chosen.advertiser_id);
    return ok(c, await getTikTokAdsConnectionStatus(ownerEmail));
  },
  getPerformance: async (c, { level, days, advertiserId, offset, limit }) => {
    const connection = await requireTikTokAds(ownerOf(c));
    const asked = trimmedText(advertiserId) ?? undefined;
    const advertiser = await resolveTikTokAdvertiser(connection, asked);
    const read = () =>
      getTikTokAdsPerformance({
        token: connection,
        advertiserId: advertiser.advertiser_id,
        level: level as TikTokLevel,
        days: Number(days),
        timeZone: advertiser.timezone,
        currency: advertiser.currency,
      });
    const first = Number(offset ?? 0);
    const { ownerEmail } = connection;
    const key = `tiktok-ads-parts:${ownerEmail}:${advertiser.advertiser_id}:${level}:${days}`;
    // Whoever begins wants the newest; the parts that follow are those of the same answer.
    if (first === 0) cache.invalidate(key);
    const performance = await cache.get(key, PARTS_MS, read);
    const last = limit ? first + Number(limit) : undefined;
    return ok(c, { ...performance, rows: performance.rows.slice(first, last).map(withoutUnknown) });
  },
};

const PARTS_MS = 60_000;

const withoutUnknown = (row: AdsPerformanceRow) =>
  Object.fromEntries(Object.entries(row).filter(([, value]) => value !== null)) as typeof row;

/** TikTok tells only the app through which somebody signed in; an own token reaches what was named with it. */
async function reachedBy(connection: TikTokAdsConnection): Promise<string[]> {
  const { appId, appSecret } = config.tiktokMarketing;
  const advertisers: readonly LooseRecord[] =
    appId && appSecret
      ? await getTikTokAuthorizedAdvertisers(connection)
      : await getStoredTikTokAdvertisers(connection.ownerEmail);
  return advertisers.flatMap((one) => trimmedText(one.advertiser_id) ?? []);
}

const invalidInput = (code: string, message: string) =>
  new TikTokMarketingError(400, code, message);
