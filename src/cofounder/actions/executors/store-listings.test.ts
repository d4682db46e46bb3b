import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { ExternalAction } from '#common/action-schemas.ts';
import { proposedTextOf } from '#common/action-types.ts';
import type { StoreAccount } from '#common/store-accounts.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import {
  type AppStoreConnectService,
  startAppStoreConnect,
} from '../../../../demo/app-store-connect.ts';
import { createCompany, reviewsOf } from '../../../../demo/company.ts';
import { reviewAction } from '../action-review.ts';
import { withLiveText } from '../live-texts.ts';
import { AscWriteProvider } from './store-listings.ts';

const { client, db, clear } = await testDatabase();
const ownerEmail = 'maya@lanternrow.example';
const userId = crypto.randomUUID();
const company = createCompany({ days: 60 });
const [app] = company.apps;
if (!app) throw new Error('The company has no app.');

let service: AppStoreConnectService;
beforeAll(async () => {
  service = await startAppStoreConnect(company);
  for (const [name, value] of Object.entries(service.variables)) vi.stubEnv(name, value);
  const account = { ...service.credentials, savedAt: null, syncs: [] } as unknown as StoreAccount;
  setStoreAccountSource({
    storeAccounts: async () => [account],
    storeConnections: async () => [{ provider: 'app_store_connect', savedAt: null }],
  });
});
afterAll(() => service.close());
beforeEach(async () => {
  await clear();
  service.recover();
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, ownerEmail]);
  const row = { user_id: userId, app_id: Number(app.appleId), app_name: app.name };
  await client.from('user_apps').insert(row);
});

const keywords = {
  type: 'asc_metadata_update',
  field: 'keywords',
  locale: 'en-US',
  rationale: '',
} as const;
const execute = (action: ExternalAction) =>
  AscWriteProvider.execute(action, { ownerEmail }, { appId: app.appleId });

test("what Apple won't take now is kept as a draft that says why", async () => {
  expect(await execute({ ...keywords, proposedValue: 'tide,surf' })).toEqual({
    success: true,
    externalId: 'draft:en-US:keywords',
    detail: expect.stringMatching(
      /^Saved as a draft .+: No editable iOS version found .+ choose en-US and press "Send/,
    ),
  });
  expect(await execute({ ...keywords, proposedValue: 'x'.repeat(101) })).toMatchObject({
    success: false,
    error: expect.stringContaining('keywords is 101 characters'),
  });
});

test.each([503, 401])('after an answer of %i the change can be approved again', async (status) => {
  service.fail({ status, times: 9 });
  await expect(execute({ ...keywords, proposedValue: 'tide' })).rejects.toMatchObject({ status });
  expect((await client.from('app_localizations').select()).data).toEqual([]);
});

test('what a change would replace is the word of the store, not of the model', async () => {
  const action = { ...keywords, currentValue: 'made up', proposedValue: 'tide' };
  const live = await withLiveText(ownerEmail, app.appleId, action);
  expect(live).toMatchObject({ currentValue: expect.stringMatching(/^(?!made up)./) });
  service.fail({ status: 403, times: 9 });
  const unknown = await withLiveText(ownerEmail, app.appleId, action);
  expect(unknown).toEqual({ ...keywords, proposedValue: 'tide' });
});

test.each([
  [
    'text',
    { ...keywords, field: 'promotional_text', currentValue: 'Old', proposedValue: 'New' },
    /^It was “Old” when .+ and is “Mine” now\. Nothing was done/,
  ],
  [
    'answer',
    { type: 'asc_review_reply', reviewId: '', proposedReply: 'New', reviewTitle: 'Hi' },
    /^What this would replace has changed/,
  ],
])(
  "the owner's own newer %s is only replaced once they have seen that",
  async (_, change, reason) => {
    const [review] = reviewsOf(company, app, 'apple');
    const own = { reviewId: review?.id ?? '', proposedReply: 'Mine' };
    await execute({ type: 'asc_review_reply', reviewTitle: '', reviewRating: 5, tone: '', ...own });
    await execute({ ...keywords, field: 'promotional_text', proposedValue: 'Mine' });
    const payload = 'reviewId' in change ? { ...change, reviewId: own.reviewId } : change;
    const { data } = await client
      .from('cofounder_actions')
      .insert({
        owner_email: ownerEmail,
        app_id: app.appleId,
        fingerprint: '1',
        action_type: change.type,
        payload: payload as ExternalAction,
      })
      .select('id')
      .single();
    const approve = () => reviewAction({ ownerEmail, actionId: data.id, decision: 'approved' });
    const error = expect.stringMatching(reason);
    expect(await approve()).toEqual({ ok: true, result: { status: 'proposed', error } });
    const [shown] = (await client.from('cofounder_actions').select('payload')).data;
    expect(proposedTextOf(shown?.payload as ExternalAction)).toEqual({
      before: 'Mine',
      after: 'New',
    });
    expect(await approve()).toMatchObject({ result: { status: 'applied' } });
  },
);

test('an app of Google Play alone has only drafts', async () => {
  await client.from('user_apps').update({ platform: 'android' }).eq('user_id', userId);
  service.requests.length = 0;
  expect(await execute({ ...keywords, proposedValue: 'tide' })).toMatchObject({
    externalId: 'draft:en-US:keywords',
  });
  expect(service.requests).toEqual([]);
});

test("a change that was proposed for the product's build on Google Play reaches the App Store", async () => {
  const product_group_id = crypto.randomUUID();
  await client.from('user_apps').update({ product_group_id }).eq('user_id', userId);
  const android = { app_id: 4711, store_app_id: 'com.lanternrow.tides', platform: 'android' };
  await client.from('user_apps').insert({ user_id: userId, product_group_id, ...android });
  const action = { ...keywords, field: 'promotional_text', proposedValue: 'Spring' } as const;
  expect(await AscWriteProvider.execute(action, { ownerEmail }, { appId: '4711' })).toMatchObject({
    detail: 'It shows in the App Store now.',
  });
  expect(await withLiveText(ownerEmail, '4711', action)).toMatchObject({ currentValue: 'Spring' });
});

test('an answer to a review on Google Play is refused before it can be approved', async () => {
  const reply = { type: 'asc_review_reply', reviewId: 'gp:AOqp', proposedReply: 'Hi' } as const;
  const action = { ...reply, reviewTitle: '', reviewRating: 1, tone: '' };
  const refusal = /One on Google Play is answered under Reviews/;
  await expect(withLiveText(ownerEmail, app.appleId, action)).rejects.toThrow(refusal);
  await expect(execute(action)).rejects.toThrow(refusal);
});

test('a review is answered whether or not its copy is here', async () => {
  const [review, other] = reviewsOf(company, app, 'apple');
  const answer = (reviewId = '') =>
    execute({
      type: 'asc_review_reply',
      reviewId,
      reviewTitle: '',
      reviewRating: 5,
      proposedReply: 'Thank you!',
      tone: 'warm',
    });
  const copy = { user_id: userId, id: review?.id ?? '', app_apple_id: app.appleId };
  await client.from('asc_reviews').insert({ ...copy, review_created_at: '2026-01-01T00:00:00Z' });
  const answers = [await answer(review?.id), await answer(other?.id)];
  const responses = service.resources.all('customerReviewResponses');
  expect(answers).toEqual(
    responses.slice(-2).map(({ id: externalId }) => ({ success: true, externalId })),
  );
  expect((await client.from('asc_reviews').select('response_body')).data).toEqual([
    { response_body: 'Thank you!' },
  ]);
});
