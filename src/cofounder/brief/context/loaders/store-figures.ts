/** What an app has sold in one store, and how often it was seen there. */

import type { StorePlatform } from '#common/store-platform.ts';
import { optional } from '#server/optional.ts';
import { getAscFigures } from '../../../figures/asc-figures.ts';
import { getGooglePlayFigures } from '../../../figures/google-play-metrics.ts';
import type { StoreVisits } from '../../../figures/store-metrics.ts';
import type { AscMetricsSummary, GooglePlayMetrics } from '../collected-records.ts';

/** Null for what nobody could read, and where nothing is known. */
export type StoreFigures = { analytics: StoreVisits | null } & (
  | { platform: 'apple'; metrics: AscMetricsSummary | null }
  | { platform: 'google'; metrics: GooglePlayMetrics | null }
);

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
  const what = `the figures of ${storeAppId}`;
  const none = { metrics: null, analytics: null };
  if (platform === 'google') {
    const app = { ownerEmail, userId, packageName: storeAppId };
    return { platform, ...(await optional(what, none, getGooglePlayFigures(app))) };
  }
  return {
    platform,
    ...(await optional(what, none, getAscFigures({ userId, appId: storeAppId }))),
  };
}
