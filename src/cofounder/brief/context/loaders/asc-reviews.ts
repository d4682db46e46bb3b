/** An App Store app's new reviews, and those that nobody has answered, as the owner's account has them. */

import { DAY_MS } from '#common/times.ts';
import { syncCustomerReviews } from '#integrations/app-store-connect/customer-reviews.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';

const MAX_NEW = 20;
const MAX_UNANSWERED = 10;
const UNANSWERED_DAYS = 90;

export type AscReview = Awaited<ReturnType<typeof loadAscReviews>>[number];

export async function loadAscReviews(
  { ownerEmail, userId, appId }: { ownerEmail: string; userId: string; appId: string },
  since: Date,
) {
  await optional('the newest reviews', undefined, syncCustomerReviews(ownerEmail, appId));
  const reviews = () =>
    supabase
      .from('asc_reviews')
      .select(
        'id, rating, title, body, reviewer_nickname, territory, app_version, review_created_at, response_body, response_state',
      )
      .eq('user_id', userId)
      .eq('app_apple_id', appId)
      .order('review_created_at', { ascending: false });
  const unansweredSince = new Date(Date.now() - UNANSWERED_DAYS * DAY_MS);
  const [fresh, unanswered] = await Promise.all([
    reviews().gte('review_created_at', since.toISOString()).limit(MAX_NEW),
    reviews()
      .is('response_id', null)
      .gte('review_created_at', unansweredSince.toISOString())
      .limit(MAX_UNANSWERED),
  ]);
  const byId = new Map([...fresh.data, ...unanswered.data].map((row) => [row.id, row]));
  return [...byId.values()].map((row) => ({
    id: row.id,
    rating: row.rating,
    title: row.title,
    body: row.body,
    reviewerNickname: row.reviewer_nickname,
    territory: row.territory,
    appVersion: row.app_version,
    reviewCreatedAt: row.review_created_at,
    responseBody: row.response_body,
    responseState: row.response_state,
  }));
}
