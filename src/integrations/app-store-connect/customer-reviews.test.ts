import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { StoreAccount } from '#common/store-accounts.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import {
  type AppStoreConnectService,
  startAppStoreConnect,
} from '../../../demo/app-store-connect.ts';
import { createCompany, reviewsOf } from '../../../demo/company.ts';
import {
  fetchOneReview,
  iterateAppReviews,
  normalizeReview,
  responsesIn,
  syncCustomerReviews,
  upsertReviewResponse,
} from './customer-reviews.ts';

const company = createCompany({ days: 400 });
const [app] = company.apps;
if (!app) throw new Error('The company has no app.');
const reviews = reviewsOf(company, app, 'apple');
const appId = app.appleId;
const ownerEmail = 'maya@lanternrow.example';

const { client, db, clear } = await testDatabase();
let service: AppStoreConnectService;
let key: AppStoreConnectService['credentials'];

beforeAll(async () => {
  service = await startAppStoreConnect(company);
  for (const [name, value] of Object.entries(service.variables)) vi.stubEnv(name, value);
  key = service.credentials;
  const account = { ...key, vendorNumber: null, savedAt: null, syncs: [] } as StoreAccount;
  setStoreAccountSource({ storeAccounts: async () => [account], storeConnections: async () => [] });
});
beforeEach(async () => {
  await clear();
  service.requests.length = 0;
});
afterEach(() => {
  service.recover();
  vi.useRealTimers();
});
afterAll(() => service.close());

test.each([
  [{ rating: '4' }, 4],
  [{ rating: 9 }, 5],
  [{}, 1],
])('a review with %o has %i stars', (attributes, rating) => {
  const response = { data: { id: 'gone', type: 'customerReviewResponses' } };
  const review = { id: 'r', type: 'customerReviews', attributes, relationships: { response } };
  expect(normalizeReview('1', review, responsesIn())).toMatchObject({
    rating,
    review_created_at: expect.stringMatching(/^\d{4}-/),
    response_id: null,
    response_body: null,
  });
});

test('all pages come newest first, until somebody has enough', async () => {
  const pages = await Array.fromAsync(iterateAppReviews(key, appId, { pageSize: 20 }));
  expect(pages.flat().map(({ id }) => id)).toEqual(reviews.map(({ id }) => id));
  const shouldStop = () => true;
  const some = await Array.fromAsync(iterateAppReviews(key, appId, { pageSize: 20, shouldStop }));
  expect(some).toHaveLength(1);
});

test('an answer takes the place of the one before it, which stays when that fails', async () => {
  const reviewId = reviews.find((review) => !review.reply)?.id ?? '';
  const first = await upsertReviewResponse(key, reviewId, 'Thanks');
  expect(first).toMatchObject({ response_body: 'Thanks', response_state: 'PENDING_PUBLISH' });
  await upsertReviewResponse(key, reviewId, 'Thank you!');
  service.fail({ on: 'POST /v1/customerReviewResponses', status: 500 });
  const failed = upsertReviewResponse(key, reviewId, 'No');
  await expect(failed).rejects.toMatchObject({ statusCode: 500 });
  expect(await fetchOneReview(key, reviewId, appId)).toMatchObject({ response_body: 'Thank you!' });
});

test('a sync brings all reviews, the next one only what changed', async () => {
  const user = '00000000-0000-4000-8000-000000000001';
  await db.query('insert into auth.users (id, email) values ($1, $2)', [user, ownerEmail]);
  const stored = async () => (await client.from('asc_reviews').select('id, response_body')).data;
  const pagesAsked = () => service.requests.splice(0).filter((one) => one.includes('/apps/'));
  vi.useFakeTimers({ toFake: ['Date'] });

  service.fail({ on: '/customerReviews', status: 401 });
  await expect(syncCustomerReviews(ownerEmail, appId)).rejects.toMatchObject({ kind: 'auth' });
  pagesAsked();
  await Promise.all([1, 2].map(() => syncCustomerReviews(ownerEmail, appId)));
  expect(await stored()).toHaveLength(reviews.length);
  const pages = pagesAsked().length;
  expect(pages).toBe(Math.ceil(reviews.length / 200));

  const answered = reviews.find((review) => !review.reply)?.id ?? '';
  await upsertReviewResponse(key, answered, 'Thank you for this');
  pagesAsked();
  await syncCustomerReviews(ownerEmail, appId);
  expect(pagesAsked()).toEqual([]);
  vi.setSystemTime(Date.now() + 16 * 60_000);
  await syncCustomerReviews(ownerEmail, appId);
  expect(pagesAsked().length).toBeLessThanOrEqual(pages);
  expect(await stored()).toContainEqual({ id: answered, response_body: 'Thank you for this' });
});
