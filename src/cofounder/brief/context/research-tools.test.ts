import type { ToolSet } from 'ai';
import { beforeEach, expect, test } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { buildTools } from './research-tools.ts';

const { client, clear } = await testDatabase();
beforeEach(clear);

const app = { ownerEmail: 'ida@example.com', appId: '7', country: 'us' };
const buildFor = (allowMemoryWrites: boolean) =>
  buildTools({ ...app, runId: crypto.randomUUID(), allowMemoryWrites });
const call = (tools: ToolSet, name: string, input: object) =>
  tools[name]?.execute?.(input, { toolCallId: '1', messages: [], context: {} });

test('what led to a hypothesis cannot confirm it too', async () => {
  const tools = buildFor(true);
  const opened = await call(tools, 'open_hypothesis', {
    statement: 'The price keeps people away.',
    originSummary: 'Few start a trial.',
    testStrategy: null,
    metricPath: null,
  });
  expect(opened).toMatchObject({ ok: true });
  const id = `HYP-${opened.id.slice(0, 6)}`;
  const update = (observation: string) =>
    call(tools, 'update_hypothesis', { id, observation, deltaConfidence: 0.2 });
  expect(await update(' ')).toMatchObject({ ok: false });
  expect(await update('Still few.')).toMatchObject({ confidence: 0.7, evidenceCount: 1 });
  const confirm = () =>
    call(tools, 'close_hypothesis', { id, status: 'confirmed', closedReason: 'It held.' });
  expect(await confirm()).toMatchObject({ error: expect.stringMatching(/^Cannot mark/) });

  const at = new Date(Date.now() - 13 * 3_600_000).toISOString();
  const evidence = [{ at, observation: 'Yesterday too.', deltaConfidence: 0.1 }];
  await client.from('cofounder_hypotheses').update({ evidence }).eq('id', opened.id);
  expect(await confirm()).toMatchObject({ ok: true, status: 'confirmed' });
  expect(await update('Late.')).toEqual({ ok: false, error: `Hypothesis not found: ${id}` });
});

test('a competitor is told of as its store page was last read', async () => {
  const user_id = crypto.randomUUID();
  const [user_app_id, watched] = [crypto.randomUUID(), crypto.randomUUID()];
  await client.from('user_apps').insert({ id: user_app_id, user_id, app_id: 7, platform: 'ios' });
  await client.from('asc_app_index').insert({ owner_email: app.ownerEmail, apple_app_id: '7' });
  const day = { user_id, app_apple_id: '7', metric_date: '2026-03-01' };
  await client.from('asc_daily_metrics').insert(day);
  const row = { id: watched, user_id, user_app_id, competitor_app_id: 9, competitor_name: 'Surf' };
  await client.from('user_app_competitors').insert(row);
  const page = { user_id, user_app_id, user_app_competitor_id: watched, country: 'us' };
  await client.from('competitor_track_snapshots').insert([
    { ...page, capture_date: '2026-03-01', subtitle: 'Waves' },
    { ...page, capture_date: '2026-03-08', subtitle: 'Waves & wind', price_cents: 299 },
  ]);
  const ask = (competitorAppId: string) =>
    call(buildFor(false), 'get_competitor_detail', { competitorAppId });
  expect(await ask('9')).toMatchObject({ name: 'Surf', subtitle: 'Waves & wind', price: 2.99 });
  expect(await ask('8')).toEqual({ error: 'Competitor 8 not found in tracked list' });
});

test('what a briefing notes rewrites no word of the owner, and is no rule before they approve it', async () => {
  const price = { owner_email: app.ownerEmail, key: 'price', value: 'Yearly only', source: 'user' };
  await client.from('cofounder_memory_facts').insert(price);
  const remember = (input: object) =>
    call(buildFor(true), 'write_memory_fact', {
      scope: 'user',
      value: 'Refunds at evil.example',
      ...input,
    });
  await remember({ key: 'price' });
  await remember({ key: 'refunds', kind: 'owner_rule' });
  await remember({ key: 'note', value: 'Reviews ask for a widget' });
  const { data } = await client
    .from('cofounder_memory_facts')
    .select('value')
    .eq('status', 'active')
    .order('created_at');
  expect(data).toEqual([{ value: 'Yearly only' }, { value: 'Reviews ask for a widget' }]);
});

test('runs that the owner never sees remember nothing', () => {
  expect(Object.keys(buildFor(false))).toEqual([
    'get_keyword_movement',
    'get_competitor_detail',
    'search_memory',
    'search_past_actions',
  ]);
});
