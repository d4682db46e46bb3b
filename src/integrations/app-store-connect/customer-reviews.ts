/** The customer reviews of an owner's app with their responses, and how one is answered. */

import { asText, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';
import { AppStoreConnectError } from './client/error.ts';
import type { AscResource } from './client/request.ts';
import {
  createOrUpdateReviewResponse,
  getCustomerReview,
  listCustomerReviews,
  nextCursor,
} from './client/resources.ts';
import type { AscCredentials } from './client/token.ts';
import { getAscCredentialsFull } from './credentials.ts';

export type ReviewResponse = {
  response_id: string | null;
  response_body: string | null;
  response_state: string | null;
  response_last_modified: string | null;
};

type CustomerReview = ReviewResponse & {
  id: string;
  app_apple_id: string;
  rating: number;
  title: string | null;
  body: string | null;
  reviewer_nickname: string | null;
  territory: string | null;
  /** Apple doesn't say it. */
  app_version: null;
  review_created_at: string;
};

type ReviewsPage = { reviews: CustomerReview[]; nextCursor?: string };

type ResponsesById = ReadonlyMap<string, AscResource>;

const PAGE_SIZE = 200;
const MAX_PAGES = 50;

export function responsesIn(included: readonly AscResource[] = []): ResponsesById {
  const responses = included.filter(({ type }) => type === 'customerReviewResponses');
  return new Map(responses.map((response) => [response.id, response]));
}

/** The id of the response that a review names, which needn't have come along. */
export function responseIdOf(review: AscResource): string | null {
  return asText(fieldsOf(review.relationships?.response?.data).id);
}

export function normalizeReview(
  appAppleId: string,
  { id, attributes = {}, ...rest }: AscResource,
  responses: ResponsesById,
): CustomerReview {
  const response = responses.get(responseIdOf({ id, ...rest }) ?? '');
  return {
    id,
    app_apple_id: appAppleId,
    rating: Math.min(Math.max(Number(attributes.rating) || 0, 1), 5),
    title: asText(attributes.title),
    body: asText(attributes.body),
    reviewer_nickname: asText(attributes.reviewerNickname),
    territory: asText(attributes.territory),
    app_version: null,
    review_created_at: asText(attributes.createdDate) ?? new Date().toISOString(),
    response_id: response?.id ?? null,
    ...responseFields(response?.attributes ?? {}),
  };
}

function responseFields(attributes: LooseRecord): Omit<ReviewResponse, 'response_id'> {
  return {
    response_body: asText(attributes.responseBody),
    response_state: asText(attributes.state),
    response_last_modified: asText(attributes.lastModifiedDate),
  };
}

/** Newest first. */
export async function fetchAppReviewsPage(
  credentials: AscCredentials,
  appAppleId: string,
  { limit = PAGE_SIZE, cursor }: { limit?: number; cursor?: string | null } = {},
): Promise<ReviewsPage> {
  const page = await listCustomerReviews(credentials, appAppleId, {
    limit,
    cursor,
    withResponse: true,
  });
  const responses = responsesIn(page.included);
  const next = nextCursor(page);
  return {
    reviews: (page.data ?? []).map((review) => normalizeReview(appAppleId, review, responses)),
    ...(next && { nextCursor: next }),
  };
}

type Paging = {
  pageSize?: number;
  maxPages?: number;
  /** Asked after each page. */
  shouldStop?: (reviews: readonly CustomerReview[]) => boolean;
};

export async function* iterateAppReviews(
  credentials: AscCredentials,
  appAppleId: string,
  { pageSize = PAGE_SIZE, maxPages = MAX_PAGES, shouldStop }: Paging = {},
): AsyncGenerator<CustomerReview[]> {
  let cursor: string | undefined;
  for (let page = 0; page < maxPages; page += 1) {
    const next = await fetchAppReviewsPage(credentials, appAppleId, { limit: pageSize, cursor });
    if (next.reviews.length === 0) return;
    yield next.reviews;
    cursor = next.nextCursor;
    if (!cursor || shouldStop?.(next.reviews)) return;
  }
}

export async function fetchOneReview(
  credentials: AscCredentials,
  reviewId: string,
  appAppleId: string,
): Promise<CustomerReview | null> {
  const { data, included } = await getCustomerReview(credentials, reviewId);
  return data ? normalizeReview(appAppleId, data, responsesIn(included)) : null;
}

/** Publishes the answer to a review, in place of the one that it may have. */
export async function upsertReviewResponse(
  credentials: AscCredentials,
  reviewId: string,
  responseBody: string,
): Promise<ReviewResponse & { response_id: string }> {
  const { data } = await createOrUpdateReviewResponse(credentials, reviewId, responseBody);
  if (!data?.id) {
    const message = 'Apple returned no response id after create';
    throw new AppStoreConnectError(500, 'ASC_REVIEW_RESPONSE_NO_ID', message);
  }
  const fields = responseFields(data.attributes ?? {});
  return {
    response_id: data.id,
    response_body: fields.response_body ?? responseBody,
    response_state: fields.response_state ?? 'PENDING_PUBLISH',
    response_last_modified: fields.response_last_modified,
  };
}

/** Whoever lists reviews asks for them first, often several at once. */
const FRESH_MS = 15 * 60_000;
const syncs = new Map<string, { at: number; done: Promise<void> }>();

/**
 * Brings the new reviews of an app into `asc_reviews`. An owner without a key has none; whatever keeps
 * Apple from answering raises.
 */
export function syncCustomerReviews(ownerEmail: string, appAppleId: string): Promise<void> {
  const key = `${ownerEmail} ${appAppleId}`;
  const last = syncs.get(key);
  if (last && Date.now() - last.at < FRESH_MS) return last.done;
  const done = readNewReviews(ownerEmail, appAppleId);
  syncs.set(key, { at: Date.now(), done });
  done.catch(() => syncs.delete(key));
  return done;
}

async function readNewReviews(ownerEmail: string, appAppleId: string): Promise<void> {
  const credentials = await getAscCredentialsFull(ownerEmail);
  const userId = credentials && (await resolveWebUserIdByEmail(ownerEmail));
  if (!userId) return;
  const pages: CustomerReview[][] = [];
  for await (const reviews of iterateAppReviews(credentials, appAppleId)) {
    const known = await storedTexts(userId, appAppleId, reviews);
    const changed = reviews.filter((review) => known.get(review.id) !== textsOf(review));
    if (changed.length === 0) break;
    pages.push(changed);
  }
  // The oldest first: the next run stops where it finds a page that is known.
  for (const reviews of pages.reverse()) {
    const updated_at = new Date().toISOString();
    const rows = reviews.map((review) => ({ ...review, user_id: userId, updated_at }));
    await supabase.from('asc_reviews').upsert(rows, { onConflict: 'user_id,id' });
  }
}

/** What customers and owner may change later. */
const textsOf = (
  review: Pick<CustomerReview, 'title' | 'body' | 'response_body' | 'response_state'> & {
    rating: number | null;
  },
) =>
  JSON.stringify([
    review.rating,
    review.title,
    review.body,
    review.response_body,
    review.response_state,
  ]);

async function storedTexts(
  userId: string,
  appAppleId: string,
  page: readonly CustomerReview[],
): Promise<Map<string, string>> {
  const oldest = Math.min(...page.map((review) => Date.parse(review.review_created_at)));
  const { data } = await supabase
    .from('asc_reviews')
    .select('id, rating, title, body, response_body, response_state')
    .eq('user_id', userId)
    .eq('app_apple_id', appAppleId)
    .gte('review_created_at', new Date(oldest).toISOString());
  return new Map(data.map((row) => [row.id, textsOf(row)]));
}
