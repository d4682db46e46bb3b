/**
 * The owner's accounts at the stores as the hosted service reaches them, with the keys that it keeps; and
 * what goes that way.
 */

import type { DataMode } from '../providers.ts';
import type { KeptKeys } from '../store-accounts.ts';
import { coreRoute } from './route.ts';

/** Keys come in here, and never go out again. */
export const keptKeyRoutes = {
  listProviders: coreRoute<object, (keyof KeptKeys)[]>()('GET', '/connect/credentials'),
  /** In place of those that are there. Each is tried before it is kept. */
  saveKeys: coreRoute<{ provider: string; keys: readonly object[] }, null>()(
    'PUT',
    '/connect/credentials/:provider',
  ),
  removeKeys: coreRoute<{ provider: string }, null>()('DELETE', '/connect/credentials/:provider'),
};

/** What of the owner's data the hosted service reads, and what the owner's own machine. */
type RoutingPreference = {
  provider: string;
  capability: string;
  mode: DataMode;
  scope_id: string | null;
};

export const routingRoutes = {
  listPreferences: coreRoute<object, RoutingPreference[]>()('GET', '/routing/preferences'),
  savePreference: coreRoute<RoutingPreference, RoutingPreference>()('PUT', '/routing/preferences'),
};

type OfPackage = { packageName: string };

/** Pages of reviews are the store's own. */
export const ownedReviewRoutes = {
  listAppleReviews: coreRoute<{ appId: string; limit: number; cursor?: string }, object>()(
    'GET',
    '/connect/apps/:appId/customer-reviews',
  ),
  /** Those that the service has read before. */
  listSyncedReviews: coreRoute<{ appId: string; limit: number }, { reviews: object[] }>()(
    'GET',
    '/connect/reviews',
  ),
  answerSyncedReview: coreRoute<{ reviewId: string; responseBody: string }, object>()(
    'POST',
    '/connect/reviews/:reviewId/response',
  ),
  answerAppleReview: coreRoute<{ appId: string; reviewId: string; responseBody: string }, object>()(
    'POST',
    '/connect/customer-reviews/response',
  ),
  listGoogleReviews: coreRoute<OfPackage & { limit: number; pageToken?: string }, object>()(
    'GET',
    '/connect/google-play/apps/:packageName/reviews',
  ),
  answerGoogleReview: coreRoute<OfPackage & { reviewId: string; replyText: string }, object>()(
    'POST',
    '/connect/google-play/apps/:packageName/reviews/:reviewId/reply',
  ),
};
