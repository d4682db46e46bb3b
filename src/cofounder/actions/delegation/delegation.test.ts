import type { HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { ActionOf } from '#common/action-schemas.ts';
import { fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { encryptCredentials } from '#server/integration-credentials.ts';
import { createCompany } from '../../../../demo/company.ts';
import { type CursorService, startCursor } from '../../../../demo/cursor.ts';
import { type GitHubService, startGitHub } from '../../../../demo/github.ts';
import { type DemoService, startService } from '../../../../demo/service.ts';
import { reviewAction } from '../action-review.ts';
import { testIntegrationCredentials } from '../connection-tests.ts';
import { normalizeGatewayBaseUrl } from '../executors/coding-agents/gateway.ts';
import { writeDelegationSection } from './briefing-section.ts';
import { pollDelegationRuns } from './polling.ts';

const { client, clear } = await testDatabase();
const ownerEmail = 'maya@lanternrow.example';
const hours = (count: number) => new Date(Date.now() - count * 3_600_000).toISOString();

let github: GitHubService;
let cursor: CursorService;
let gateway: DemoService;
/** What the gateways were sent. */
const calls: LooseRecord[] = [];
let hermesRun: LooseRecord | null = null;

beforeAll(async () => {
  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'secret');
  github = await startGitHub(createCompany({ days: 1 }));
  cursor = await startCursor(github.repositories);
  gateway = await startService(gateways(), (status) => ({ error: `Failed with ${status}` }));
  for (const { variables } of [github, cursor]) {
    for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
  }
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await Promise.all([github, cursor, gateway].map((service) => service.close()));
});
beforeEach(async () => {
  await clear();
  calls.length = 0;
  const log = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  return () => log.mockRestore();
});

/** Hermes, and OpenClaw with the settings that it has when it is new. */
function gateways() {
  const app = new Hono<{ Bindings: HttpBindings }>();
  app.get('/healthz', (c) => c.json({ ok: true, status: 'live' }));
  app.get('/moved/v1/models', (c) => c.redirect('/v1/models'));
  app.use(async (c, next) => {
    if (c.req.header('authorization') !== 'Bearer gate') return c.json({ error: 'No' }, 401);
    return next();
  });
  app.get('/v1/models', (c) => c.json({ data: [] }));
  app.post('/v1/runs', async (c) => {
    calls.push(fieldsOf(await c.req.json()));
    return c.json({ run_id: 'run_1', status: 'started' }, 202);
  });
  app.get('/v1/runs/run_1', (c) => (hermesRun ? c.json(hermesRun) : c.json({}, 404)));
  app.post('/hooks/agent', async (c) => {
    const call = fieldsOf(await c.req.json());
    if (!call.message) return c.json({ ok: false, error: 'message required' }, 400);
    if (call.sessionKey) return c.json({ ok: false, error: 'sessionKey is disabled' }, 400);
    calls.push(call);
    return c.json({ ok: true, runId: 'claw-1' });
  });
  return app;
}

const connect = (provider: string, credentials: LooseRecord, config: LooseRecord = {}) =>
  client.from('cofounder_integrations').upsert(
    {
      owner_email: ownerEmail,
      provider,
      encrypted_credentials: encryptCredentials(credentials),
      config,
    },
    { onConflict: 'owner_email,provider' },
  );

async function connectGithub() {
  const [tidewatch] = github.repositories;
  const appRepos = { 1: { owner: tidewatch?.owner, repo: tidewatch?.name } };
  await connect('github', { token: github.token }, { appRepos });
}

const task = (
  provider: 'cursor' | 'hermes' | 'openclaw',
  more: Partial<ActionOf<'engineering_delegate'>> = {},
): LooseRecord => ({
  type: 'engineering_delegate',
  provider,
  title: 'Widget für überall 🌊',
  brief: 'Make it larger.',
  ...more,
});

async function propose(payload: LooseRecord, row: object = {}): Promise<string> {
  const action = { app_id: '1', fingerprint: crypto.randomUUID(), payload, ...row };
  const { data } = await client
    .from('cofounder_actions')
    .insert({ owner_email: ownerEmail, action_type: 'engineering_delegate', ...action })
    .select('id')
    .single();
  return data.id;
}

async function approve(payload: LooseRecord) {
  const actionId = await propose(payload);
  const outcome = await reviewAction({ ownerEmail, actionId, decision: 'approved' });
  if (!outcome.ok) throw new Error(outcome.error);
  return { actionId, ...outcome.result };
}

const rowOf = async (id: string) =>
  (await client.from('cofounder_actions').select().eq('id', id).single()).data;

test('Cursor gets the task with the repository of the app, and is asked until it has finished', async () => {
  await connect('cursor', { apiKey: cursor.apiKey }, { defaultBranch: ' ', model: ' ' });
  const missing = await approve(task('cursor'));
  expect(missing.error).toMatch(/^Cursor: target repo is required/);

  await connectGithub();
  const { actionId, status } = await approve(task('cursor', { constraints: ['No new colour'] }));
  expect(status).toBe('applied');
  expect(await rowOf(actionId)).toMatchObject({
    run_status: 'queued',
    payload: { repo: 'lanternrow/tidewatch' },
  });
  const [agent] = cursor.agents;
  expect(agent).toMatchObject({ repository: 'lanternrow/tidewatch', startingRef: 'main' });
  expect(agent?.prompt).toContain(
    '`package.json` — stack: expo@^54.0.0, react-native@0.81.4 — IAP',
  );
  expect(agent?.prompt).toContain('- `react-native-purchases` — **use this');
  expect(agent?.prompt).toContain('`stores/ (settings-store.ts)`');
  expect(agent?.prompt).toMatch(/## Guardrails \(hard\)\n- No new colour\n- Explore/);

  const poll = () => pollDelegationRuns({ ownerEmail });
  expect(await poll()).toMatchObject([{ actionId, state: 'running', output: null }]);
  cursor.fail({ status: 503, times: 3 });
  expect(await poll()).toEqual([]);
  await poll();
  await poll();
  expect(await poll()).toEqual([]);
  // It ended between two briefings: the next one tells of it, and the one after that doesn't.
  const told = () => writeDelegationSection(ownerEmail, '1', crypto.randomUUID());
  expect(await told()).toMatch(
    /^\n\n## 🛠️ Engineering delegations\n- ✅ delivered: \*\*Widget für überall 🌊\*\* \(lanternrow\/tidewatch\) — cursor, https:\S+\/pull\/\d+$/,
  );
  // That one was stored before it asked how far the task is.
  const report = { briefingMarkdown: `All is well.${await told()}` };
  const earlier = { owner_email: ownerEmail, app_id: '1', created_at: hours(1), report };
  await client.from('cofounder_reports').insert(earlier);
  expect(await told()).toBe('');
  await client.from('cofounder_reports').insert({ ...earlier, created_at: hours(0), report: {} });
  expect(await told()).toBe('');
  const { run_status, run_output } = await rowOf(actionId);
  expect(run_status).toBe('completed');
  expect(run_output).toMatch(/pass\.\n\nPR: https:\/\/github\.com\/lanternrow\/tidewatch\/pull/);
});

test.each([
  ['a repository that it does not reach', { repo: 'else/app' }, {}, /No access.*\[repository_not_/],
  ['a branch that is not there', { repo: 'lanternrow/tidewatch' }, { defaultBranch: 'dev' }, /dev/],
  ['no repository at all', { repo: 'the app' }, {}, /^Cursor: invalid repo "the app"/],
])('Cursor with %s says so', async (_, more, config, message) => {
  await connect('cursor', { apiKey: cursor.apiKey }, config);
  const { status, error } = await approve(task('cursor', more));
  expect(status).toBe('approved');
  expect(error).toMatch(message);
});

test('Hermes starts a run and tells what came of it; one that it forgot has ended', async () => {
  await connect('hermes', { apiKey: 'gate' }, { baseUrl: gateway.address, deliver: 'slack' });
  const { actionId, externalId } = await approve(task('hermes', { repo: 'lanternrow/tidewatch' }));
  expect(externalId).toBe('run_1');
  expect(calls[0]?.instructions).toMatch(/\/root\/repos\/tidewatch:.*to slack\.$/);
  hermesRun = { status: 'paused' };
  expect(await pollDelegationRuns({ ownerEmail })).toMatchObject([{ state: 'unknown' }]);
  hermesRun = { status: 'running', output: 'x'.repeat(9000) };
  await pollDelegationRuns({ ownerEmail });
  hermesRun = null;
  expect(await pollDelegationRuns({ ownerEmail })).toMatchObject([{ state: 'completed' }]);
  expect((await rowOf(actionId)).run_output).toHaveLength(8000);
});

test('OpenClaw is woken although it takes no session from outside', async () => {
  await connect('openclaw', { token: 'gate' }, { baseUrl: gateway.address, deliver: ' ' });
  const { actionId, externalId } = await approve(task('openclaw'));
  expect(externalId).toBe('claw-1');
  expect(calls).toMatchObject([{ wakeMode: 'now', deliver: false }]);
  expect(calls[0]).not.toHaveProperty('channel');
  expect(await pollDelegationRuns({ ownerEmail })).toMatchObject([{ actionId, state: 'running' }]);
});

test.each([
  ['hermes', { apiKey: 'gate' }, '', null],
  ['hermes', { apiKey: 'old' }, '', /^Hermes doesn't accept this key/],
  ['hermes', { apiKey: 'gate' }, '/moved', /redirects/],
  ['openclaw', { token: 'gate' }, '', null],
  ['openclaw', { token: 'old' }, '', /^OpenClaw doesn't accept this key/],
  ['openclaw', { token: 'gate' }, '/ui', /health check failed/],
])('the connection test of %s with %j at "%s"', async (provider, credentials, path, message) => {
  const config = { baseUrl: `${gateway.address}${path}/` };
  const result = await testIntegrationCredentials(provider, { ownerEmail, credentials, config });
  if (message) expect(result).toEqual({ ok: false, error: expect.stringMatching(message) });
  else expect(result).toEqual({ ok: true, config: { baseUrl: gateway.address } });
});

test.each([
  ['agent.example.com/', 'https://agent.example.com'],
  ['https://agent.example.com:8642/base/?a=1', 'https://agent.example.com/base'],
  ['https://agent.example.com:9000', 'https://agent.example.com:9000'],
  ['https://a.trycloudflare.com:9000', 'https://a.trycloudflare.com'],
  ['http://127.0.0.1:8642', 'http://127.0.0.1:8642'],
  ['http://localhost:8642', 'http://localhost:8642'],
  ['ftp://agent.example.com', null],
  ['https://', null],
])('the gateway at %s is called at %s', (typed, expected) => {
  expect(normalizeGatewayBaseUrl(typed, 'hermes')).toBe(expected);
});

test.each<[string, number, object, RegExp | null]>([
  ['ten of today', 10, { run_status: 'failed' }, /limit reached \(10\/day\)/],
  [
    'three that can’t be asked',
    3,
    { run_status_checked_at: hours(23) },
    /still in flight \(3\/3\)/,
  ],
  ['three that were silent for a day', 3, { run_status_checked_at: hours(25) }, null],
  ['three that have ended', 3, { run_status: 'cancelled' }, null],
])('after %s', async (_, count, run, message) => {
  const applied = { status: 'applied', external_id: 'x', applied_at: new Date().toISOString() };
  for (let place = 0; place < count; place += 1) {
    await propose(task('openclaw'), { ...applied, run_status: 'running', ...run });
  }
  await connect('openclaw', { token: 'gate' }, { baseUrl: gateway.address });
  const { status, error } = await approve(task('openclaw'));
  if (message) expect(error).toMatch(message);
  else expect(status).toBe('applied');
});
