/** Copies what the advertiser's TikTok ads cost and brought into the local store. */

import { tiktokCoverage } from '#common/ads-payloads.ts';
import { tiktokAdsRoutes } from '#common/api/ad-networks.ts';
import { counted } from '#common/counted.ts';
import { readTikTokLevel } from '#common/tiktok-ads-reading.ts';
import { countProgress } from '#main/datasets/progress.ts';
import type { SyncResult } from '#main/datasets/syncs.ts';
import { askConnectApi, SYNC_DAYS } from './connect-api.ts';
import { writeSnapshot } from './snapshots.ts';

const LEVELS = ['campaign', 'adgroup', 'ad'];

const ask = askConnectApi('TikTok Ads');

export async function syncTikTokAds(): Promise<SyncResult> {
  const status = await ask(tiktokAdsRoutes.getStatus, {});
  const advertiserId = status.connected && status.defaultAdvertiserId;
  if (!advertiserId) {
    throw new Error(
      'TikTok Ads is connected, but no default advertiser is selected. Reconnect TikTok Ads or choose a default advertiser in Ads integrations.',
    );
  }
  const advance = countProgress('TikTok Ads', LEVELS.length, 'list');
  let rows = 0;
  for (const level of LEVELS) {
    const payload = await readTikTokLevel(ask, { days: SYNC_DAYS, level, advertiserId });
    const warnings = [...tiktokCoverage(status), ...payload.warnings];
    writeSnapshot('tiktok_ads_level_snapshots', SYNC_DAYS, { ...payload, warnings });
    rows += payload.rows.length;
    advance();
  }
  const message = `TikTok Ads synced (${SYNC_DAYS}d window, ${counted(rows, 'row')}).`;
  return { rows, failures: [], message };
}
