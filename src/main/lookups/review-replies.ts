/** Publishes the owner's answer to a review of one of their apps. */

import type { OwnedReviewReplyInput } from '#bridge/reviews.ts';
import { requestOf } from '#common/api/request.ts';
import { ownedReviewRoutes } from '#common/api/store-accounts.ts';
import { trimmedText } from '#common/loose-values.ts';
import { REPLY_LIMITS } from '#common/review-replies.ts';
import { upsertReviewResponse } from '#integrations/app-store-connect/customer-reviews.ts';
import { replyToReview } from '#integrations/google-play/client.ts';
import {
  findLiveReviewForBulk,
  isSyntheticGooglePlayReviewId,
} from '#integrations/google-play/reviews.ts';
import { type Cloud, CloudRefusal } from '#main/account/cloud.ts';
import { getAscCreds, getGooglePlayCreds } from '#main/datasets/sync-engine.ts';
import {
  fetchAllGooglePlayLiveReviews,
  isReviewsCredentialError,
  NO_SERVICE_ACCOUNT,
  type ReviewsAccess,
} from './google-play-reviews.ts';
import { effectiveReviewsMode, localAscCredentials } from './owned-reviews.ts';

export const GOOGLE_PLAY_REPLY_UNAVAILABLE =
  'Google Play takes answers only to reviews of the last 7 days. Answer this one in Play Console.';

type Reply = { appId: string; reviewId: string; replyText: string };

/** One of the two roads to a store. */
type Road = (reply: Reply) => Promise<unknown>;

export async function replyToOwnedReview(
  input: OwnedReviewReplyInput,
  cloud: Cloud | null = null,
): Promise<void> {
  const reply = {
    appId: input.appId.trim(),
    reviewId: input.reviewId.trim(),
    replyText: input.replyText.trim(),
  };
  if (!reply.reviewId) throw new Error('Review id is required.');
  if (!reply.appId) throw new Error('App id is required.');
  if (!reply.replyText) throw new Error('Reply cannot be empty.');
  const access = { mode: effectiveReviewsMode(input.mode, cloud), cloud, ...tokenOf(input) };
  const limit = REPLY_LIMITS[input.platform];
  const isTooLong = reply.replyText.length > limit;
  if (input.platform === 'google') {
    if (isTooLong) throw new Error(`Reply must be ${limit} characters or fewer.`);
    const reviewId = await resolveGooglePlayReviewIdForReply(reply, access, input.match);
    await send({ ...reply, reviewId }, access, {
      hasKey: (await getGooglePlayCreds()) !== null,
      local: replyAtGoogle,
      cloud: replyThroughCloudAtGoogle,
      signInFor: 'Google Play',
    });
    return;
  }
  if (isTooLong) throw new Error(`Reply exceeds Apple's ${limit}-character limit.`);
  await send(reply, access, {
    hasKey: (await getAscCreds()) !== null,
    local: async ({ reviewId, replyText }) =>
      upsertReviewResponse(await localAscCredentials(), reviewId, replyText),
    cloud: replyThroughCloudAtApple,
    signInFor: 'App Store Connect',
  });
}

const tokenOf = ({ accessToken }: OwnedReviewReplyInput) => {
  const token = trimmedText(accessToken);
  return token ? { accessToken: token } : {};
};

type Roads = {
  hasKey: boolean;
  local: Road;
  cloud: (reply: Reply, cloud: Cloud, accessToken: string) => Promise<unknown>;
  signInFor: string;
};

/** An account that may not answer leaves it to the hosted service's. */
async function send(reply: Reply, access: ReviewsAccess, roads: Roads): Promise<void> {
  const { mode, cloud, accessToken } = access;
  if (!cloud || (mode === 'local' && roads.hasKey)) {
    try {
      await roads.local(reply);
      return;
    } catch (error) {
      if (!cloud || !accessToken || !isReviewsCredentialError(error)) throw error;
    }
  }
  if (!accessToken) throw new Error(`Sign in required to reply via cloud ${roads.signInFor}.`);
  await roads.cloud(reply, cloud, accessToken);
}

async function replyAtGoogle({ appId, reviewId, replyText }: Reply): Promise<void> {
  const account = await getGooglePlayCreds();
  if (!account) throw new Error(NO_SERVICE_ACCOUNT);
  await replyToReview(account, appId, reviewId, replyText);
}

const replyThroughCloudAtGoogle: Roads['cloud'] = ({ appId, ...reply }, cloud, accessToken) =>
  cloud({
    ...requestOf(ownedReviewRoutes.answerGoogleReview, { packageName: appId, ...reply }),
    accessToken,
    failure: 'Google Play reply failed',
  });

const replyThroughCloudAtApple: Roads['cloud'] = async (reply, cloud, accessToken) => {
  const { appId, reviewId, replyText: responseBody } = reply;
  const { answerSyncedReview, answerAppleReview } = ownedReviewRoutes;
  const answer = { reviewId, responseBody };
  const how = { accessToken, failure: 'App Store reply failed' };
  try {
    await cloud({ ...requestOf(answerSyncedReview, answer), ...how });
  } catch (error) {
    // It hasn't synced this one yet.
    if (!(error instanceof CloudRefusal && error.status === 404)) throw error;
    await cloud({ ...requestOf(answerAppleReview, { appId, ...answer }), ...how });
  }
};

/** A review that is known from the reports alone has another id at Google. */
async function resolveGooglePlayReviewIdForReply(
  { appId, reviewId }: Reply,
  access: ReviewsAccess,
  match: OwnedReviewReplyInput['match'],
): Promise<string> {
  if (!isSyntheticGooglePlayReviewId(appId, reviewId)) return reviewId;
  const listed = { author: '', body: '', createdAt: null, rating: 0, ...match };
  const liveReviews = await loadGooglePlayLiveReviewsForResolve(appId, access);
  const live = findLiveReviewForBulk({ ...listed, id: reviewId }, appId, liveReviews);
  if (!live) throw new Error(GOOGLE_PLAY_REPLY_UNAVAILABLE);
  return live.id;
}

async function loadGooglePlayLiveReviewsForResolve(appId: string, access: ReviewsAccess) {
  try {
    return await fetchAllGooglePlayLiveReviews(appId, access);
  } catch (error) {
    const canGoOn = access.mode === 'local' && access.cloud && access.accessToken;
    if (!canGoOn || !isReviewsCredentialError(error)) throw error;
    return fetchAllGooglePlayLiveReviews(appId, { ...access, mode: 'cloud' });
  }
}
