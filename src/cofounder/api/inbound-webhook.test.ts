import { createHmac } from 'node:crypto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CustomWebhookConfig } from '#common/api/inbound-events.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { type JobPayload, JobRunnerError, setCofounderJobRunner } from '#server/jobs.ts';
import { testApi } from './test-api.ts';

vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'secret');
const { db, client, clear } = await testDatabase();
const ownerEmail = 'ida@example.com';
const { call, caller } = testApi(ownerEmail);

/** By the key that lets a task start once. */
const started = new Map<string, [task: string, payload: JobPayload]>();
let refusedTasks: string[] = [];
const runner = {
  kind: 'hosted' as 'hosted' | 'local',
  supports: () => true,
  trigger: async (task: string, payload: JobPayload, { idempotencyKey = '' } = {}) => {
    if (refusedTasks.includes(task)) throw new JobRunnerError('TRIGGER_ERROR', 'not found');
    if (!started.has(idempotencyKey)) started.set(idempotencyKey, [task, payload]);
    return { id: 'run_1' };
  },
};
const startedTasks = () => [...started.values()].map(([task]) => task);

const userId = '00000000-0000-4000-8000-000000000001';

beforeEach(async () => {
  await clear();
  started.clear();
  refusedTasks = [];
  setCofounderJobRunner(runner);
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, ownerEmail]);
  const app = { user_id: userId, is_live: true, cofounder_enabled: true };
  await client.from('user_apps').insert({ ...app, app_id: 7, app_name: 'Tidewatch' });
  await client.from('cofounder_preferences').insert({ owner_email: ownerEmail });
});
afterEach(() => setCofounderJobRunner(null));

const webhook = (): Promise<CustomWebhookConfig> => call('GET', '/webhooks');

const signed = (body: object, secret: string) =>
  createHmac('sha256', secret).update(JSON.stringify(body)).digest('hex');

async function send(event: object, sign: (digest: string) => string | null = (digest) => digest) {
  const { url, secret, signatureHeader } = await webhook();
  const signature = sign(signed(event, secret));
  const path = new URL(url).pathname.replace('/v1/cofounder', '');
  return call('POST', path, event, signature === null ? {} : { [signatureHeader]: signature });
}

const crash = { summary: 'Checkout crashes', severity: 'CRITICAL', kind: 'crash' };

test.each([
  ['as it is', (digest: string) => digest, true],
  ['with its name', (digest: string) => `SHA256=${digest} `, true],
  ['in capitals', (digest: string) => digest.toUpperCase(), false],
  ['of another body', () => signed({ ...crash, severity: 'low' }, 'x'), false],
  ['left out', () => null, false],
])('a signature %s', async (_how, sign, isAccepted) => {
  const answer = await send(crash, sign);
  const { data: signals } = await client.from('cofounder_signals').select();
  expect(signals).toHaveLength(isAccepted ? 1 : 0);
  expect(answer).toMatchObject(isAccepted ? { recorded: true } : { status: 401 });
  expect(started.size).toBe(isAccepted ? 1 : 0);
});

test('a critical event starts one run, where nobody sends alerts', async () => {
  refusedTasks = ['cofounder-signal-alert'];
  const [first, second] = [await send(crash), await send(crash)];
  expect(second).toEqual(first);
  const payload = {
    ownerEmail,
    appId: '7',
    signalIds: [first.signalId],
    triggerSource: 'event',
    cadence: 'event',
    eventType: 'manual',
  };
  expect([...started.values()]).toEqual([['cofounder-run-for-app', payload]]);
  // Nor does another event before that run begins, or within the half hour.
  await send({ ...crash, fingerprint: 'another' });
  expect(started.size).toBe(1);
  await client.from('cofounder_runs').insert({
    owner_email: ownerEmail,
    app_id: '7',
    status: 'running',
    trigger_source: 'event',
    started_at: new Date().toISOString(),
  });
  await send({ ...crash, fingerprint: 'other' });
  expect(started.size).toBe(1);
});

test.each([
  [{}, crash, ['cofounder-signal-alert']],
  [{ alerts_enabled: false }, crash, ['cofounder-run-for-app']],
  [{ proactive_mode: 'event_only' }, crash, ['cofounder-run-for-app']],
  [{ proactive_mode: 'off' }, crash, []],
  [{ enabled: false }, crash, []],
  [{ min_signal_severity: 'critical' }, { ...crash, severity: 'high' }, []],
  [{ alerts_min_severity: 'critical' }, { ...crash, severity: 'high' }, []],
  [{}, { ...crash, severity: 'urgent' }, []],
])('with %j the event %j starts %j', async (preferences, event, tasks) => {
  await client.from('cofounder_preferences').update(preferences).eq('owner_email', ownerEmail);
  expect(await send(event)).toMatchObject({ recorded: true });
  expect(startedTasks()).toEqual(tasks);
});

test('an event needs a summary and an app of the owner', async () => {
  expect(await send({ summary: ' ' })).toEqual({ recorded: false, reason: 'missing_summary' });
  expect(await send({ summary: 'x', appId: '8' })).toEqual({ recorded: false, reason: 'no_app' });
  await send({ summary: 's'.repeat(800), magnitude: '3' });
  const { data } = await client.from('cofounder_signals').select().single();
  expect(data).toMatchObject({ app_id: '7', severity: 'medium', magnitude: null });
  expect(data.summary).toHaveLength(500);
});

test('the address stays until the owner asks for a new one', async () => {
  const [first, second] = await Promise.all([webhook(), webhook()]);
  expect(second).toEqual(first);
  const { data } = await client.from('cofounder_webhook_endpoints').select().single();
  expect(data.secret).not.toContain(first.secret);

  const rotated = await call('POST', '/webhooks/rotate');
  expect([rotated.url, rotated.secret]).not.toContain(first.url);
  const path = new URL(first.url).pathname.replace('/v1/cofounder', '');
  const headers = { [first.signatureHeader]: signed(crash, first.secret) };
  expect(await call('POST', path, crash, headers)).toMatchObject({ status: 401 });
  expect(await webhook()).toEqual(rotated);

  caller.role = 'editor';
  expect(await webhook()).toMatchObject({ status: 403 });
  caller.role = 'owner';
  setCofounderJobRunner({ ...runner, kind: 'local' });
  const message = 'Incoming events need the hosted service.';
  expect(await webhook()).toMatchObject({ status: 503, message });
});
