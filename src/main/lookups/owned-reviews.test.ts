import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { ApiProxyResult } from '#bridge/hosted-service.ts';
import {
  type AppStoreConnectService,
  startAppStoreConnect,
} from '../../../demo/app-store-connect.ts';
import { createCompany, reviewsOf } from '../../../demo/company.ts';
import { type GooglePlayService, startGooglePlay } from '../../../demo/google-play.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'owned-reviews-'));
vi.stubEnv('HOME', folder);
vi.stubEnv('ORVANTA_USER_DATA', folder);
vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '');

const { CREDENTIALS_ACCOUNT, CREDENTIALS_SERVICE } = await import(
  '#main/databases/connector-store.ts'
);
const { upsertGooglePlayReviews } = await import('#main/datasets/google-play/rows.ts');
const { writeKeychain } = await import('#shell/keychain.ts');
const { getOwnedReviewsPayload } = await import('./owned-reviews.ts');
const { GOOGLE_PLAY_REPLY_UNAVAILABLE, replyToOwnedReview } = await import('./review-replies.ts');
const { createCloud } = await import('#main/account/cloud.ts');

const company = createCompany({ days: 400 });
const [app] = company.apps;
if (!app?.packageName) throw new Error('The company has no app in both stores.');
const apple = { platform: 'apple', appId: app.appleId } as const;
const google = { platform: 'google', appId: app.packageName } as const;
const written = {
  apple: reviewsOf(company, app, 'apple'),
  google: reviewsOf(company, app, 'google'),
};

let connect: AppStoreConnectService;
let play: GooglePlayService;

beforeAll(async () => {
  connect = await startAppStoreConnect(company);
  play = await startGooglePlay(company);
  for (const [name, value] of Object.entries({ ...connect.variables, ...play.variables })) {
    vi.stubEnv(name, value);
  }
});
afterEach(() => {
  connect.recover();
  play.recover();
  hosted.mockReset();
});
afterAll(() => Promise.all([connect.close(), play.close()]));

const saveKeys = (keys: object) =>
  writeKeychain(
    CREDENTIALS_SERVICE,
    CREDENTIALS_ACCOUNT,
    Buffer.from(JSON.stringify(keys)).toString('base64'),
  );
const saveAllKeys = () =>
  saveKeys({
    appStoreConnect: connect.credentials,
    googlePlay: { serviceAccountJson: play.serviceAccountJson },
  });

const hosted = vi.fn<(request: { path: string; body?: unknown }) => Promise<ApiProxyResult>>();
const cloud = createCloud({ callAuthenticatedWebApi: hosted });
const refusal = (status: number, message?: string) => ({
  ok: false,
  status,
  data: message ? { error: { message } } : {},
});

test('without a hosted service the reason is the one on this machine', async () => {
  await saveKeys({});
  const choice = { mode: 'cloud', accessToken: 'T' } as const;
  await expect(getOwnedReviewsPayload({ ...apple, ...choice })).rejects.toThrow(
    'App Store Connect credentials not configured. Save credentials in Settings → Connections.',
  );
  await expect(getOwnedReviewsPayload({ ...google, ...choice })).rejects.toThrow(
    'Google Play service account not configured.',
  );
  const reply = { ...apple, ...choice, reviewId: '1', replyText: 'Hi' };
  await expect(replyToOwnedReview(reply)).rejects.toThrow('credentials not configured');
  await saveAllKeys();
  connect.fail({ status: 401 });
  await expect(getOwnedReviewsPayload({ ...apple, ...choice })).rejects.toMatchObject({
    message: expect.stringMatching(/^Apple did not accept your App Store Connect API key/),
    cause: { kind: 'auth' },
  });
});

test('App Store reviews come page by page, also of an app known by its bundle alone', async () => {
  const first = await getOwnedReviewsPayload({ ...apple, limit: 20 });
  const second = await getOwnedReviewsPayload({
    ...apple,
    limit: 20,
    pageToken: first.nextPageToken ?? '',
  });
  expect([...first.reviews, ...second.reviews].map(({ id }) => id)).toEqual(
    written.apple.slice(0, 40).map(({ id }) => id),
  );
  const answered = written.apple.findIndex(({ reply }) => reply);
  expect(first.reviews[answered]).toMatchObject({ hasReply: true, replyText: expect.any(String) });

  const byBundle = { platform: 'apple', appId: '404', bundleId: app.bundleId } as const;
  expect((await getOwnedReviewsPayload(byBundle)).reviews).toHaveLength(
    Math.min(written.apple.length, 50),
  );
  await expect(getOwnedReviewsPayload({ platform: 'apple', appId: '404' })).rejects.toThrow();
});

test('what the key may not do is left to the hosted service', async () => {
  hosted.mockResolvedValue({ ok: true, status: 200, data: { data: {} } });
  connect.fail({ status: 403, times: 2 });
  const accessToken = 'T';
  expect(await getOwnedReviewsPayload({ ...apple, accessToken }, cloud)).toMatchObject({
    source: 'cloud',
  });
  const reply = { ...apple, reviewId: '7/8', replyText: ' Thanks ', accessToken };
  hosted.mockResolvedValueOnce(refusal(404));
  await replyToOwnedReview(reply, cloud);
  expect(hosted.mock.calls.map(([{ path, body }]) => [path, body])).toEqual([
    [`/connect/apps/${app.appleId}/customer-reviews?limit=50`, undefined],
    ['/connect/reviews/7%2F8/response', { responseBody: 'Thanks' }],
    [
      '/connect/customer-reviews/response',
      { appId: app.appleId, reviewId: '7/8', responseBody: 'Thanks' },
    ],
  ]);
  hosted.mockResolvedValueOnce(refusal(500));
  const inCloud = replyToOwnedReview({ ...reply, mode: 'cloud' }, cloud);
  await expect(inCloud).rejects.toThrow('App Store reply failed (500)');
  connect.fail({ status: 403 });
  await expect(replyToOwnedReview({ ...reply, accessToken: '' }, cloud)).rejects.toMatchObject({
    kind: 'forbidden',
  });
});

test('Google Play reviews are those of the last week and of the reports', async () => {
  const live = await getOwnedReviewsPayload(google);
  expect(live).toMatchObject({ bulkCount: 0, nextPageToken: null, liveError: null });
  const [newest] = live.reviews;
  if (!newest) throw new Error('No review was written in the last week.');
  const row = { package_name: google.appId, star_rating: newest.rating };
  const months = Array.from({ length: 120 }, (_, index) => ({
    ...row,
    review_id: `${google.appId}:u:${index}`,
    review_last_modified_at: new Date(Date.UTC(2024, 0, 1, index)).toISOString(),
  }));
  const known = `${google.appId}:${Date.parse(newest.createdAt ?? '') + 60_000}`;
  const texts = { review_title: 'From a report', review_text: newest.body };
  upsertGooglePlayReviews([...months, { ...row, review_id: known, ...texts }]);

  const page = await getOwnedReviewsPayload({ ...google, limit: 100 });
  expect(page).toMatchObject({ bulkCount: 121, liveCount: live.reviews.length });
  expect(page.nextPageToken).toBe('100');
  expect(page.reviews[0]).toMatchObject({ id: newest.id, title: 'From a report' });
  // Google answers only so often: it isn't asked again for older ones.
  const asked = play.requests.length;
  const last = await getOwnedReviewsPayload({ ...google, limit: 100, pageToken: '100' });
  expect(last.reviews).toHaveLength(120 + live.reviews.length - 100);
  expect(play.requests).toHaveLength(asked);

  play.fail({ on: '/reviews', status: 403 });
  expect(await getOwnedReviewsPayload(google)).toMatchObject({
    liveCount: 0,
    liveError: expect.any(String),
    reviews: expect.arrayContaining([expect.objectContaining({ replyable: false })]),
  });

  const { author, body, createdAt, rating } = newest;
  const match = { author, body, createdAt, rating };
  await replyToOwnedReview({ ...google, reviewId: known, replyText: 'Thank you', match });
  expect((await getOwnedReviewsPayload(google)).reviews[0]).toMatchObject({
    replyText: 'Thank you',
  });
  const old = { ...google, reviewId: months[0]?.review_id ?? '', replyText: 'Thank you' };
  const lost = { ...match, createdAt: '2024-01-01T00:00:00Z' };
  await expect(replyToOwnedReview({ ...old, match: lost })).rejects.toThrow(
    GOOGLE_PLAY_REPLY_UNAVAILABLE,
  );
});

test.each([
  [{ ...google, reviewId: ' ', replyText: 'x' }, 'Review id is required.'],
  [{ ...google, appId: '', reviewId: '1', replyText: 'x' }, 'App id is required.'],
  [{ ...google, reviewId: '1', replyText: ' ' }, 'Reply cannot be empty.'],
  [{ ...google, reviewId: '1', replyText: 'x'.repeat(351) }, '350 characters or fewer.'],
  [{ ...apple, reviewId: '1', replyText: 'x'.repeat(5971) }, "Apple's 5970-character limit."],
])('a reply that no store takes: %o', async (input, reason) => {
  await expect(replyToOwnedReview(input)).rejects.toThrow(reason);
});
