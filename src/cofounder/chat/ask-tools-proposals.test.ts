import { createHash } from 'node:crypto';
import { beforeEach, expect, test } from 'vitest';
import type { ExternalAction } from '#common/action-schemas.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { queueChatProposal, queuedActionIds, stableStringify } from './ask-tools-proposals.ts';

const { client, clear } = await testDatabase();
beforeEach(clear);

const ownerEmail = 'ida@example.com';

const subtitle = (proposedValue: string, more = {}): ExternalAction => ({
  type: 'asc_metadata_update',
  field: 'subtitle',
  locale: 'en-US',
  proposedValue,
  rationale: 'It names what people search for.',
  ...more,
});

const queue = (action: ExternalAction, appId = '7') =>
  queueChatProposal({ ownerEmail, appId, action });

async function rows() {
  const { data } = await client
    .from('cofounder_actions')
    .select('id, status, last_error, payload')
    .order('created_at');
  return data ?? [];
}

const setStatus = (status: string) =>
  client.from('cofounder_actions').update({ status }).eq('app_id', '7');

test('the same change is queued once, also when it is proposed twice at the same moment', async () => {
  const risk = { rankingTermsAtRisk: [{ keyword: 'tide', rank: 3 }] };
  const answers = await Promise.all([queue(subtitle('Tides')), queue(subtitle('Tides', risk))]);
  const [row] = await rows();
  expect(await rows()).toEqual([{ ...row, status: 'proposed', payload: subtitle('Tides') }]);
  const queued = { ok: true, actionId: row?.id, title: 'Update subtitle (en-US)' };
  expect(answers).toMatchObject([queued, queued]);
  expect(answers.map((answer) => answer.ok && answer.alreadyQueued).sort()).toEqual([false, true]);
  expect(await queue(subtitle('Tides'))).toMatchObject({ ...queued, alreadyQueued: true });
});

test('a change goes by the name of what it would change', async () => {
  const campaign = { owner_email: ownerEmail, campaign_id: '71', campaign_name: 'Brand' };
  await client
    .from('apple_ads_campaign_daily_metrics')
    .insert({ ...campaign, metric_date: '2026-03-01' });
  const pause = {
    type: 'asa_campaign_update',
    campaignName: 'Old test',
    operation: 'pause',
    rationale: 'It costs much.',
  } as const;
  const titles = ['71', '72'].map(async (campaignId) => {
    const answer = await queue({ ...pause, campaignId });
    return answer.ok && answer.title;
  });
  expect(await Promise.all(titles)).toEqual([
    'Pause Apple Ads campaign: Brand',
    'Pause Apple Ads campaign: Old test',
  ]);
});

test.each([
  ['approved', { ok: true, alreadyQueued: true }],
  ['applied', { ok: false, error: 'This exact change was already applied.' }],
  [
    'rejected',
    {
      ok: false,
      error: 'The owner rejected this exact change. Only redo it if they ask directly.',
    },
  ],
  ['superseded', { ok: true, alreadyQueued: false }],
])('a change that was %s before', async (status, answer) => {
  await queue(subtitle('Tides'));
  await setStatus(status);
  expect(await queue(subtitle('Tides'))).toMatchObject(answer);
  expect(await rows()).toMatchObject([
    { status: status === 'superseded' ? 'proposed' : status, last_error: null },
  ]);
  // Another text is another change.
  expect(await queue(subtitle('Waves'))).toMatchObject({ ok: true, alreadyQueued: false });
});

test('a text that the store refuses is not queued', async () => {
  const error = expect.stringContaining("62 characters — Apple's limit is 30");
  expect(await queue(subtitle('x'.repeat(62)))).toEqual({ ok: false, error });
  expect(await rows()).toEqual([]);
});

test('a newer proposal takes the place of an older one about the same thing', async () => {
  const reply = (reviewId: string): ExternalAction => ({
    type: 'asc_review_reply',
    reviewId,
    reviewTitle: 'Great',
    reviewRating: 5,
    proposedReply: 'Thank you!',
    tone: 'warm',
  });
  await queue(subtitle('Tides'), '8');
  await queue(subtitle('Tides'));
  await queue(reply('1'));
  await queue(reply('2'));
  await queue(subtitle('Waves'));
  const statuses = (await rows()).map((row) => [row.status, row.last_error]);
  expect(statuses).toEqual([
    ['proposed', null],
    ['superseded', 'replaced by a newer proposal from chat'],
    ['proposed', null],
    ['proposed', null],
    ['proposed', null],
  ]);
});

test('what the owner never wants to hear again stays out', async () => {
  const digest = createHash('sha1').update('7:asc_metadata_update:update subtitle (en-us)');
  await client.from('cofounder_memory_facts').insert({
    owner_email: ownerEmail,
    key: `suppressed_recommendation_asc_metadata_update_${digest.digest('hex').slice(0, 12)}`,
    value: 'Do not recommend this again.',
    source: 'user',
    status: 'active',
    kind: 'anti_pattern',
  });
  expect(await queue(subtitle('Tides'))).toEqual({
    ok: false,
    error: "The owner asked never to recommend this again. Don't propose it.",
  });
  expect(await queue(subtitle('Tides'), '8')).toMatchObject({ ok: true });
});

test('a turn reports each queued action once', () => {
  const result = (output: unknown, toolName = 'propose_action') => ({ toolName, output });
  const steps = [
    { toolResults: [result({ ok: true, actionId: 'a', title: 'Old', type: 't' })] },
    {
      toolResults: [
        result({ ok: false, error: 'No' }),
        result({ ok: true, actionId: 'x' }, 'other'),
        result({ ok: true, actionId: 'b' }),
        result({ ok: true, actionId: 'a', title: 'New', type: 't' }),
      ],
    },
  ];
  expect(queuedActionIds(steps)).toEqual(['a', 'b']);
  const value = { b: [1.5, null, { d: true, c: 'x"' }], a: undefined, A: 1 };
  expect(stableStringify(value)).toBe('{"A":1,"b":[1.5,null,{"c":"x\\"","d":true}]}');
});
