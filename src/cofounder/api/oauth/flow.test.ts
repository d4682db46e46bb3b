import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { fieldsOf } from '#common/loose-values.ts';
import { config } from '#server/config/config.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { decryptCredentials, encryptCredentials } from '#server/integration-credentials.ts';
import { type JobRunner, setCofounderJobRunner } from '#server/jobs.ts';
import { type OutsideServices, startOutsideServices } from '../../../../demo/outside-services.ts';
import { testApi } from '../test-api.ts';

const { client, clear } = await testDatabase();
const ownerEmail = 'maya@lanternrow.example';
const { call, open, caller } = testApi(ownerEmail);
let world: OutsideServices;

beforeAll(async () => {
  world = await startOutsideServices();
  for (const [name, value] of Object.entries(world.variables)) vi.stubEnv(name, value);
  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'secret');
  const { slack, linear, notion, github } = world;
  const { id: appId, ...app } = github.app;
  github.app.callbackUrl = 'https://api.example/v1/cofounder/oauth/github/callback';
  const { oauth } = config;
  Object.assign(oauth, {
    baseUrl: 'https://api.example/',
    returnToAllowlist: ['https://app.example'],
  });
  Object.assign(oauth.slack, slack.oauth);
  Object.assign(oauth.linear, linear.oauth);
  Object.assign(oauth.notion, notion.oauth);
  Object.assign(oauth.github, { appId, appSlug: 'launchmate', ...app });
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await world.close();
});
beforeEach(async () => {
  await clear();
  caller.role = 'owner';
});

const start = (provider: string, query = '') => call('GET', `/oauth/${provider}/start${query}`);

/** The owner presses this on the service's own page; answers where that leads, below the API's root. */
async function press(button: 'Allow' | 'Cancel', authorizeUrl: string): Promise<string> {
  const page = await (await fetch(authorizeUrl)).text();
  const link = new RegExp(`href="([^"]+)">${button}`).exec(page)?.[1] ?? '';
  expect(link).toMatch(/^https:\/\/api\.example\/v1\/cofounder\/oauth\//);
  return link.replaceAll('&amp;', '&').split('/cofounder')[1] ?? '';
}

/** Presses the button of the page to which the service sends the browser back. */
const confirm = (callback: string) => open(callback, 'POST');

async function stored(provider: string) {
  const { data } = await client
    .from('cofounder_integrations')
    .select()
    .eq('owner_email', ownerEmail)
    .eq('provider', provider)
    .single();
  const credentials = decryptCredentials(data.encrypted_credentials);
  return { ...data, credentials, config: fieldsOf(data.config) };
}

test.each([
  [
    'slack',
    'Linked as <code>Lantern Row</code>.',
    ['accessToken', 'botToken', 'botUserId', 'teamId'],
    [],
  ],
  [
    'linear',
    'Linked as <code>Lantern Row</code>.',
    ['accessToken', 'refreshToken', 'token'],
    ['teamId'],
  ],
  ['notion', 'Linked as <code>Lantern Row</code>.', ['accessToken', 'botId', 'token'], []],
  [
    'github',
    'Linked <code>lanternrow</code> organization. Approved by <code>mayaholm</code>.',
    ['accessToken', 'installationId'],
    ['githubInstallations'],
  ],
])(
  '%s is connected by signing in there, once for each start',
  async (provider, lead, keys, settings) => {
    const { authorizeUrl } = await start(provider, '?return_to=https://app.example/x');
    const callback = await press('Allow', authorizeUrl);
    // Whoever follows a stranger's link sees whose account it is, and has given nothing away yet.
    expect((await open(callback)).text).toMatch(/Connect \w+ to maya@lanternrow\.example\?/);
    expect((await client.from('cofounder_integrations').select()).data).toEqual([]);
    const page = await confirm(callback);
    expect(page.text).toContain(lead);
    expect(page.text).toContain('href="https://app.example/x"');

    const row = await stored(provider);
    expect(row).toMatchObject({
      enabled: true,
      auth_method: 'oauth',
      oauth_account_label: expect.any(String),
    });
    expect(Object.keys(row.credentials).sort()).toEqual(keys);
    expect(Object.keys(row.config)).toEqual(expect.arrayContaining(settings));
    const { data } = await client
      .from('cofounder_preferences')
      .select('enabled_integrations')
      .single();
    expect(data.enabled_integrations).toEqual([provider]);
    expect((await open(callback)).text).toContain('Unknown or expired state');
  },
);

test('another account is picked at GitHub first, and the sign-in follows', async () => {
  const { authorizeUrl } = await start('github', '?another=true');
  const picked = await fetch(authorizeUrl, { redirect: 'manual' });
  const callback = picked.headers.get('location')?.split('/cofounder')[1] ?? '';
  const { status, location } = await open(callback);
  expect(status).toBe(302);
  expect((await confirm(await press('Allow', location ?? ''))).text).toContain('GitHub connected');
});

test('connecting again keeps what the owner has chosen', async () => {
  await client.from('cofounder_integrations').insert({
    owner_email: ownerEmail,
    provider: 'slack',
    enabled: false,
    last_error: 'token_revoked',
    encrypted_credentials: encryptCredentials({
      webhookUrl: 'https://hooks.example',
      botToken: 'old',
    }),
    config: { defaultChannel: '#launchmate' },
  });
  await confirm(await press('Allow', (await start('slack')).authorizeUrl));
  expect(await stored('slack')).toMatchObject({
    enabled: true,
    last_error: null,
    credentials: { webhookUrl: 'https://hooks.example', botToken: world.slack.botToken },
    config: { defaultChannel: '#launchmate' },
  });
});

test.each([
  ['linear', { teamId: 'MKT' }],
  ['github', { appRepos: { 7: { owner: 'lanternrow', repo: 'tidewater' } } }],
])('whoever signed in at %s changes its settings without a key', async (provider, settings) => {
  const connect = async () => confirm(await press('Allow', (await start(provider)).authorizeUrl));
  await connect();
  const broken = { last_error: 'It failed.' };
  await client.from('cofounder_integrations').update(broken).eq('owner_email', ownerEmail);
  await call('PUT', `/integrations/${provider}`, { integrationConfig: settings });
  expect(await stored(provider)).toMatchObject({ last_error: null, config: settings });
  await connect();
  expect((await stored(provider)).config).toMatchObject(settings);
});

test('whoever declines, comes too late or with a wrong code connects nothing', async () => {
  const declined = await open(await press('Cancel', (await start('slack')).authorizeUrl));
  expect(declined.status).toBe(400);
  expect(declined.text).toMatch(/Slack declined.*The user denied the request\..*access_denied/s);

  const callback = await press('Allow', (await start('linear')).authorizeUrl);
  const wrong = await confirm(callback.replace('linear-code', 'guessed'));
  expect(wrong).toMatchObject({ status: 502, text: expect.stringContaining('invalid_grant') });
  expect((await open(callback.replace(/code=[^&]*/, ''))).text).toContain(
    'Missing authorization code',
  );
  await client
    .from('cofounder_oauth_states')
    .update({ expires_at: new Date(Date.now() - 60_000).toISOString() })
    .eq('provider', 'linear');
  expect((await open(callback)).text).toContain('OAuth state expired');
  expect((await open(callback)).text).toContain('Unknown or expired state');
  expect((await open('/oauth/<b>/callback?state=x')).text).not.toContain('<b>');
  const { data } = await client.from('cofounder_integrations').select();
  expect(data).toEqual([]);
});

test('a flow starts for admins, where the service has an app and a lasting address', async () => {
  expect(await start('resend')).toMatchObject({ status: 400, code: 'INVALID_PROVIDER' });
  expect(await start('slack', '?return_to=https://evil.example')).toMatchObject({
    code: 'OAUTH_START_FAILED',
    message: 'return_to is not on the allowlist',
  });
  caller.role = 'viewer';
  expect(await start('slack')).toMatchObject({ status: 403, code: 'WORKSPACE_ROLE_REQUIRED' });
  setCofounderJobRunner({ kind: 'local' } as JobRunner);
  expect(await start('slack')).toMatchObject({ status: 503, code: 'OAUTH_NOT_CONFIGURED' });
  setCofounderJobRunner(null);
});
