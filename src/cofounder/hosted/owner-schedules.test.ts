import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { setCofounderJobRunner } from '#server/jobs.ts';
import { encryptApiKey } from '#server/secret-vault.ts';
import { startDueBriefings, startUpkeep } from './owner-schedules.ts';

const { client, clear } = await testDatabase('hosted');
vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'a secret of this test');

/** As the task service does: the same key starts nothing twice. */
let started = new Map<string, string>();
setCofounderJobRunner({
  kind: 'hosted',
  supports: (task) => task !== 'cofounder-email-digest',
  trigger: async (task, payload, { idempotencyKey = '' } = {}) => {
    started.set(idempotencyKey, `${task} ${payload.ownerEmail ?? payload.userAppCompetitorId}`);
    return { id: idempotencyKey };
  },
});
afterAll(() => setCofounderJobRunner(null));

beforeEach(async () => {
  await clear();
  started = new Map();
  for (const [place, owner_email] of ['ida@example.com', 'ben@example.com'].entries()) {
    const [user_id, app_id] = [`00000000-0000-4000-8000-00000000000${place}`, place + 1];
    const apple = String(app_id);
    await client.from('asc_app_index').insert({ owner_email, apple_app_id: apple });
    const app = { user_id, app_id, platform: 'ios', is_live: true, cofounder_enabled: true };
    const { data } = await client.from('user_apps').insert(app).select('id').single();
    await client
      .from('asc_daily_metrics')
      .insert({ user_id, metric_date: '2026-01-01', app_apple_id: apple });
    await client.from('cofounder_preferences').insert({
      owner_email,
      timezone: place === 0 ? 'UTC' : 'Asia/Tokyo',
      schedule_crons: ['0 8 * * *'],
      portfolio_enabled: false,
      llm_provider: 'openai',
      llm_api_key_encrypted: encryptApiKey('own-key'),
    });
    const rival = { user_id, user_app_id: data.id, competitor_app_id: 9, competitor_name: 'Rival' };
    const watched = await client.from('user_app_competitors').insert(rival).select('id').single();
    await client.from('competitor_track_state').insert({
      user_app_competitor_id: watched.data.id,
      country: 'us',
      next_track_at: place === 0 ? '2026-01-01T00:00:00Z' : '2999-01-01T00:00:00Z',
    });
  }
});

test('each owner’s briefing comes once, at eight on their own clocks', async () => {
  const passes: [string, string[]][] = [];
  for (const time of ['07:59', '08:00', '08:03', '08:20', '22:59', '23:00', '23:20']) {
    const before = new Set(started.keys());
    await startDueBriefings(new Date(`2026-06-02T${time}:00Z`));
    passes.push([time, [...started].flatMap(([key, told]) => (before.has(key) ? [] : told))]);
  }
  expect(passes.filter(([, briefings]) => briefings.length > 0)).toEqual([
    ['08:00', ['cofounder-run-for-app ida@example.com']],
    ['23:00', ['cofounder-run-for-app ben@example.com']],
  ]);
});

test('what is due besides is started once an hour, and a scan that lost its process goes on', async () => {
  const { data: due } = await client
    .from('competitor_track_state')
    .select('user_app_competitor_id')
    .lte('next_track_at', '2026-01-02')
    .single();
  const now = new Date();
  const began = (minutes: number) => new Date(now.getTime() - minutes * 60_000).toISOString();
  await client.from('ai_visibility_runs').insert([
    { owner_email: 'ida@example.com', app_id: '1', status: 'running', started_at: began(70) },
    { owner_email: 'ben@example.com', app_id: '2', status: 'running', started_at: began(30) },
  ]);
  await startUpkeep(now);
  await startUpkeep(now);
  expect([...started.values()].toSorted()).toEqual([
    'ai-visibility-scan ida@example.com',
    'cofounder-upkeep ben@example.com',
    'cofounder-upkeep ida@example.com',
    `competitor-track-one ${due.user_app_competitor_id}`,
  ]);
});
