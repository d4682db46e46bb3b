/**
 * Reviews of the owner's Google Play apps. Google's interface gives those of the last week, which alone
 * can be answered; the monthly reports have all, often without the id under which Google knows them.
 */

import { trimmedText } from '#common/loose-values.ts';
import type { OwnedReview } from '#common/owned-reviews.ts';
import { DAY_MS } from '#common/times.ts';
import type { GooglePlayReviewsPage, GooglePlayTimestamp } from './client.ts';

/** Reports tell the time to the second, Google's interface sometimes that of a first draft. */
const SAME_TIME_MS = 120_000;

/** How much of two texts must agree: Google cuts and changes what follows. */
const SAME_TEXT_CHARS = 120;
const SAME_BEGINNING_CHARS = 48;

export type LiveReviewsPage = { reviews: OwnedReview[]; nextPageToken: string | null };

export type BulkReviewRow = {
  review_id: string;
  author_name: string | null;
  reviewer_language: string | null;
  star_rating: number | null;
  review_title: string | null;
  review_text: string | null;
  review_last_modified_at: string | null;
  app_version_name: string | null;
  developer_reply_text: string | null;
  developer_reply_last_modified_at: string | null;
};

/** Reports name nobody, and neither do some users. */
const UNNAMED = { live: 'Anonymous', bulk: 'Google Play user' };

function timeOf({ seconds, nanos = 0 }: GooglePlayTimestamp = {}): string | null {
  const time = new Date(Number(seconds) * 1000 + nanos / 1e6);
  return Number.isNaN(time.getTime()) ? null : time.toISOString();
}

export function normalizeGooglePlayReviews(page: GooglePlayReviewsPage): LiveReviewsPage {
  const reviews = (page.reviews ?? []).flatMap((review): OwnedReview[] => {
    const id = trimmedText(review.reviewId);
    const { userComment, developerComment } = Object.assign({}, ...(review.comments ?? [])) as {
      [Kind in keyof Comment]?: Comment[Kind];
    };
    if (!id || !userComment) return [];
    const replyText = developerComment?.text?.trim() ?? null;
    return [
      {
        id,
        platform: 'google',
        rating: Number(userComment.starRating) || 0,
        title: null,
        body: userComment.text?.trim() ?? '',
        author: trimmedText(review.authorName) ?? UNNAMED.live,
        createdAt: timeOf(userComment.lastModified),
        hasReply: Boolean(replyText),
        replyText,
        replyAt: timeOf(developerComment?.lastModified),
        appVersion: userComment.appVersionName ?? null,
        territory: userComment.reviewerLanguage ?? null,
        replyable: true,
      },
    ];
  });
  return { reviews, nextPageToken: trimmedText(page.tokenPagination?.nextPageToken) };
}

type Comment = NonNullable<
  NonNullable<GooglePlayReviewsPage['reviews']>[number]['comments']
>[number];

/** What the import makes up where a report names no id. */
export const isSyntheticGooglePlayReviewId = (packageName: string, reviewId: string): boolean =>
  reviewId.startsWith(`${packageName}:`);

/** The time that such an id may carry. */
export function extractSyntheticReviewMillis(packageName: string, reviewId: string): number | null {
  if (!isSyntheticGooglePlayReviewId(packageName, reviewId)) return null;
  const millis = Number(reviewId.slice(packageName.length + 1).replace(/^u:/, ''));
  return Number.isFinite(millis) ? millis : null;
}

export function bulkRowToOwnedReview(packageName: string, row: BulkReviewRow): OwnedReview {
  const replyText = trimmedText(row.developer_reply_text);
  return {
    id: row.review_id,
    platform: 'google',
    rating: row.star_rating ?? 0,
    title: row.review_title,
    body: row.review_text?.trim() ?? '',
    author: trimmedText(row.author_name) ?? UNNAMED.bulk,
    createdAt: row.review_last_modified_at,
    hasReply: replyText !== null,
    replyText,
    replyAt: row.developer_reply_last_modified_at,
    appVersion: row.app_version_name,
    territory: row.reviewer_language,
    replyable: !isSyntheticGooglePlayReviewId(packageName, row.review_id),
  };
}

type Listed = Pick<OwnedReview, 'author' | 'body' | 'createdAt' | 'rating'>;

/** What one of the two doesn't say never keeps them apart. */
export function googlePlayReviewsLikelyMatch(a: Listed, b: Listed): boolean {
  const [one, other] = [marksOf(a), marksOf(b)];
  if (one.rating > 0 && other.rating > 0 && one.rating !== other.rating) return false;
  if (Math.abs(one.time - other.time) > DAY_MS) return false;
  if (one.name && other.name && one.name !== other.name) return false;
  return !one.text || !other.text || saysTheSame(one.text, other.text);
}

type Marks = { rating: number; name: string; text: string; time: number };

/** Each review is compared with hundreds of others. */
const marks = new WeakMap<Listed, Marks>();

const marksOf = (review: Listed): Marks =>
  marks.getOrInsertComputed(review, ({ rating, author, body, createdAt }) => {
    const name = author.trim();
    return {
      rating,
      name: name === UNNAMED.live || name === UNNAMED.bulk ? '' : name.toLowerCase(),
      text: body.trim(),
      time: Date.parse(createdAt ?? ''),
    };
  });

const saysTheSame = (a: string, b: string) =>
  a.slice(0, SAME_TEXT_CHARS) === b.slice(0, SAME_TEXT_CHARS) ||
  a.startsWith(b.slice(0, SAME_BEGINNING_CHARS)) ||
  b.startsWith(a.slice(0, SAME_BEGINNING_CHARS));

/** The review at Google that a report's line stands for. */
export function findLiveReviewForBulk(
  bulk: Listed & Pick<OwnedReview, 'id'>,
  packageName: string,
  liveReviews: readonly OwnedReview[],
): OwnedReview | undefined {
  const millis = extractSyntheticReviewMillis(packageName, bulk.id);
  const isLikelyIt = (live: OwnedReview) => googlePlayReviewsLikelyMatch(live, bulk);
  const ofThatTime =
    millis === null
      ? []
      : liveReviews.filter((live) => Math.abs(marksOf(live).time - millis) <= SAME_TIME_MS);
  return ofThatTime.find(isLikelyIt) ?? ofThatTime[0] ?? liveReviews.find(isLikelyIt);
}

const byId = new Intl.Collator().compare;

/** Each review once, newest first. */
export function mergeGooglePlayReviews(
  liveReviews: readonly OwnedReview[],
  bulkReviews: readonly OwnedReview[],
  packageName: string,
): OwnedReview[] {
  const merged = new Map(liveReviews.map((live) => [live.id, live]));
  // Comparing years of reports with the last week would take a second.
  const since = mayMeetSince(liveReviews);
  for (const bulk of bulkReviews) {
    const mayMeet = !bulk.createdAt || timeOfReview(bulk) >= since;
    const live =
      merged.get(bulk.id) ??
      (mayMeet ? findLiveReviewForBulk(bulk, packageName, liveReviews) : undefined);
    if (live) merged.set(live.id, completed(merged.get(live.id) ?? live, bulk));
    else merged.set(bulk.id, bulk);
  }
  return [...merged.values()]
    .map((review) => ({ review, time: timeOfReview(review) }))
    .sort((a, b) => b.time - a.time || byId(b.review.id, a.review.id))
    .map(({ review }) => review);
}

/** Never without any live review. */
export const mayMeetSince = (liveReviews: readonly OwnedReview[]) =>
  Math.min(...liveReviews.map(timeOfReview)) - DAY_MS;

const timeOfReview = ({ createdAt }: OwnedReview) => Date.parse(createdAt ?? '') || 0;

const completed = (live: OwnedReview, bulk: OwnedReview): OwnedReview => ({
  ...live,
  title: live.title ?? bulk.title,
  body: live.body || bulk.body,
  hasReply: live.hasReply || bulk.hasReply,
  replyText: live.replyText ?? bulk.replyText,
  replyAt: live.replyAt ?? bulk.replyAt,
});

/** All that Google's interface gives, page after page. */
export async function everyLiveReview(
  readPage: (pageToken: string | null) => Promise<LiveReviewsPage>,
): Promise<OwnedReview[]> {
  const reviews: OwnedReview[] = [];
  let pageToken: string | null = null;
  do {
    const page: LiveReviewsPage = await readPage(pageToken);
    reviews.push(...page.reviews);
    // A service in trouble gives the same page again and again.
    pageToken = page.nextPageToken === pageToken ? null : page.nextPageToken;
  } while (pageToken);
  return reviews;
}
