import { Hono } from 'hono';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { errorHandler } from '#server/api/errors.ts';
import type { WorkspaceContext } from '#server/auth/workspace.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { jsonBody, type ServerEnv } from '#server/http.ts';
import { decryptCredentials } from '#server/integration-credentials.ts';
import { type OutsideServices, startOutsideServices } from '../../../demo/outside-services.ts';
import { persistIntegrationLastError } from '../actions/executor-interface.ts';
import { addIntegration } from '../actions/store-integrations.ts';
import { registerCofounderRoutes } from './routes.ts';

const { client, clear } = await testDatabase();
let world: OutsideServices;

beforeAll(async () => {
  world = await startOutsideServices();
  for (const [name, value] of Object.entries(world.variables)) vi.stubEnv(name, value);
  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'secret');
  return () => vi.unstubAllEnvs();
});
afterAll(() => world.close());
beforeEach(clear);

const app = new Hono<ServerEnv>();
app.use(jsonBody(10_000));
registerCofounderRoutes(app, async (c, next) => {
  c.set('orvantaWebUser', { id: 'user', email: world.company.ownerEmail });
  c.set('workspace', { storeAppIds: null } as WorkspaceContext);
  await next();
});
app.onError(errorHandler);

async function call(method: string, path: string, body?: object) {
  const headers = { 'Content-Type': 'application/json' };
  const init = { method, headers, ...(body && { body: JSON.stringify(body) }) };
  const reply = await app.request(`/cofounder${path}`, init);
  return { status: reply.status, ...(await reply.json()) };
}
const save = (provider: string, body: object) => call('PUT', `/integrations/${provider}`, body);
const linear = (apiKey = world.linear.apiKey, teamId = 'eng') =>
  save('linear', { credentials: { apiKey }, integrationConfig: { teamId } });

async function stored(provider: string) {
  const { data } = await client
    .from('cofounder_integrations')
    .select('enabled, encrypted_credentials, config, last_error')
    .eq('provider', provider)
    .maybeSingle();
  return data && { ...data, credentials: decryptCredentials(data.encrypted_credentials) };
}
async function enabledIntegrations() {
  const { data } = await client.from('cofounder_preferences').select('enabled_integrations');
  return data[0]?.enabled_integrations ?? [];
}

test('each service is tried with what was pasted, and no reply shows a key', async () => {
  const { slack, notion, resend, telegram, webhooks, company } = world;
  const keys = {
    slack: { botToken: slack.botToken },
    notion: { token: notion.token },
    email: { apiKey: resend.apiKey },
    telegram: { botToken: telegram.botToken },
    webhook: { url: webhooks.url, secret: webhooks.secret },
  };
  const replies = await Promise.all([
    linear(),
    ...Object.entries(keys).map(([provider, credentials]) => save(provider, { credentials })),
  ]);
  expect(replies.map(({ status, error }) => [status, error])).toEqual(
    replies.map(() => [200, undefined]),
  );
  expect(resend.emails.map(({ to }) => to)).toEqual([[company.ownerEmail]]);
  const list = await call('GET', '/integrations');
  const enabled = list.data.integrations.filter((row: { enabled: boolean }) => row.enabled);
  const working = ['email', 'linear', 'notion', 'slack', 'webhook'];
  expect(enabled.map(({ provider }: { provider: string }) => provider)).toEqual(working);
  expect((await enabledIntegrations()).toSorted()).toEqual(working);
  const told = JSON.stringify([replies, list]);
  for (const key of Object.values(keys).flatMap((credentials) => Object.values(credentials))) {
    expect(told).not.toContain(key);
  }
});

test.each([
  ['fax', { credentials: { number: '1' } }, 400, /^provider must be one of: email, telegram/],
  ['slack', {}, 400, 'credentials are required when creating a slack integration'],
  ['slack', { credentials: { botToken: ' ' } }, 400, 'credentials.botToken is required for slack'],
  ['slack', { credentials: { botToken: 'xoxb-1' } }, 422, 'Slack refused the token: invalid_auth'],
  [
    'slack',
    {
      credentials: { botToken: 'xoxb-2222222222-lanternrow' },
      integrationConfig: { defaultChannel: '#nowhere' },
    },
    422,
    /^Your Slack app can't write to #nowhere/,
  ],
  ['notion', { credentials: { token: 'ntn_1' } }, 422, "Notion doesn't accept this key."],
  ['email', { credentials: { apiKey: 're_1' } }, 422, /key/i],
  ['telegram', { credentials: { botToken: '1:a' } }, 422, /^Telegram does not know this token/],
  ['webhook', { credentials: { url: 'hooks.example' } }, 422, /^This is no web address/],
])('%s with %j is refused', async (provider, body, status, message) => {
  const answer = await save(provider, body);
  expect(answer).toMatchObject({
    status,
    error: { message: typeof message === 'string' ? message : expect.stringMatching(message) },
  });
  expect(await stored(provider)).toBeNull();
});

test('a refused key or team changes nothing, and settings go without the key', async () => {
  await linear();
  expect(await linear('lin_api_old')).toMatchObject({ status: 422 });
  const noTeam = 'Linear has no team "OPS". Enter the letters before its issues\' numbers.';
  expect(await linear(undefined, 'OPS')).toMatchObject({ error: { message: noTeam } });

  const error = async () => (await call('GET', '/integrations')).data.integrations[0]?.last_error;
  expect(await error()).toBeNull();
  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'another');
  expect(await error()).toBe('Its keys are gone. Connect it again.');
  await save('linear', { integrationConfig: { teamId: 'MKT' }, enabled: false });
  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'secret');
  expect(await stored('linear')).toMatchObject({
    enabled: false,
    credentials: { apiKey: world.linear.apiKey },
    config: { teamId: 'MKT' },
  });
  expect(await enabledIntegrations()).toEqual([]);
});

test('a mended connection clears its error, its issue and those of its actions', async () => {
  const { ownerEmail } = world.company;
  const message = 'Linear: authentication failed — token may be expired or revoked.';
  await linear();
  const row = {
    owner_email: ownerEmail,
    app_id: '1',
    action_type: 'linear_issue',
    payload: { type: 'linear_issue', title: 'Fix the alarm', description: 'It rings twice.' },
    last_error: message,
  };
  await client.from('cofounder_actions').insert([
    { ...row, fingerprint: 'a', status: 'proposed' },
    { ...row, fingerprint: 'b', status: 'rejected' },
  ]);
  await persistIntegrationLastError(ownerEmail, 'linear', message);
  const issues = async () => (await call('GET', '/integration-health')).data.issues;
  expect(await issues()).toMatchObject([{ providerLabel: 'Linear', issueType: 'auth_revoked' }]);

  await linear();
  expect(await issues()).toEqual([]);
  const { data } = await client.from('cofounder_actions').select('status, last_error');
  expect(data).toEqual([
    { status: 'proposed', last_error: null },
    { status: 'proposed', last_error: null },
  ]);

  for (const [path, reply] of [
    ['snooze', { snoozed: true, days: 30 }],
    ['resolve', { resolved: true }],
  ] as const) {
    await persistIntegrationLastError(ownerEmail, 'linear', message);
    expect(await issues()).toHaveLength(1);
    expect((await call('POST', `/integration-health/linear/${path}`, {})).data).toEqual(reply);
    expect(await issues()).toEqual([]);
    await linear();
  }
  expect(await call('POST', '/integration-health/slack/snooze')).toMatchObject({ status: 404 });

  // Another team mends no key.
  await client
    .from('cofounder_integrations')
    .update({ encrypted_credentials: { apiKey: 'lin_api_old' }, last_error: message })
    .eq('provider', 'linear');
  const team = { integrationConfig: { teamId: 'MKT' } };
  expect(await save('linear', team)).toMatchObject({ status: 422 });
  expect(await issues()).toHaveLength(1);
  expect(await save('linear', { ...team, enabled: false })).toMatchObject({ status: 200 });
});

test('what is disconnected is gone, but for accounts that the settings keep', async () => {
  const { ownerEmail } = world.company;
  await linear();
  await addIntegration(ownerEmail, 'asc_write');
  await persistIntegrationLastError(ownerEmail, 'linear', 'Linear: token revoked');
  await call('GET', '/integration-health');
  await call('DELETE', '/integrations/linear');
  await call('DELETE', '/integrations/asc_write');
  expect(await stored('linear')).toBeNull();
  expect(await stored('asc_write')).toMatchObject({ enabled: false });
  expect(await enabledIntegrations()).toEqual([]);
  expect((await call('GET', '/integration-health')).data.issues).toEqual([]);
  await save('asc_write', { enabled: true });
  expect(await enabledIntegrations()).toEqual(['asc_write']);
});

test('a chat can be paired once there is a bot, and a database picked once it is shared', async () => {
  expect(await call('POST', '/integrations/telegram/start-link')).toMatchObject({ status: 503 });
  await save('telegram', { credentials: { botToken: world.telegram.botToken } });
  const { data } = await call('POST', '/integrations/telegram/start-link');
  expect(data).toMatchObject({
    url: expect.stringMatching(/\?start=[\w-]{32}$/),
    botUsername: world.telegram.botUsername,
  });

  expect(await call('GET', '/integrations/notion/databases')).toMatchObject({ status: 400 });
  await save('notion', { credentials: { token: world.notion.token } });
  const databases = await call('GET', '/integrations/notion/databases');
  expect(databases.data.databases[0]).toMatchObject({ title: expect.any(String) });
});
