/** Reviews of the user's own apps. */

import type { DataMode } from '#common/providers.ts';
import type { StorePlatform } from '#common/store-platform.ts';

export type OwnedReview = {
  id: string;
  platform: StorePlatform;
  /** From 1 to 5 stars; 0 when the store gives none. */
  rating: number;
  title: string | null;
  body: string;
  author: string;
  createdAt: string | null;
  hasReply: boolean;
  replyText: string | null;
  replyAt: string | null;
  appVersion: string | null;
  /** The App Store's three-letter storefront, or the language of a Google Play review. */
  territory: string | null;
  /** Whether the store takes a reply; absent on reviews read live from the App Store. */
  replyable?: boolean;
};

export type OwnedReviewsQuery = {
  platform: StorePlatform;
  /** The App Store id or the Google Play package name. */
  appId: string;
  bundleId?: string;
  /** Of the page before. */
  pageToken?: string;
  mode?: DataMode;
  accessToken?: string;
  limit?: number;
};

export type OwnedReviewsPayload = {
  reviews: OwnedReview[];
  nextPageToken: string | null;
  source: DataMode;
  live: boolean;
  liveCount: number;
  /** These two for Google Play only. */
  bulkCount?: number;
  cacheAvailable?: boolean;
};

export type ReviewRequests = {
  getOwnedReviews: (query: OwnedReviewsQuery) => Promise<OwnedReviewsPayload>;
};
