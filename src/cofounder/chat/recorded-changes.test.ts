import { setTimeout as wait } from 'node:timers/promises';
import { type ToolSet, tool } from 'ai';
import { beforeEach, expect, test } from 'vitest';
import { z } from 'zod';
import { testDatabase } from '#server/database/test-database.ts';
import { recordingChanges } from './recorded-changes.ts';

const { db, client, clear } = await testDatabase('hosted');
const context = { ownerEmail: 'maya@example.com', appId: '101' };
beforeEach(clear);

/** Rows are told apart by when they were made, to the millisecond. */
const nextMoment = () => wait(2);

/** What the lists of changes know once the tool has answered so. */
async function recorded(name: string, input: object, output: object) {
  const answering = tool({ inputSchema: z.object({}), execute: async () => output });
  const tools: ToolSet = recordingChanges({ [name]: answering }, context);
  const options = { toolCallId: '1', messages: [], context: undefined };
  await nextMoment();
  expect(await tools[name]?.execute?.(input, options)).toEqual(output);
  const { data } = await client.from('cofounder_actions').select().order('created_at');
  return data;
}

const budget = { campaignId: '7', status: 'ENABLED', dailyBudgetAmount: 50 };

test('what the chat changed at once stands among what was done', async () => {
  const issue = { title: 'Widget', description: 'It is late.' };
  expect(
    await recorded('linear_create_issue', issue, { ok: true, identifier: 'ENG-1' }),
  ).toMatchObject([
    {
      app_id: '101',
      status: 'applied',
      external_id: 'ENG-1',
      payload: { type: 'linear_issue', ...issue },
    },
  ]);
  await client.from('cofounder_actions').insert({
    ...{ owner_email: context.ownerEmail, app_id: context.appId, fingerprint: 'waiting' },
    action_type: 'asa_campaign_update',
    payload: { type: 'asa_campaign_update', campaignId: '7', operation: 'set_budget' },
  });
  expect(await recorded('apple_ads_set_campaign', budget, { ok: true })).toMatchObject([
    {},
    { status: 'superseded' },
    { payload: { operation: 'enable' } },
    { status: 'applied', payload: { operation: 'set_budget', dailyBudgetAmount: '50' } },
  ]);
});

test('a change replaces only a proposal about the same', async () => {
  const campaign = { type: 'asa_campaign_update', campaignId: '7' };
  const bid = { type: 'asa_keyword_bid_update', keywordText: 'tide', proposedBid: '1' };
  const negative = { type: 'asa_add_negative_keywords', campaignId: '7', campaignName: '7' };
  const waiting = [
    { ...campaign, operation: 'pause' },
    { ...campaign, operation: 'set_budget', dailyBudgetAmount: '90' },
    { ...bid, keywordId: '1', currency: 'USD' },
    { ...bid, keywordId: '2', currency: 'USD' },
    { ...negative, keywords: [{ text: 'free', matchType: 'EXACT' }] },
  ];
  for (const [place, payload] of waiting.entries()) {
    await nextMoment();
    await client.from('cofounder_actions').insert({
      ...{ owner_email: context.ownerEmail, app_id: context.appId, fingerprint: `${place}` },
      ...{ action_type: payload.type, payload },
    });
  }
  const metrics = { owner_email: context.ownerEmail, metric_date: '2026-03-01', campaign_id: '7' };
  await client
    .from('apple_ads_keyword_daily_metrics')
    .insert({ ...metrics, ad_group_id: '5', keyword_id: '1', keyword_text: 'tide' });
  const keywords = [{ text: 'game', matchType: 'EXACT' }];
  await recorded(
    'apple_ads_set_campaign',
    { campaignId: '7', dailyBudgetAmount: 50 },
    { ok: true },
  );
  await recorded('apple_ads_add_negative_keywords', { campaignId: '7', keywords }, { ok: true });
  const changed = { campaignId: '7', keywordId: '1', bidAmount: 2 };
  const rows = await recorded('apple_ads_set_keyword_bid', changed, { ok: true });
  expect(rows?.map(({ status }) => status)).toEqual([
    ...['proposed', 'superseded', 'superseded', 'proposed', 'proposed'],
    ...['applied', 'applied', 'applied'],
  ]);
});

test('a change belongs to the app whose review or campaign it is', async () => {
  const { ownerEmail } = context;
  const userId = crypto.randomUUID();
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, ownerEmail]);
  await client.from('user_apps').insert([
    { user_id: userId, platform: 'ios', app_id: 101, store_app_id: '101' },
    { user_id: userId, platform: 'ios', app_id: 202, store_app_id: '202' },
  ]);
  await client.from('asc_reviews').insert({ user_id: userId, id: 'r2', app_apple_id: '202' });
  const day = { owner_email: ownerEmail, metric_date: '2026-03-01' };
  await client
    .from('apple_ads_campaign_daily_metrics')
    .insert({ ...day, campaign_id: '8', app_adam_id: '202' });
  await recorded('reply_to_review', { reviewId: 'r2', body: 'Thanks!' }, { ok: true });
  await recorded('reply_to_review', { reviewId: 'unknown', body: 'Thanks!' }, { ok: true });
  const paused = { campaignId: '8', status: 'PAUSED' };
  const rows = await recorded('apple_ads_set_campaign', paused, { ok: true });
  expect(rows?.map(({ app_id }) => app_id)).toEqual(['202', '101', '202']);
});

test('an earlier budget that failed is not offered again, and a pause that failed is', async () => {
  const change = { type: 'asa_campaign_update', campaignId: '7' };
  const failed = { status: 'approved', last_error: 'Refused.', action_type: change.type } as const;
  const operations = [{ operation: 'set_budget', dailyBudgetAmount: '90' }, { operation: 'pause' }];
  for (const [place, operation] of operations.entries()) {
    await nextMoment();
    await client.from('cofounder_actions').insert({
      ...{ owner_email: context.ownerEmail, app_id: context.appId, fingerprint: `${place}` },
      ...{ ...failed, payload: { ...change, ...operation } },
    });
  }
  const given = { campaignId: '7', dailyBudgetAmount: 50 };
  expect(await recorded('apple_ads_set_campaign', given, { ok: true })).toMatchObject([
    { status: 'superseded' },
    { status: 'approved' },
    { status: 'applied' },
  ]);
});

test('what failed, and what has no kind of its own, does not', async () => {
  expect(await recorded('apple_ads_set_campaign', budget, { error: 'Refused.' })).toEqual([]);
  expect(await recorded('linear_add_comment', {}, { ok: true })).toEqual([]);
});
