/** What customers wrote of a product, in both stores, as the owner's accounts give it. */

import { allRows } from '#common/all-rows.ts';
import { errorMessage } from '#common/error-message.ts';
import { meanOf, sumOf } from '#common/figures.ts';
import type { OwnedReview } from '#common/owned-reviews.ts';
import { rounded } from '#common/rounded.ts';
import { hasAscCredentialsRow } from '#integrations/app-store-connect/credentials.ts';
import { syncCustomerReviews } from '#integrations/app-store-connect/customer-reviews.ts';
import { listReviews } from '#integrations/google-play/client.ts';
import {
  getGooglePlayCredentialsFull,
  hasGooglePlayCredentials,
} from '#integrations/google-play/credentials.ts';
import {
  bulkRowToOwnedReview,
  everyLiveReview,
  mergeGooglePlayReviews,
  normalizeGooglePlayReviews,
} from '#integrations/google-play/reviews.ts';
import { supabase } from '#server/database/client.ts';
import type { StoreBuilds } from '#server/store-builds.ts';

type StoreReview = {
  store: 'App Store' | 'Google Play';
  id: string;
  rating: number | null;
  title: string | null;
  body: string | null;
  reviewer: string | null;
  /** A storefront of the App Store; Google Play tells the language alone. */
  territory: string | null;
  language: string | null;
  version: string | null;
  createdAt: string | null;
  answered: boolean;
  responseBody: string | null;
  responseState: string | null;
};

export type ReviewFilter = {
  limit: number;
  ratingMax?: number | undefined;
  answered?: boolean | undefined;
  territory?: string | undefined;
  since?: Date | undefined;
};

type App = { ownerEmail: string; userId: string; builds: StoreBuilds };

/** What the notes say must reach the owner: silence on a store would pass for "none". */
type Noted<Found> = { found: Found[]; notes: string[] };

/** `found` holds the newest of `total`. */
type Listed = Noted<StoreReview> & { total: number };

const THE_BEGINNING = new Date(0);

/** Newest first. */
export async function listStoreReviews(
  { ownerEmail, userId, builds: { appleId, packageName } }: App,
  filter: ReviewFilter,
): Promise<Listed> {
  const stores = await Promise.all([
    appleId ? listAppStoreReviews({ ownerEmail, userId, appleId }, filter) : null,
    packageName && !filter.territory
      ? listGooglePlayReviews({ ownerEmail, packageName }, filter)
      : null,
  ]);
  const read = stores.filter((store) => store !== null);
  return {
    found: read
      .flatMap(({ found }) => found)
      .sort((one, other) => timeOf(other) - timeOf(one))
      .slice(0, filter.limit),
    total: sumOf(read.map(({ total }) => total)),
    notes: read.flatMap(({ notes }) => notes),
  };
}

const timeOf = ({ createdAt }: StoreReview) => Date.parse(createdAt ?? '') || 0;

type AppStoreApp = { ownerEmail: string; userId: string; appleId: string };

async function listAppStoreReviews(
  app: AppStoreApp,
  { limit, ratingMax = 5, answered, territory, since = THE_BEGINNING }: ReviewFilter,
): Promise<Listed> {
  const notes = await bringNewReviews(app);
  let rows = supabase
    .from('asc_reviews')
    .select(
      'id, rating, title, body, reviewer_nickname, territory, app_version, review_created_at, response_id, response_body, response_state',
      { count: 'exact' },
    )
    .eq('user_id', app.userId)
    .eq('app_apple_id', app.appleId)
    .lte('rating', ratingMax)
    .gte('review_created_at', since.toISOString());
  if (territory) rows = rows.eq('territory', territory.toUpperCase());
  if (answered === true) rows = rows.not('response_id', 'is', null);
  if (answered === false) rows = rows.is('response_id', null);
  const { data, count } = await rows.order('review_created_at', { ascending: false }).limit(limit);
  const found = data.map(
    (row): StoreReview => ({
      store: 'App Store',
      id: row.id,
      rating: row.rating,
      title: row.title,
      body: row.body,
      reviewer: row.reviewer_nickname,
      territory: row.territory,
      language: null,
      version: row.app_version,
      createdAt: row.review_created_at,
      answered: row.response_id !== null,
      responseBody: row.response_body,
      responseState: row.response_state,
    }),
  );
  return { found, total: count ?? found.length, notes };
}

async function bringNewReviews({ ownerEmail, appleId }: AppStoreApp): Promise<string[]> {
  if (!(await hasAscCredentialsRow(ownerEmail))) {
    return ["App Store Connect isn't connected, so the App Store's newest reviews are unknown."];
  }
  return troubleOf('in the App Store', syncCustomerReviews(ownerEmail, appleId));
}

async function troubleOf(where: string, reading: Promise<unknown>): Promise<string[]> {
  try {
    await reading;
    return [];
  } catch (error) {
    return [`The newest reviews ${where} could not be read: ${errorMessage(error)}`];
  }
}

type PlayApp = { ownerEmail: string; packageName: string };

async function listGooglePlayReviews(
  app: PlayApp,
  { limit, ratingMax = 5, answered, since = THE_BEGINNING }: ReviewFilter,
): Promise<Listed> {
  const { found: live, notes } = await readLastWeek(app);
  let rows = supabase
    .from('google_play_reviews')
    .select(
      'review_id, author_name, reviewer_language, star_rating, review_title, review_text, review_last_modified_at, app_version_name, developer_reply_text, developer_reply_last_modified_at',
      { count: 'exact' },
    )
    .eq('owner_email', app.ownerEmail)
    .eq('package_name', app.packageName)
    .lte('star_rating', ratingMax)
    .gte('review_last_modified_at', since.toISOString());
  if (answered === true) rows = rows.not('developer_reply_text', 'is', null);
  // Those that have been answered since, Google's own tell.
  if (answered === false) rows = rows.is('developer_reply_text', null);
  const { data, count } = await rows
    .order('review_last_modified_at', { ascending: false })
    .limit(limit + live.length);
  const stored = data.map((row) => bulkRowToOwnedReview(app.packageName, row));
  const found = mergeGooglePlayReviews(live, stored, app.packageName)
    .map(reviewOnGooglePlay)
    .filter(
      (review) =>
        (review.rating ?? 0) <= ratingMax &&
        timeOf(review) >= since.getTime() &&
        (answered ?? review.answered) === review.answered,
    );
  const unread = (count ?? data.length) - data.length;
  return { found: found.slice(0, limit), total: found.length + unread, notes };
}

async function readLastWeek({ ownerEmail, packageName }: PlayApp): Promise<Noted<OwnedReview>> {
  const account = await getGooglePlayCredentialsFull(ownerEmail);
  if (!account) {
    return {
      found: [],
      notes: ["Google Play isn't connected, so its newest reviews are unknown."],
    };
  }
  const found: OwnedReview[] = [];
  const reading = everyLiveReview(async (pageToken) => {
    const page = await listReviews(account, packageName, { maxResults: 100, pageToken });
    return normalizeGooglePlayReviews(page);
  }).then((reviews) => found.push(...reviews));
  return { notes: await troubleOf('on Google Play', reading), found };
}

const reviewOnGooglePlay = (review: OwnedReview): StoreReview => ({
  store: 'Google Play',
  id: review.id,
  rating: review.rating || null,
  title: review.title,
  body: review.body,
  reviewer: review.author,
  territory: null,
  language: review.territory,
  version: review.appVersion,
  createdAt: review.createdAt,
  answered: review.hasReply,
  responseBody: review.replyText,
  responseState: null,
});

type ReviewCounts = {
  store: StoreReview['store'];
  total: number;
  avgRating: number | null;
  /** How many reviews gave 1 to 5 stars. */
  starDistribution: Record<number, number>;
  answered: number;
  unanswered: number;
  /** The share that has an answer. */
  coveragePct: number | null;
};

/** A store each: the two rate differently, and their screens show them apart. */
export async function countStoreReviews(
  { ownerEmail, userId, builds: { appleId, packageName } }: App,
  since = THE_BEGINNING,
): Promise<Noted<ReviewCounts>> {
  const from = since.toISOString();
  const found: ReviewCounts[] = [];
  const notes: string[] = [];
  if (appleId) {
    notes.push(...(await bringNewReviews({ ownerEmail, userId, appleId })));
    const rows = await allRows((first, last) =>
      supabase
        .from('asc_reviews')
        .select('rating, response_id')
        .eq('user_id', userId)
        .eq('app_apple_id', appleId)
        .gte('review_created_at', from)
        .order('review_created_at')
        .order('id')
        .range(first, last),
    );
    const reviews = rows.map((row) => ({ rating: row.rating, answered: row.response_id !== null }));
    found.push({ store: 'App Store', ...summaryOf(reviews) });
  }
  if (packageName) {
    if (await hasGooglePlayCredentials(ownerEmail)) {
      notes.push('Google Play counts the reviews of its monthly reports, as of the last sync.');
    } else notes.push("Google Play isn't connected, so its newest reviews are unknown.");
    const rows = await allRows((first, last) =>
      supabase
        .from('google_play_reviews')
        .select('star_rating, developer_reply_text')
        .eq('owner_email', ownerEmail)
        .eq('package_name', packageName)
        .gte('review_last_modified_at', from)
        .order('review_last_modified_at')
        .order('review_id')
        .range(first, last),
    );
    const reviews = rows.map((row) => ({
      rating: row.star_rating,
      answered: row.developer_reply_text !== null,
    }));
    found.push({ store: 'Google Play', ...summaryOf(reviews) });
  }
  return { found, notes };
}

function summaryOf(
  reviews: readonly { rating: number | null; answered: boolean }[],
): Omit<ReviewCounts, 'store'> {
  const total = reviews.length;
  const ratings = reviews.flatMap(({ rating }) => rating ?? []);
  const starDistribution: Record<number, number> = { 1: 0, 2: 0, 3: 0, 4: 0, 5: 0 };
  for (const rating of ratings) starDistribution[rating] = (starDistribution[rating] ?? 0) + 1;
  const answered = reviews.filter((review) => review.answered).length;
  const mean = meanOf(ratings);
  return {
    total,
    avgRating: mean && rounded(mean, 2),
    starDistribution,
    answered,
    unanswered: total - answered,
    coveragePct: total > 0 ? Math.round((answered / total) * 100) : null,
  };
}
