/** Reviews of the owner's apps in both stores, read from the store at every look. */

import type { OwnedReview, OwnedReviewsPayload, OwnedReviewsQuery } from '#bridge/reviews.ts';
import { type ApiRequest, requestOf } from '#common/api/request.ts';
import { ownedReviewRoutes } from '#common/api/store-accounts.ts';
import { asArray, asRecord, asText, fieldsOf, trimmedText } from '#common/loose-values.ts';
import type { DataMode } from '#common/providers.ts';
import { AppStoreConnectError } from '#integrations/app-store-connect/client/error.ts';
import {
  type AscList,
  listApps,
  listCustomerReviews,
  nextCursor,
} from '#integrations/app-store-connect/client/resources.ts';
import type { AscCredentials } from '#integrations/app-store-connect/client/token.ts';
import { responseIdOf, responsesIn } from '#integrations/app-store-connect/customer-reviews.ts';
import { type Cloud, CloudRefusal } from '#main/account/cloud.ts';
import { inAppleWords } from '#main/datasets/app-store-connect/failure-words.ts';
import { getAscCreds } from '#main/datasets/sync-engine.ts';
import { getGooglePlayReviewsPayload } from './google-play-reviews.ts';

const PAGE = 50;

/** Without a hosted service everything is asked from here, whatever was chosen. */
export const effectiveReviewsMode = (mode: DataMode | undefined, cloud: Cloud | null): DataMode =>
  cloud && mode === 'cloud' ? 'cloud' : 'local';

/** `cloud` is null where no hosted service is configured. */
export async function getOwnedReviewsPayload(
  query: OwnedReviewsQuery,
  cloud: Cloud | null = null,
): Promise<OwnedReviewsPayload> {
  const mode = effectiveReviewsMode(query.mode, cloud);
  const appId = query.appId.trim();
  const accessToken = trimmedText(query.accessToken);
  if (query.platform === 'google') {
    if (!appId) throw new Error('Package name is required.');
    return getGooglePlayReviewsPayload(appId, query, { mode, cloud, ...query });
  }
  if (!appId && !query.bundleId?.trim()) throw new Error('App Store app id is required.');
  const page = { limit: query.limit ?? PAGE, cursor: query.pageToken };
  if (mode === 'cloud' && cloud) {
    if (!accessToken) throw new Error('Sign in required for cloud App Store reviews.');
    return fetchAscReviewsCloud(appId, page, cloud, accessToken);
  }
  try {
    return await fetchAscReviewsLocal(appId, { ...page, bundleId: query.bundleId });
  } catch (error) {
    if (cloud && accessToken) return fetchAscReviewsCloud(appId, page, cloud, accessToken);
    if (!(error instanceof AppStoreConnectError) || error.kind !== 'auth') throw error;
    throw new Error(inAppleWords(error), { cause: error });
  }
}

export async function localAscCredentials(): Promise<AscCredentials> {
  const credentials = await getAscCreds();
  if (credentials) return credentials;
  throw new Error(
    'App Store Connect credentials not configured. Save credentials in Settings → Connections.',
  );
}

type AscPage = { limit: number; cursor?: string };

async function fetchAscReviewsLocal(
  appId: string,
  { bundleId, ...page }: AscPage & { bundleId?: string },
): Promise<OwnedReviewsPayload> {
  const credentials = await localAscCredentials();
  const readOf = async (id: string) =>
    liveAscPayload(
      await listCustomerReviews(credentials, id, { ...page, withResponse: true }),
      'local',
    );
  const idOfBundle = () => findAppOfBundle(credentials, bundleId?.trim() ?? '');
  if (!appId) return readOf((await idOfBundle()) ?? '');
  try {
    return await readOf(appId);
  } catch (error) {
    // The owner's list may name another account's build of the app.
    const isUnknown = error instanceof AppStoreConnectError && error.statusCode === 404;
    const otherId = isUnknown && (await idOfBundle());
    if (!otherId) throw error;
    return readOf(otherId);
  }
}

async function findAppOfBundle(
  credentials: AscCredentials,
  bundleId: string,
): Promise<string | null> {
  if (!bundleId) return null;
  const { data = [] } = await listApps(credentials, { bundleId, limit: 10 });
  return data.find(({ type }) => type === 'apps')?.id ?? null;
}

export function normalizeAscLiveReviews(
  page: AscList,
): Pick<OwnedReviewsPayload, 'reviews' | 'nextPageToken'> {
  const responses = responsesIn(page.included);
  const reviews = (page.data ?? []).map((review): OwnedReview => {
    const attributes = review.attributes ?? {};
    const responseId = responseIdOf(review);
    const response = responses.get(responseId ?? '')?.attributes;
    return {
      id: review.id,
      platform: 'apple',
      rating: Number(attributes.rating) || 0,
      title: asText(attributes.title),
      body: trimmedText(attributes.body) ?? '',
      author: trimmedText(attributes.reviewerNickname) ?? 'Anonymous',
      createdAt: asText(attributes.createdDate),
      hasReply: responseId !== null,
      replyText: trimmedText(response?.responseBody),
      replyAt: asText(response?.lastModifiedDate),
      appVersion: null,
      territory: asText(attributes.territory),
      replyable: true,
    };
  });
  return { reviews, nextPageToken: nextCursor(page) };
}

const payloadOf = (
  read: Pick<OwnedReviewsPayload, 'reviews' | 'nextPageToken' | 'source'>,
): OwnedReviewsPayload => ({
  ...read,
  liveCount: read.reviews.length,
  bulkCount: 0,
  liveError: null,
});

const liveAscPayload = (page: AscList, source: OwnedReviewsPayload['source']) =>
  payloadOf({ ...normalizeAscLiveReviews(page), source });

/** The hosted service passes Apple's own pages on, or gives the reviews that it has synced. */
async function fetchAscReviewsCloud(
  appId: string,
  { limit, cursor }: AscPage,
  cloud: Cloud,
  accessToken: string,
): Promise<OwnedReviewsPayload> {
  const { listAppleReviews, listSyncedReviews } = ownedReviewRoutes;
  const read = (request: ApiRequest) =>
    cloud({ ...request, accessToken, failure: 'App Store reviews failed' });
  try {
    const asked = { appId, limit, ...(cursor && { cursor }) };
    const page = await read(requestOf(listAppleReviews, asked));
    return liveAscPayload((page ?? {}) as AscList, 'cloud');
  } catch (error) {
    // Its first page stands for no later one.
    if (cursor || !(error instanceof CloudRefusal)) throw error;
    const known = read(requestOf(listSyncedReviews, { appId, limit }));
    const synced = await known.catch(() => null);
    const reviews = normalizeAscSyncedReviews(asArray(fieldsOf(synced).reviews));
    if (reviews.length === 0) throw error;
    return payloadOf({ reviews, nextPageToken: null, source: 'cloud' });
  }
}

export function normalizeAscSyncedReviews(rows: readonly unknown[]): OwnedReview[] {
  return rows.flatMap((value): OwnedReview[] => {
    const row = asRecord(value);
    const id = trimmedText(row?.id);
    if (!row || !id) return [];
    return [
      {
        id,
        platform: 'apple',
        rating: Number(row.rating) || 0,
        title: asText(row.title),
        body: trimmedText(row.body) ?? '',
        author: trimmedText(row.reviewer_nickname) ?? 'Anonymous',
        createdAt: asText(row.review_created_at),
        hasReply: Boolean(row.response_id),
        replyText: trimmedText(row.response_body),
        replyAt: asText(row.response_last_modified),
        appVersion: asText(row.app_version),
        territory: asText(row.territory),
        replyable: true,
      },
    ];
  });
}
