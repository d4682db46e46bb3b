import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { StoreConnection } from '#common/store-accounts.ts';
import { config } from '#server/config/config.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { ensureStoreIntegrations } from './store-integrations.ts';

const { client, clear } = await testDatabase();
const ownerEmail = 'maya@lanternrow.example';

let connections: StoreConnection[];
beforeEach(async () => {
  await clear();
  connections = [];
  setStoreAccountSource({
    storeAccounts: () => Promise.reject(new Error('No key is needed.')),
    storeConnections: async () => connections,
  });
});
afterEach(() => setStoreAccountSource(null));

const HOUR = 3_600_000;
const save = (provider: StoreConnection['provider'], hours = 0) => {
  const savedAt = new Date(Date.now() + hours * HOUR).toISOString();
  connections = [
    ...connections.filter((each) => each.provider !== provider),
    { provider, savedAt },
  ];
};

async function stored() {
  const { data: rows } = await client
    .from('cofounder_integrations')
    .select('provider, enabled, last_error, config')
    .order('provider');
  const { data: preferences } = await client
    .from('cofounder_preferences')
    .select('enabled_integrations, schedule_crons');
  return { rows, preferences };
}

const integration = (provider: string) => ({
  provider,
  enabled: true,
  last_error: null,
  config: {},
});

test('integrations come and go with the saved accounts, and stay as the owner set them', async () => {
  await ensureStoreIntegrations(ownerEmail);
  expect(await stored()).toEqual({ rows: [], preferences: [] });

  save('app_store_connect');
  save('apple_search_ads');
  await Promise.all([ensureStoreIntegrations(ownerEmail), ensureStoreIntegrations(ownerEmail)]);
  const { rows, preferences } = await stored();
  expect(rows).toEqual([integration('apple_search_ads'), integration('asc_write')]);
  expect(preferences[0]?.enabled_integrations?.toSorted()).toEqual([
    'apple_search_ads',
    'asc_write',
  ]);
  // A first row with nothing else in it has a daily brief.
  expect(preferences[0]?.schedule_crons).toEqual(['0 8 * * *']);

  const choice = { enabled: false, config: { budget: 5 } };
  await client.from('cofounder_integrations').update(choice).eq('provider', 'asc_write');
  connections = connections.filter(({ provider }) => provider !== 'apple_search_ads');
  await ensureStoreIntegrations(ownerEmail);
  expect(await stored()).toMatchObject({
    rows: [{ ...integration('asc_write'), ...choice }],
    preferences: [{ enabled_integrations: ['asc_write'] }],
  });
});

test.each([
  { saved: 'before the error', hours: -1, last_error: 'revoked' },
  { saved: 'since', hours: 1, last_error: null },
])('a key saved $saved leaves the error $last_error', async ({ hours, last_error }) => {
  save('google_play');
  await ensureStoreIntegrations(ownerEmail);
  await client
    .from('cofounder_integrations')
    .update({ last_error: 'revoked' })
    .eq('provider', 'google_play_write');
  await client.from('cofounder_actions').insert({
    owner_email: ownerEmail,
    fingerprint: '1',
    action_type: 'google_play_metadata_update',
    payload: {},
    status: 'proposed',
    last_error: 'revoked',
  });
  save('google_play', hours);
  await ensureStoreIntegrations(ownerEmail);
  expect((await stored()).rows).toMatchObject([{ last_error }]);
  const { data: actions } = await client.from('cofounder_actions').select('last_error');
  expect(actions).toEqual([{ last_error }]);
});

test('a service with a mail account reaches its owners, until they switch that off', async () => {
  const settings = { ...config.email, provider: '', resendApiKey: 're_1' };
  const service = vi.spyOn(config, 'email', 'get').mockReturnValue(settings);
  await ensureStoreIntegrations(ownerEmail);
  expect((await stored()).rows).toEqual([integration('email')]);
  await client.from('cofounder_integrations').update({ enabled: false }).eq('provider', 'email');
  await ensureStoreIntegrations(ownerEmail);
  expect((await stored()).rows).toMatchObject([{ enabled: false }]);
  service.mockRestore();
});

test('while the accounts are unknown, everything stays', async () => {
  save('app_store_connect');
  await ensureStoreIntegrations(ownerEmail);
  const before = await stored();
  setStoreAccountSource({
    storeAccounts: async () => [],
    storeConnections: () => Promise.reject(new Error('Sign in again.')),
  });
  await expect(ensureStoreIntegrations(ownerEmail)).rejects.toThrow('Sign in again.');
  expect(await stored()).toEqual(before);
});
