/** How the product is doing in the other store, so that the briefing is about the product. */

import type { KeywordMovers } from '#common/keyword-movers.ts';
import { parseStorePlatform, type StorePlatform } from '#common/store-platform.ts';
import { getOtherPlatformSiblingListing } from '#server/app-lookup.ts';
import { optional } from '#server/optional.ts';
import { getKeywordMovers } from '../../../figures/keyword-movers.ts';
import { getRecentReviews, type StoreReview } from '../../../figures/reviews-and-competitors.ts';
import type { SiblingPlatformSnapshot } from '../collected-records.ts';
import { readStoreFigures, type StoreFigures } from './store-figures.ts';

export type SiblingSnapshot = Omit<SiblingPlatformSnapshot, 'platform' | 'metrics'> &
  StoreFigures & {
    /** Null when nobody could read them. */
    recentReviews: StoreReview[] | null;
    keywordMovers: KeywordMovers | null;
  };

/** A smaller move says nothing. */
const MIN_MOVE = 5;

type Context = {
  ownerEmail: string;
  appId: string;
  platform: StorePlatform;
  country: string;
  /** Under which the account's day figures are kept. */
  userId: string;
};

/** Null for a product that is in one store only. */
export async function loadSiblingPlatformSnapshot(
  { ownerEmail, appId, platform, country, userId }: Context,
  since: Date,
): Promise<SiblingSnapshot | null> {
  const sibling = await getOtherPlatformSiblingListing(ownerEmail, appId, platform);
  if (!sibling) return null;
  const isGoogle = parseStorePlatform(sibling.platform) === 'google';
  // The App Store's id is the app's own.
  const storeAppId = sibling.storeAppId ?? (isGoogle ? null : sibling.appId);
  if (!storeAppId) return null;
  const app = { ownerEmail, appId: sibling.appId, country };
  const read = <Value>(what: string, reading: Promise<Value>) =>
    optional(`${what} of the other store`, null, reading);
  const [recentReviews, movers] = await Promise.all([
    read('reviews', getRecentReviews(app, since)),
    read('keywords', getKeywordMovers(app)),
  ]);
  const snapshot = {
    appId: sibling.appId,
    storeAppId,
    appName: sibling.appName ?? storeAppId,
    recentReviews,
    keywordMovers: movers && withNotableMoves(movers),
  };
  const store = { ownerEmail, userId, storeAppId, platform: parseStorePlatform(sibling.platform) };
  return { ...snapshot, ...(await readStoreFigures(store)) };
}

function withNotableMoves(movers: KeywordMovers): KeywordMovers {
  const notable = (list: 'topGainers' | 'topLosers') =>
    movers[list].filter(({ delta }) => Math.abs(delta) >= MIN_MOVE);
  return { ...movers, topGainers: notable('topGainers'), topLosers: notable('topLosers') };
}
