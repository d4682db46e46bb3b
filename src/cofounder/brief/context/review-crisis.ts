/** A sudden wave of one-star reviews: a broken release, an outage, a new price. */

import { allRows } from '#common/all-rows.ts';
import { isoDay } from '#common/days.ts';
import { rounded } from '#common/rounded.ts';
import { cutText } from '#common/short-text.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { DAY_MS, timeDaysAgo } from '#common/times.ts';
import { syncCustomerReviews } from '#integrations/app-store-connect/customer-reviews.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { recordSignal } from '../../automation/signals.ts';

export type CrisisReview = {
  /** 1 to 5. */
  rating: number;
  title: string | null;
  body: string | null;
  /** The storefront, or the language where a store has none. */
  territory: string | null;
  appVersion: string | null;
  reviewCreatedAt: string;
};

export type ReviewCrisis = {
  reviewCount24h: number;
  oneStarCount24h: number;
  /** Shares from 0 to 1; the baseline is that of the days before. */
  oneStarShare24h: number;
  baselineOneStarShare: number;
  baselineSampleSize: number;
  /** Otherwise the mood is worse than usual, and no more. */
  isCrisis: boolean;
  affectedVersions: string[];
  examples: CrisisReview[];
};

const WINDOW_DAYS = 30;

/** Of fewer reviews nobody can say what is usual. */
const MIN_BASELINE = 5;
/** A wave that lasts would soon pass for the usual: where older reviews are enough, they tell it. */
const WAVE_DAYS = 7;

/** So many one-star reviews in a day, and so many times their usual share. */
const ELEVATED = { count: 2, times: 1.5 };
const CRITICAL = { count: 3, times: 2 };

/** Where many reviews are bad and few are written: most of a day's, and so many times the usual number. */
const WAVE = { count: 5, share: 0.5, times: 10 };

const MAX_EXAMPLES = 5;

type App = {
  platform: StorePlatform;
  storeAppId: string;
  ownerEmail: string;
  /** Under which the account's reviews of the App Store are kept. */
  userId: string;
};

export async function detectReviewCrisis(app: App): Promise<ReviewCrisis | null> {
  const since = timeDaysAgo(WINDOW_DAYS);
  const reviews = await (app.platform === 'google' ? playReviews : appStoreReviews)(app, since);
  return evaluateReviewCrisis(reviews);
}

async function appStoreReviews(app: App, since: string): Promise<CrisisReview[]> {
  const sync = syncCustomerReviews(app.ownerEmail, app.storeAppId);
  await optional('the newest reviews', undefined, sync);
  const reviews = await allRows((from, to) =>
    supabase
      .from('asc_reviews')
      .select('rating, title, body, territory, app_version, review_created_at')
      .eq('user_id', app.userId)
      .eq('app_apple_id', app.storeAppId)
      .gte('review_created_at', since)
      .order('review_created_at', { ascending: false })
      .order('id')
      .range(from, to),
  );
  return reviews.flatMap((row) =>
    reviewOf(row.rating, row.review_created_at, {
      title: row.title,
      body: row.body,
      territory: row.territory,
      appVersion: row.app_version,
    }),
  );
}

async function playReviews(app: App, since: string): Promise<CrisisReview[]> {
  const reviews = await allRows((from, to) =>
    supabase
      .from('google_play_reviews')
      .select(
        'star_rating, review_text, review_last_modified_at, app_version_name, reviewer_language',
      )
      .eq('owner_email', app.ownerEmail)
      .eq('package_name', app.storeAppId)
      .gte('review_last_modified_at', since)
      .order('review_last_modified_at', { ascending: false })
      .order('review_id')
      .range(from, to),
  );
  return reviews.flatMap((row) =>
    reviewOf(row.star_rating, row.review_last_modified_at, {
      title: null,
      body: row.review_text,
      territory: row.reviewer_language,
      appVersion: row.app_version_name,
    }),
  );
}

/** None for a row without stars or time. */
function reviewOf(
  rating: number | null,
  reviewCreatedAt: string | null,
  rest: Omit<CrisisReview, 'rating' | 'reviewCreatedAt'>,
): CrisisReview[] {
  const isRated = rating !== null && rating >= 1 && rating <= 5;
  return isRated && reviewCreatedAt ? [{ rating, reviewCreatedAt, ...rest }] : [];
}

const shareOfOneStar = (reviews: readonly CrisisReview[]): number =>
  reviews.length > 0 ? reviews.filter(({ rating }) => rating === 1).length / reviews.length : 0;

/** The reviews are those of 30 days, newest first. */
export function evaluateReviewCrisis(
  reviews: readonly CrisisReview[],
  now = Date.now(),
): ReviewCrisis | null {
  const recent = reviews.filter((one) => now - Date.parse(one.reviewCreatedAt) < DAY_MS);
  if (reviews.length < MIN_BASELINE || recent.length === 0) return null;
  const older = reviews.filter(
    ({ reviewCreatedAt }) => now - Date.parse(reviewCreatedAt) >= WAVE_DAYS * DAY_MS,
  );
  const [before, days] =
    older.length >= MIN_BASELINE
      ? [older, WINDOW_DAYS - WAVE_DAYS]
      : [reviews.slice(recent.length), WINDOW_DAYS - 1];
  const usual = shareOfOneStar(before);
  const usualCount = (usual * before.length) / days;
  const share = shareOfOneStar(recent);
  const count = recent.filter(({ rating }) => rating === 1).length;
  const isWave = count >= Math.max(WAVE.count, usualCount * WAVE.times) && share >= WAVE.share;
  const isCrisis = isWave || (count >= CRITICAL.count && share >= usual * CRITICAL.times);
  const isElevated = count >= ELEVATED.count && share > usual * ELEVATED.times;
  if (!isCrisis && !isElevated) return null;
  const bad = recent.filter(({ rating }) => rating <= 2);
  return {
    reviewCount24h: recent.length,
    oneStarCount24h: count,
    oneStarShare24h: rounded(share, 3),
    baselineOneStarShare: rounded(usual, 3),
    baselineSampleSize: before.length,
    isCrisis,
    affectedVersions: [...new Set(bad.flatMap(({ appVersion }) => appVersion ?? []))],
    examples: bad.slice(0, MAX_EXAMPLES),
  };
}

/** One a day, and another when it gets worse. */
export async function recordReviewCrisis(
  ownerEmail: string,
  appId: string,
  crisis: ReviewCrisis,
): Promise<void> {
  const severity = crisis.isCrisis ? 'critical' : 'high';
  const { reviewCount24h, oneStarCount24h, affectedVersions } = crisis;
  const signal = recordSignal({
    ownerEmail,
    appId,
    kind: 'review_crisis',
    severity,
    fingerprint: `reviews:${severity}:${isoDay(Date.now())}`,
    metricPath: 'reviews.oneStarShare',
    magnitude: crisis.oneStarShare24h,
    summary: `${oneStarCount24h} of ${reviewCount24h} reviews in 24 hours gave one star.`,
    payload: { oneStarCount24h, reviewCount24h, affectedVersions },
  });
  await optional('the signal of a review crisis', null, signal);
}

const percent = (share: number) => `${(share * 100).toFixed(1)}%`;

/** The prompt's block. */
export function formatCrisisSignal(crisis: ReviewCrisis): string {
  const { affectedVersions: versions, examples } = crisis;
  const tag = crisis.isCrisis ? '🚨 CRITICAL CRISIS' : '⚠️ Elevated negativity';
  return [
    `## ${tag} — Review sentiment shift`,
    `Last 24h: ${crisis.reviewCount24h} reviews | ${crisis.oneStarCount24h} one-star (${percent(crisis.oneStarShare24h)} share)`,
    `Baseline (30d, n=${crisis.baselineSampleSize}): ${percent(crisis.baselineOneStarShare)} one-star`,
    ...(versions.length > 0 ? [`Affected versions: ${versions.join(', ')}`] : []),
    ...(examples.length > 0 ? ['', 'Negative review excerpts:', ...examples.map(excerptOf)] : []),
  ].join('\n');
}

function excerptOf({ rating, title, body, territory, appVersion }: CrisisReview): string {
  const from = [territory, appVersion && `v${appVersion}`].filter(Boolean).join(', ');
  const head = `  [${rating}★${from ? ` | ${from}` : ''}]`;
  return `${head} "${title ?? ''}": ${cutText(body ?? '', 200)}`;
}
