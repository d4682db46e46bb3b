/** The owner's Google Play reviews as the screen lists them: Google's own with those of the reports. */

import type { OwnedReview, OwnedReviewsPayload, OwnedReviewsQuery } from '#bridge/reviews.ts';
import { requestOf } from '#common/api/request.ts';
import { ownedReviewRoutes } from '#common/api/store-accounts.ts';
import { errorMessage } from '#common/error-message.ts';
import { trimmedText } from '#common/loose-values.ts';
import type { DataMode } from '#common/providers.ts';
import { ServiceError } from '#common/service-error.ts';
import { HOUR_MS } from '#common/times.ts';
import { type GooglePlayReviewsPage, listReviews } from '#integrations/google-play/client.ts';
import {
  type BulkReviewRow,
  bulkRowToOwnedReview,
  everyLiveReview,
  type LiveReviewsPage,
  mayMeetSince,
  mergeGooglePlayReviews,
  normalizeGooglePlayReviews,
} from '#integrations/google-play/reviews.ts';
import type { Cloud } from '#main/account/cloud.ts';
import { readStore } from '#main/databases/store-reader.ts';
import { getGooglePlayCreds } from '#main/datasets/sync-engine.ts';

const LIVE_PAGE = 100;

type BulkReviews = { rows: BulkReviewRow[]; count: number };

/** Of many thousands only what a page needs: all that may meet Google's own, and the newest before. */
export function readBulkGooglePlayReviews(
  packageName: string,
  { since, limit }: { since: number; limit: number },
): BulkReviews {
  const day = Number.isFinite(since) ? new Date(since).toISOString() : '9999';
  const read = readStore('google_play', (store): BulkReviews | null => {
    if (!store.has('google_play_reviews')) return null;
    const rows = (where: string, ...values: (string | number)[]) =>
      store.all<BulkReviewRow>(
        `SELECT review_id, author_name, reviewer_language, star_rating, review_title, review_text,
           review_last_modified_at, app_version_name, developer_reply_text,
           developer_reply_last_modified_at
         FROM google_play_reviews WHERE package_name = ? AND ${where}`,
        packageName,
        ...values,
      );
    const newestBefore =
      'review_last_modified_at < ? ORDER BY review_last_modified_at DESC, review_id DESC LIMIT ?';
    const counted = store.get<{ count: number }>(
      'SELECT count(*) AS count FROM google_play_reviews WHERE package_name = ?',
      packageName,
    );
    return {
      rows: [
        ...rows('(review_last_modified_at >= ? OR review_last_modified_at IS NULL)', day),
        ...rows(newestBefore, day, limit),
      ],
      count: counted?.count ?? 0,
    };
  });
  return read ?? { rows: [], count: 0 };
}

export const NO_SERVICE_ACCOUNT =
  'Google Play service account not configured. Save credentials in Settings → Connections.';

type PageOptions = { limit?: number; pageToken?: string | null };

export async function fetchGooglePlayReviewsLocalPage(
  packageName: string,
  { limit = LIVE_PAGE, pageToken }: PageOptions = {},
): Promise<LiveReviewsPage> {
  const account = await getGooglePlayCreds();
  if (!account) throw new Error(NO_SERVICE_ACCOUNT);
  const options = { maxResults: limit, pageToken };
  return normalizeGooglePlayReviews(await listReviews(account, packageName, options));
}

export async function fetchGooglePlayReviewsCloudPage(
  packageName: string,
  { limit = LIVE_PAGE, pageToken }: PageOptions,
  cloud: Cloud,
  accessToken: string,
): Promise<LiveReviewsPage> {
  const asked = { packageName, limit, ...(pageToken && { pageToken }) };
  const page = await cloud({
    ...requestOf(ownedReviewRoutes.listGoogleReviews, asked),
    accessToken,
    failure: 'Google Play reviews failed',
  });
  return normalizeGooglePlayReviews((page ?? {}) as GooglePlayReviewsPage);
}

export type ReviewsAccess = { mode: DataMode; cloud: Cloud | null; accessToken?: string };

export async function fetchAllGooglePlayLiveReviews(
  packageName: string,
  { mode, cloud, accessToken }: ReviewsAccess,
): Promise<OwnedReview[]> {
  const token = trimmedText(accessToken);
  const readPage = (pageToken: string | null) => {
    if (mode === 'local' || !cloud) {
      return fetchGooglePlayReviewsLocalPage(packageName, { pageToken });
    }
    if (!token) throw new Error('Sign in required for cloud Google Play reviews.');
    return fetchGooglePlayReviewsCloudPage(packageName, { pageToken }, cloud, token);
  };
  return everyLiveReview(readPage);
}

type LiveReviews = Pick<OwnedReviewsPayload, 'source' | 'liveError'> & { reviews: OwnedReview[] };

/** What keeps the owner's own key from being answered may not stop the hosted service. */
async function readLiveReviews(packageName: string, access: ReviewsAccess): Promise<LiveReviews> {
  const { mode, cloud, accessToken } = access;
  const read = async (source: DataMode): Promise<LiveReviews> => {
    const reviews = await fetchAllGooglePlayLiveReviews(packageName, { ...access, mode: source });
    return { reviews, source, liveError: null };
  };
  const failed = (error: unknown): LiveReviews => ({
    reviews: [],
    source: mode,
    liveError: errorMessage(error) || 'Failed to load live Google Play reviews',
  });
  try {
    return await read(mode);
  } catch (error) {
    const canGoOn = mode === 'local' && cloud && trimmedText(accessToken);
    return canGoOn ? read('cloud').catch(failed) : failed(error);
  }
}

/** Google answers 200 such requests an hour for each app: older pages go on with what the first one has read. */
const LATELY_MS = HOUR_MS / 4;
const lately = new Map<string, { readAt: number; live: LiveReviews }>();

async function liveReviewsOf(
  packageName: string,
  offset: number,
  access: ReviewsAccess,
): Promise<LiveReviews> {
  const key = `${access.mode} ${packageName}`;
  const known = offset > 0 ? lately.get(key) : undefined;
  if (known && Date.now() - known.readAt < LATELY_MS) return known.live;
  const live = await readLiveReviews(packageName, access);
  if (live.liveError === null) lately.set(key, { readAt: Date.now(), live });
  return live;
}

type Page = { offset: number; limit: number };

export function readReviewsPage(
  packageName: string,
  liveReviews: readonly OwnedReview[],
  { offset, limit }: Page,
): Pick<OwnedReviewsPayload, 'reviews' | 'nextPageToken' | 'bulkCount'> {
  const end = offset + limit;
  const since = mayMeetSince(liveReviews);
  const { rows, count } = readBulkGooglePlayReviews(packageName, { since, limit: end });
  const bulk = rows.map((row) => bulkRowToOwnedReview(packageName, row));
  const merged = mergeGooglePlayReviews(liveReviews, bulk, packageName);
  const isMore = end < merged.length + count - rows.length;
  return {
    reviews: merged.slice(offset, end),
    nextPageToken: isMore ? String(end) : null,
    bulkCount: count,
  };
}

export async function getGooglePlayReviewsPayload(
  packageName: string,
  { limit = 50, pageToken }: Pick<OwnedReviewsQuery, 'limit' | 'pageToken'>,
  access: ReviewsAccess,
): Promise<OwnedReviewsPayload> {
  const offset = /^\d+$/.test(pageToken ?? '') ? Number(pageToken) : 0;
  const { reviews, source, liveError } = await liveReviewsOf(packageName, offset, access);
  const page = readReviewsPage(packageName, reviews, { offset, limit });
  if (liveError && page.bulkCount === 0) throw new Error(liveError);
  return { ...page, source, liveCount: reviews.length, liveError };
}

/** The account may not do this; the hosted service's may. */
export const isReviewsCredentialError = (error: unknown): boolean =>
  error instanceof ServiceError && error.kind === 'forbidden';
