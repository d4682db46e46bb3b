/** The owner's reviews through the keys that the hosted service keeps, and what the owner has routed there. */

import { Hono, type MiddlewareHandler } from 'hono';
import { ownedReviewRoutes, routingRoutes } from '#common/api/store-accounts.ts';
import { parseNumber, trimmedText } from '#common/loose-values.ts';
import type { DataMode } from '#common/providers.ts';
import { listCustomerReviews } from '#integrations/app-store-connect/client/resources.ts';
import { loadAscCredentials } from '#integrations/app-store-connect/credentials.ts';
import {
  syncCustomerReviews,
  upsertReviewResponse,
} from '#integrations/app-store-connect/customer-reviews.ts';
import { listReviews, replyToReview } from '#integrations/google-play/client.ts';
import { getGooglePlayCredentialsFull } from '#integrations/google-play/credentials.ts';
import { area, type Handlers, serve } from '#server/api/area.ts';
import { outsideErrorHandler } from '#server/api/errors.ts';
import { appsOfSeat, isAppOfSeat, missing, ownerOf } from '#server/api/requests.ts';
import { supabase } from '#server/database/client.ts';
import { jsonBody, ok, type ServerContext, type ServerEnv } from '#server/http.ts';

const MAX_BODY_BYTES = 64 * 1024;
const PAGE = 50;

const appleAccount = (c: ServerContext) => loadAscCredentials(ownerOf(c));
const googleAccount = async (c: ServerContext) =>
  (await getGooglePlayCredentialsFull(ownerOf(c))) ?? missing('Google Play account');

const syncedReviews = (c: ServerContext) =>
  supabase.from('asc_reviews').select().eq('user_id', c.get('orvantaWebUser').id);

const reviews: Handlers<typeof ownedReviewRoutes> = {
  listAppleReviews: async (c, given) => {
    const cursor = trimmedText(given.cursor) ?? undefined;
    const page = { limit: parseNumber(given.limit) ?? PAGE, cursor, withResponse: true };
    return ok(c, await listCustomerReviews(await appleAccount(c), String(given.appId), page));
  },
  listSyncedReviews: async (c, { appId, limit }) => {
    await syncCustomerReviews(ownerOf(c), String(appId));
    const { data } = await syncedReviews(c)
      .eq('app_apple_id', String(appId))
      .order('review_created_at', { ascending: false })
      .limit(parseNumber(limit) ?? PAGE);
    return ok(c, { reviews: data });
  },
  answerSyncedReview: async (c, { reviewId, responseBody }) => {
    const { data: review } = await syncedReviews(c).eq('id', String(reviewId)).maybeSingle();
    const { id } = isAppOfSeat(c, review?.app_apple_id) && review ? review : missing('Review');
    return ok(c, await upsertReviewResponse(await appleAccount(c), id, String(responseBody)));
  },
  answerAppleReview: async (c, { appId, reviewId, responseBody }) => {
    // A seat for this app is none for whatever review is named beside it.
    if (appsOfSeat(c)) {
      await syncCustomerReviews(ownerOf(c), String(appId));
      const ofApp = syncedReviews(c).eq('app_apple_id', String(appId));
      if (!(await ofApp.eq('id', String(reviewId)).maybeSingle()).data) missing('Review');
    }
    const account = await appleAccount(c);
    return ok(c, await upsertReviewResponse(account, String(reviewId), String(responseBody)));
  },
  listGoogleReviews: async (c, { packageName, limit, pageToken }) => {
    // Coding agents ask in Google's own words.
    const { maxResults = limit, translationLanguage } = c.req.query();
    const page = {
      ...{ maxResults: parseNumber(maxResults) ?? PAGE, pageToken: trimmedText(pageToken) },
      ...(translationLanguage && { translationLanguage }),
    };
    return ok(c, await listReviews(await googleAccount(c), String(packageName), page));
  },
  answerGoogleReview: async (c, { packageName, reviewId, replyText }) => {
    const account = await googleAccount(c);
    const review = [String(packageName), String(reviewId)] as const;
    return ok(c, await replyToReview(account, ...review, String(replyText)));
  },
};

type Preference = { provider: string; capability: string; mode: DataMode; scope_id: string | null };

export function hostedReviews(signedIn: MiddlewareHandler<ServerEnv>): Hono<ServerEnv> {
  const preferences = new Map<string, Preference>();
  const prefixOf = (c: ServerContext) => `${ownerOf(c)} `;
  const routing: Handlers<typeof routingRoutes> = {
    listPreferences: (c) =>
      ok(
        c,
        [...preferences].flatMap(([key, one]) => (key.startsWith(prefixOf(c)) ? one : [])),
      ),
    savePreference: (c, given) => {
      const preference: Preference = {
        provider: String(given.provider),
        capability: String(given.capability),
        mode: given.mode === 'cloud' ? 'cloud' : 'local',
        scope_id: trimmedText(given.scope_id),
      };
      const { provider, capability, scope_id: scope } = preference;
      preferences.set(prefixOf(c) + [provider, capability, scope].join(' '), preference);
      return ok(c, preference);
    },
  };
  const api = new Hono<ServerEnv>().onError(outsideErrorHandler);
  serve(
    api,
    [...area(ownedReviewRoutes, async () => reviews), ...area(routingRoutes, async () => routing)],
    jsonBody(MAX_BODY_BYTES),
    signedIn,
  );
  return api;
}
