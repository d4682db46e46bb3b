import { afterEach, beforeEach, expect, test } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { type JobPayload, setCofounderJobRunner } from '#server/jobs.ts';
import { testApi } from './test-api.ts';

const { client, clear } = await testDatabase('hosted');
const owner = 'maya@lanternrow.example';
const userId = '00000000-0000-4000-8000-000000000001';
const { call } = testApi(owner);
const started: { task: string; payload: JobPayload; key: string | undefined }[] = [];

beforeEach(async () => {
  await clear();
  started.length = 0;
  setCofounderJobRunner({
    kind: 'local',
    supports: () => true,
    trigger: async (task, payload, { idempotencyKey: key } = {}) => {
      started.push({ task, payload, key });
      return { id: 'job' };
    },
  });
  await client.from('asc_app_index').insert({ owner_email: owner, apple_app_id: '7' });
  await client
    .from('asc_daily_metrics')
    .insert({ user_id: userId, app_apple_id: '7', metric_date: '2020-01-01' });
});
afterEach(() => setCofounderJobRunner(null));

test('what this machine can do for a new app begins in the background', async () => {
  await client.from('user_apps').insert({
    user_id: userId,
    app_id: 4711,
    platform: 'android',
    app_name: 'Tidewatch',
    is_live: false,
  });
  const play = { appId: 4711, platform: 'Android', storeAppId: 'com.tide' };
  expect((await call('POST', '/onboard', play)).steps).toMatchObject({
    preferences: 'ensured',
    keywords: 'skipped',
    competitors: [],
    audit: 'queued',
    companyContext: 'queued',
    cofounderRun: { eligible: false, reason: expect.stringContaining('Tidewatch is marked') },
  });
  const { data: app } = await client.from('user_apps').select('store_app_id').single();
  expect(app.store_app_id).toBe('com.tide');
  const audit = (appId: string, country: string) => ({
    task: 'onboarding-audit',
    payload: { ownerEmail: owner, appId, country, waits: 0 },
    key: expect.stringMatching(`^audit-onboard:${appId}:${country}:\\d{4}-`),
  });
  const draft = (appId: string, country: string) => ({
    task: 'bootstrap-company-context',
    payload: { ownerEmail: owner, appId, country, force: false },
    key: expect.stringMatching(`^company-context:${owner}:${appId}:\\d{4}-`),
  });
  expect(started.splice(0)).toEqual([audit('4711', 'us'), draft('4711', 'us')]);

  const { steps } = await call('POST', '/onboard', { appId: 7, country: 'DE' });
  expect(steps).toMatchObject({ keywords: 'queued', competitors: 'queued' });
  expect(started).toMatchObject([
    {
      task: 'discover-app-keywords',
      payload: { appId: '7', country: 'de', mode: 'full' },
      key: expect.stringMatching(/^kw-onboard:7:de:\d{4}-/),
    },
    audit('7', 'de'),
    draft('7', 'de'),
  ]);
  expect(await call('POST', '/onboard', { appId: 'x' })).toMatchObject({ code: 'MISSING_PARAM' });
});

test('a competitor is tracked for its own owner alone', async () => {
  const rows = [userId, userId.replace('1', '2')].map((id, place) => ({
    user_id: id,
    app_id: 7 + place,
    platform: 'ios',
  }));
  const { data: apps } = await client.from('user_apps').insert(rows).select('id, user_id');
  const { data: watched } = await client
    .from('user_app_competitors')
    .insert(
      apps.map((app) => ({
        user_id: app.user_id ?? '',
        user_app_id: app.id,
        competitor_app_id: 9,
      })),
    )
    .select('id, user_id');
  const track = (id = '') => call('POST', `/competitors/${id}/track`, { country: 'FR' });
  const own = watched.find((row) => row.user_id === userId)?.id;
  expect(await track(own)).toEqual({ queued: true });
  expect(started.map(({ payload }) => payload)).toEqual([
    { userAppCompetitorId: own, country: 'fr' },
  ]);
  const others = watched.find((row) => row.user_id !== userId)?.id;
  expect(await track(others)).toMatchObject({ code: 'NOT_FOUND' });
  expect(await track('none')).toMatchObject({ code: 'NOT_FOUND' });
});
