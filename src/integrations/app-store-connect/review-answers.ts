import { ServiceError } from '#common/service-error.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';
import { loadAscCredentials } from './credentials.ts';
import { fetchOneReview, type ReviewResponse, upsertReviewResponse } from './customer-reviews.ts';

/** Reviews of both stores stand in one list, and those of Google Play are none of Apple's. */
export class ForeignReviewError extends Error {
  override readonly name = 'ForeignReviewError';

  constructor(cause: unknown) {
    super(
      'The App Store has no such review. One on Google Play is answered under Reviews, with the text from here.',
      { cause },
    );
  }
}

/** The one that the review has, if any. */
export async function presentAnswer(ownerEmail: string, reviewId: string): Promise<string | null> {
  const key = await loadAscCredentials(ownerEmail);
  try {
    return (await fetchOneReview(key, reviewId, ''))?.response_body ?? null;
  } catch (error) {
    throw isMissing(error) ? new ForeignReviewError(error) : error;
  }
}

/** Apple also refuses an id that can't be one of its own. */
const isMissing = (error: unknown): boolean =>
  error instanceof ServiceError && (error.kind === 'not_found' || error.kind === 'rejected');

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
  const response = await upsertReviewResponse(key, reviewId, text).catch(async (error) => {
    if (isMissing(error)) await presentAnswer(ownerEmail, reviewId);
    throw error;
  });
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
