import { type ToolSet, tool } from 'ai';
import { beforeEach, expect, test } from 'vitest';
import { z } from 'zod';
import { testDatabase } from '#server/database/test-database.ts';
import { recordingChanges } from './recorded-changes.ts';

const { client, clear } = await testDatabase();
const context = { ownerEmail: 'maya@example.com', appId: '101' };
beforeEach(clear);

/** What the lists of changes know once the tool has answered so. */
async function recorded(name: string, input: object, output: object) {
  const answering = tool({ inputSchema: z.object({}), execute: async () => output });
  const tools: ToolSet = recordingChanges({ [name]: answering }, context);
  const options = { toolCallId: '1', messages: [], context: undefined };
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

test('an earlier budget that failed is not offered again, and a pause that failed is', async () => {
  const change = { type: 'asa_campaign_update', campaignId: '7' };
  const failed = { status: 'approved', last_error: 'Refused.', action_type: change.type } as const;
  const operations = [{ operation: 'set_budget', dailyBudgetAmount: '90' }, { operation: 'pause' }];
  for (const [place, operation] of operations.entries()) {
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
