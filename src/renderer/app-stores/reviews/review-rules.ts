/** What a review offers to its app's owner, and how the page speaks of it. */

import type { OwnedReview } from '#bridge/reviews.ts';
import { languageName } from '#common/english-names.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { DAY_MS } from '#common/times.ts';
import { alpha3ToAlpha2, countryDisplayName } from '#renderer/data/countries.tsx';
import { langToCountry } from '#renderer/data/language-storefronts.ts';
import { formatNumber } from '#renderer/ui/formatters.ts';

const WEEK_MS = 7 * DAY_MS;

export const canReplyViaApi = ({ replyable }: OwnedReview): boolean => replyable;

/** Google's interface takes no answer to it any more. */
export const shouldOpenPlayConsole = ({ platform, replyable, createdAt }: OwnedReview): boolean =>
  platform === 'google' && !replyable && !(Date.parse(createdAt ?? '') > Date.now() - WEEK_MS);

export const googlePlayConsoleReviewsUrl = (packageName: string): string =>
  `https://play.google.com/console/developers/app/user-feedback/reviews?package=${encodeURIComponent(packageName)}`;

/** The App Store names the storefront, Google Play the language. */
export function territoryFlagCode(platform: StorePlatform, territory: string): string | null {
  if (platform === 'apple') return alpha3ToAlpha2(territory);
  const region = /[-_]([a-z]{2})$/i.exec(territory)?.[1];
  return region?.toUpperCase() ?? langToCountry(territory);
}

/** "Mexico" for a storefront, "Spanish" for a language. */
export function territoryName(platform: StorePlatform, territory: string): string {
  if (platform === 'google') return languageName(territory.replace('_', '-'));
  return countryDisplayName(alpha3ToAlpha2(territory) ?? territory);
}

export const fullStars = (rating: number): number => Math.min(Math.max(Math.round(rating), 0), 5);

export function buildReviewsSourceDetail(
  platform: StorePlatform,
  { liveCount, bulkCount }: { liveCount: number; bulkCount: number },
): string | null {
  if (platform === 'apple') return null;
  const [live, bulk] = [liveCount, bulkCount].map((count) => formatNumber(count));
  if (bulkCount === 0) return liveCount > 0 ? `${live} from live API (last 7 days)` : null;
  return liveCount > 0
    ? `${live} recent from API · ${bulk} from local cache`
    : `${bulk} from local cache`;
}
