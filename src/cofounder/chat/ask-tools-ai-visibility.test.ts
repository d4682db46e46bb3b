import type { ToolSet } from 'ai';
import { expect, test } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { buildAiVisibilityReadTools } from './ask-tools-ai-visibility.ts';

const ownerEmail = 'maya@harbor.example';
const { db, client } = await testDatabase('hosted');

const userId = crypto.randomUUID();
await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, ownerEmail]);
const build = { user_id: userId, product_group_id: crypto.randomUUID() };
await client.from('user_apps').insert([
  { ...build, platform: 'ios', app_id: 41, store_app_id: '41' },
  { ...build, platform: 'android', app_id: 1_790_000_000_042, store_app_id: 'com.harbor.tides' },
  { user_id: userId, platform: 'ios', app_id: 43, store_app_id: '43' },
]);
const scanned = { owner_email: ownerEmail, app_id: '41', country: 'de' };
await client
  .from('ai_visibility_app_settings')
  .insert({ ...scanned, last_scan_at: '2026-05-01T00:00:00Z' });
await client
  .from('ai_visibility_scores_daily')
  .insert({ ...scanned, model_slug: 'claude', date: '2026-05-01', ai_visibility_score: 64 });

const score = { country: 'de', visibilityScore: { score: 64, label: 'good' } };

test.each<[string, object, object]>([
  ['41', {}, score],
  ['1790000000042', {}, score],
  ['43', { appId: ' com.harbor.tides ', country: 'DE' }, score],
  ['41', { country: 'us' }, { error: expect.stringContaining('scanned in de only') }],
  ['43', {}, { error: expect.stringContaining('No AI assistant was ever asked') }],
])('in a talk about %s, %j answers %j', async (appId, input, answer) => {
  const tools: ToolSet = buildAiVisibilityReadTools({ ownerEmail, appId, country: 'us' });
  const asked = { model: 'claude', ...input };
  expect(await tools.ai_visibility_overview?.execute?.(asked, {} as never)).toMatchObject(answer);
});
