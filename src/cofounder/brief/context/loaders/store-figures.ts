/** What an app has sold in one store, and how often it was seen there. */

import type { StorePlatform } from '#common/store-platform.ts';
import { optional } from '#server/optional.ts';
import {
  type AscAnalyticsSummary,
  getAscAnalytics,
  getAscMetrics,
} from '../../../figures/asc-figures.ts';
import {
  type GooglePlayStoreAnalytics,
  getGooglePlayMetrics,
  getGooglePlayStoreAnalytics,
} from '../../../figures/google-play-metrics.ts';
import type { AscMetricsSummary, GooglePlayMetrics } from '../collected-records.ts';

/** Null for what nobody could read, and where nothing is known. */
export type StoreFigures =
  | {
      platform: 'apple';
      metrics: AscMetricsSummary | null;
      analytics: AscAnalyticsSummary | null;
    }
  | {
      platform: 'google';
      metrics: GooglePlayMetrics | null;
      analytics: GooglePlayStoreAnalytics | null;
    };

export async function readStoreFigures({
  platform,
  ownerEmail,
  userId,
  storeAppId,
}: {
  platform: StorePlatform;
  ownerEmail: string;
  /** Under which the account's day figures are kept. */
  userId: string;
  storeAppId: string;
}): Promise<StoreFigures> {
  const read = <Value>(what: string, reading: Promise<Value>) =>
    optional(`${what} of ${storeAppId}`, null, reading);
  if (platform === 'google') {
    const [metrics, analytics] = await Promise.all([
      read('the figures', getGooglePlayMetrics(ownerEmail, storeAppId)),
      read('the visits', getGooglePlayStoreAnalytics(ownerEmail, storeAppId)),
    ]);
    return { platform, metrics, analytics };
  }
  const stored = { userId, appId: storeAppId };
  const [metrics, analytics] = await Promise.all([
    read('the figures', getAscMetrics(stored)),
    read('the visits', getAscAnalytics(stored)),
  ]);
  return { platform, metrics, analytics };
}
