/** An app's days in its store, one by one, whichever store that is. */

import { appStoreFigures } from '#common/app-store-figures.ts';
import { googlePlayFigures } from '#common/google-play-figures.ts';
import type { DailyFigure, Period } from '#common/periods.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { readAppStoreDays } from './app-store-days.ts';
import { readGooglePlayDays } from './google-play-days.ts';

export type AppInItsStore = {
  ownerEmail: string;
  userId: string;
  platform: StorePlatform;
  storeAppId: string;
};

/** Revenue is what the App Store pays of it, and on Google Play what customers paid. */
export type StoreHistory = Record<
  'downloads' | 'revenue' | 'impressions' | 'pageViews',
  DailyFigure | null
>;

export async function readStoreHistory(
  { ownerEmail, userId, platform, storeAppId }: AppInItsStore,
  period: Period,
): Promise<StoreHistory> {
  if (platform === 'google') {
    const app = { ownerEmail, userId, packageName: storeAppId };
    const figures = googlePlayFigures(await readGooglePlayDays(app, period), period);
    const { installs: downloads, revenue, listing_visitors: pageViews } = figures;
    // Only visitors of the listing are counted there.
    return { downloads, revenue, impressions: null, pageViews };
  }
  const days = await readAppStoreDays({ userId, appId: storeAppId }, period);
  const { downloads, proceeds, impressions, page_views } = appStoreFigures(days, period);
  return { downloads, revenue: proceeds, impressions, pageViews: page_views };
}
