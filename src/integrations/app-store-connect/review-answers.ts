import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';
import { loadAscCredentials } from './credentials.ts';
import { type ReviewResponse, upsertReviewResponse } from './customer-reviews.ts';

/**
 * Publishes the owner's answer to a review, in place of an earlier one. Apple refuses a review of somebody
 * else's app, so it needn't be among the copies here; one that is there gets the answer too.
 */
export async function answerCustomerReview(
  ownerEmail: string,
  reviewId: string,
  text: string,
): Promise<ReviewResponse & { response_id: string }> {
  const key = await loadAscCredentials(ownerEmail);
  const userId = await resolveWebUserIdByEmail(ownerEmail);
  const response = await upsertReviewResponse(key, reviewId, text);
  if (userId) {
    const copy = supabase
      .from('asc_reviews')
      .update({ ...response, updated_at: new Date().toISOString() })
      .eq('user_id', userId)
      .eq('id', reviewId);
    await optional('the copy of an answer', null, copy);
  }
  return response;
}
