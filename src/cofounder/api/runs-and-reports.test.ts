import { Hono } from 'hono';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { StoreProvider } from '#common/store-accounts.ts';
import { errorHandler } from '#server/api/errors.ts';
import type { WorkspaceContext } from '#server/auth/workspace.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { jsonBody, type ServerEnv } from '#server/http.ts';
import { type JobPayload, JobRunnerError, setCofounderJobRunner } from '#server/jobs.ts';
import { encryptApiKey } from '#server/secret-vault.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { registerCofounderRoutes } from './routes.ts';
import { computeCofounderRunEligibility } from './runs-and-reports.ts';

const { client, clear } = await testDatabase();
vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'a secret of this test');
const email = 'maya@lanternrow.example';
const userId = '00000000-0000-4000-8000-000000000001';
let storeAppIds: string[] | null = null;
const started: { task: string; payload: JobPayload; key: string | undefined }[] = [];
let refusal: Error | null = null;

const app = new Hono<ServerEnv>();
app.use(jsonBody(10_000));
registerCofounderRoutes(app, async (c, next) => {
  c.set('orvantaWebUser', { id: userId, email });
  c.set('workspace', { storeAppIds } as WorkspaceContext);
  await next();
});
app.onError(errorHandler);

async function call(method: string, path: string, body?: object) {
  const headers = { 'Content-Type': 'application/json' };
  const init = { method, headers, ...(body && { body: JSON.stringify(body) }) };
  const reply = await app.request(`/cofounder${path}`, init);
  return { status: reply.status, ...(await reply.json()) };
}

beforeEach(async () => {
  await clear();
  storeAppIds = null;
  refusal = null;
  started.length = 0;
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  setCofounderJobRunner({
    kind: 'local',
    supports: () => true,
    trigger: async (task, payload, { idempotencyKey } = {}) => {
      if (refusal && payload.appId === '3') throw refusal;
      started.push({ task, payload, key: idempotencyKey });
      return { id: `job-${started.length}` };
    },
  });
  const mine = { user_id: userId, is_live: true, cofounder_enabled: true };
  const product = { ...mine, product_group_id: crypto.randomUUID() };
  await client.from('user_apps').insert([
    { ...product, app_id: 1, platform: 'ios', app_name: 'Tides' },
    { ...product, app_id: 2, platform: 'android', app_name: 'Tides' },
    { ...mine, app_id: 3, platform: 'ios', app_name: 'Notes' },
    { ...mine, app_id: 4, platform: 'ios', app_name: 'Draft', is_live: false },
  ]);
  await client.from('asc_app_index').insert({ owner_email: email, apple_app_id: '1' });
  await client
    .from('asc_daily_metrics')
    .insert({ user_id: userId, app_apple_id: '1', metric_date: '2026-01-01' });
  await client.from('cofounder_preferences').insert({ owner_email: email });
});
afterEach(() => {
  setCofounderJobRunner(null);
  setStoreAccountSource(null);
});

const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString();

async function ran(row: object): Promise<string> {
  const { data } = await client
    .from('cofounder_runs')
    .insert({ owner_email: email, app_id: '1', status: 'completed', ...row })
    .select('id')
    .single();
  return data.id;
}

test('an analysis starts for the product, once until it runs', async () => {
  const ask = { appId: '2', country: ' de ', analysisDepth: 'deep' };
  expect(await call('POST', '/runs', ask)).toMatchObject({
    status: 202,
    data: { triggered: true, triggerRunId: 'job-1' },
  });
  expect(started[0]).toMatchObject({
    task: 'cofounder-run-for-app',
    payload: {
      ownerEmail: email,
      appId: '1',
      country: 'de',
      triggerSource: 'manual',
      cadence: 'adhoc',
      analysisDepth: 'deep',
    },
  });
  expect(await call('POST', '/runs', { appId: '1' })).toMatchObject({
    status: 202,
    data: { triggerRunId: 'job-1' },
  });
  expect((await call('GET', '/runs')).data.runs).toMatchObject([{ app_id: '1', status: 'queued' }]);
  await client.from('cofounder_runs').update({ status: 'failed' }).eq('app_id', '1');
  await call('POST', '/runs', { appId: '1', country: '  ' });
  expect(started[1]?.payload).not.toHaveProperty('country');
  expect(started[1]?.key).not.toBe(started[0]?.key);
});

test.each([
  ['completed', 23, 429],
  ['completed', 25, 202],
  ['failed', 1, 202],
  ['running', 0.1, 429],
  ['running', 2, 202],
])('after a %s run of the other build %d hours ago: %d', async (status, hours, expected) => {
  await ran({ app_id: '2', status, started_at: hoursAgo(hours) });
  await ran({ internal: true });
  const { from } = (await call('GET', '/runs/next')).data;
  expect(Object.keys(from)).toEqual(expected === 429 ? ['1', '2'] : []);
  if (from[1]) expect((Date.parse(from[1]) - Date.now()) / 3_600_000).toBeCloseTo(24 - hours, 1);
  expect((await call('POST', '/runs', { appId: '1' })).status).toBe(expected);
});

test('an analysis is refused with its reason', async () => {
  expect(await call('POST', '/runs', {})).toMatchObject({ error: { code: 'MISSING_PARAM' } });
  expect(await call('POST', '/runs', { appId: '4' })).toMatchObject({
    status: 409,
    error: { code: 'APP_NOT_LIVE', message: expect.stringMatching(/^Draft is marked as Dev/) },
  });
  expect(await computeCofounderRunEligibility(email, '4')).toMatchObject({ eligible: false });
  expect(await computeCofounderRunEligibility(email, '1')).toMatchObject({ needs: 'model-key' });
  const key = { llm_provider: 'deepseek', llm_api_key_encrypted: encryptApiKey('key') };
  await client.from('cofounder_preferences').update(key).eq('owner_email', email);
  const connected = (...providers: StoreProvider[]) =>
    setStoreAccountSource({
      storeAccounts: async () => [],
      storeConnections: async () => providers.map((provider) => ({ provider, savedAt: null })),
    });
  connected('apple_search_ads');
  expect(await computeCofounderRunEligibility(email, '1')).toMatchObject({ needs: 'store' });
  connected('revenuecat');
  expect(await computeCofounderRunEligibility(email, '1')).toMatchObject({ eligible: true });
  refusal = new JobRunnerError('TRIGGER_ERROR', 'busy');
  expect(await call('POST', '/runs', { appId: '3' })).toMatchObject({
    status: 502,
    error: { message: 'Failed to trigger run: busy' },
  });
  await client.from('cofounder_preferences').delete().eq('owner_email', email);
  expect((await call('POST', '/runs', { appId: '1' })).status).toBe(422);
});

test('a sweep covers each live product, and goes on without one that does not start', async () => {
  const sweep = () => call('POST', '/runs/portfolio', {});
  expect((await sweep()).data).toMatchObject({ triggered: 2, appCount: 2, digestTriggered: true });
  expect(started.map(({ payload }) => payload.appId)).toEqual(['1', '3', undefined]);
  await client.from('cofounder_runs').delete().eq('status', 'queued');
  refusal = new Error('busy');
  expect((await sweep()).data).toMatchObject({ triggered: 1, appCount: 2, digestTriggered: true });
  refusal = new JobRunnerError('NOT_CONFIGURED', 'off');
  expect((await sweep()).status).toBe(503);
  await client.from('cofounder_preferences').update({ portfolio_enabled: false }).neq('id', userId);
  expect((await sweep()).status).toBe(409);
});

test('a product’s runs and briefings stand in one list, and say what they do', async () => {
  const running = await ran({ app_id: '2', status: 'running', started_at: hoursAgo(0) });
  const older = await ran({ started_at: hoursAgo(30) });
  await ran({ app_id: '3', started_at: hoursAgo(40) });
  const hidden = await ran({ internal: true });
  const event = { run_id: running, owner_email: email, event_type: 'log', status: 'completed' };
  await client.from('cofounder_run_events').insert([
    { ...event, seq: 1, name: 'Reading…' },
    { ...event, seq: 2, name: 'Writing…' },
    { ...event, seq: 3, name: 'ai.generateText', input: { system: 'Secret' } },
  ]);
  const { data } = await call('GET', '/runs?appId=1');
  expect(data).toMatchObject({
    total: 2,
    runs: [
      { id: running, step: 'Writing…' },
      { id: older, step: null },
    ],
  });
  expect((await call('GET', '/runs?limit=1')).data).toMatchObject({ total: 3, runs: [{}] });

  const events = async (id: string, query = '') => call('GET', `/runs/${id}/events${query}`);
  expect((await events(running)).data.events[2]).not.toHaveProperty('input');
  expect((await events(running, '?full=1')).data.events[2].input).toEqual({ system: 'Secret' });
  expect([(await events(hidden)).status, (await events('x')).status]).toEqual([404, 404]);
  storeAppIds = ['3'];
  expect((await events(running)).status).toBe(404);
  expect((await call('GET', '/runs')).data.total).toBe(1);

  storeAppIds = null;
  const urgent = { title: 'Downloads are down 55%', detail: '13,752 in 7 days.', isUrgent: true };
  const alerts = [urgent, { title: 'The App Store figures end on March 6', detail: '' }];
  const report = { headline: 'Up', country: 'us', alerts };
  const row = { owner_email: email, app_id: '2', cadence: 'daily', report };
  const stored = await client.from('cofounder_reports').insert(row).select('id').single();
  const list = (await call('GET', '/reports?appId=1')).data;
  expect(list).toMatchObject({
    total: 1,
    reports: [{ id: stored.data.id, headline: 'Up', urgentAlerts: [urgent] }],
  });
  expect(list.reports[0]).not.toHaveProperty('report');
  const ofOther = { ...row, app_id: '1', report: {} };
  await client.from('cofounder_reports').insert([ofOther, ofOther]);
  const { reports: last } = (await call('GET', '/reports?lastOfEachApp=true&limit=1')).data;
  expect(last).toMatchObject([{ app_id: '1' }, { app_id: '2', urgentAlerts: [urgent] }]);
  const read = () => call('GET', `/reports/${stored.data.id}`);
  const whole = { ...report, prioritizedActions: [] };
  expect((await read()).data).toMatchObject({ app_id: '2', report: whole });
  storeAppIds = ['1'];
  expect((await read()).status).toBe(404);
});
