import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import type { HostedService } from '#bridge/hosted-service.ts';
import type { MainProcessQuestions } from '#common/main-process-questions.ts';
import { answerQuestions, questionsOver } from '#node/process-questions.ts';
import { startAppStoreConnect } from '../../../demo/app-store-connect.ts';
import { createCompany } from '../../../demo/company.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'store-accounts-'));
vi.stubEnv('HOME', folder);
vi.stubEnv('ORVANTA_USER_DATA', folder);
vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '');
const store = await startAppStoreConnect(createCompany({ days: 2 }));
for (const [name, value] of Object.entries(store.variables)) vi.stubEnv(name, value);
afterAll(async () => {
  await store.close();
  rmSync(folder, { recursive: true, force: true });
});

const { openDesktopDatabase } = await import('#main/databases/desktop-database.ts');
const { recordRevenueCatKeyProjects, revenueCatKeyId, writeRevenueCatKeys } = await import(
  '#main/datasets/revenuecat/keys.ts'
);
const { saveProviderSecret } = await import('#main/connections/connections.ts');
const { createStoreAccounts } = await import('./store-accounts.ts');

const { issuerId, keyId } = store.credentials;
const privateKey = store.credentials.privateKey.trim();
const ownerEmail = 'maya@lanternrow.example';
const claims = Buffer.from(JSON.stringify({ sub: 'u', email: ownerEmail })).toString('base64url');
const session = JSON.stringify({ access_token: `head.${claims}.signature` });

const database = openDesktopDatabase(path.join(folder, 'orvanta.db'));
const answers = createStoreAccounts({
  database,
  authStorage: { authStorageGet: async () => session, authStorageSet: async () => undefined },
  hostedService: { databaseUrl: 'http://database.test' } as HostedService,
  adAccounts: null,
});

/** Both ends of a channel between two processes. */
function askedOver(): ReturnType<typeof questionsOver<MainProcessQuestions>> {
  const listeners: Record<'asker' | 'answerer', ((message: { type?: unknown }) => void)[]> = {
    asker: [],
    answerer: [],
  };
  const end = (own: 'asker' | 'answerer', other: 'asker' | 'answerer') => ({
    send: (message: { type: string }) => {
      for (const listener of listeners[other]) listener(structuredClone(message));
    },
    onMessage: (listener: (message: { type?: unknown }) => void) => {
      listeners[own].push(listener);
    },
  });
  answerQuestions(end('answerer', 'asker'), answers as MainProcessQuestions);
  return questionsOver(end('asker', 'answerer'));
}
const ask = askedOver();

test('another process gets the saved accounts, for the signed-in owner alone', async () => {
  const question = { provider: 'app_store_connect', ownerEmail } as const;
  expect(await ask('storeAccounts', question)).toEqual([]);
  const metadata = { issuerId, keyId, vendorNumber: '88' };
  await saveProviderSecret(database, {
    provider: 'app_store_connect',
    secretKind: 'private_key',
    value: privateKey,
    metadata,
  });
  const run = { provider: 'app_store_connect', capability: 'analytics', rowsImported: 0 };
  database.recordSyncRun({ ...run, status: 'success', message: null, finishedAt: '2026-05-01' });
  database.recordSyncRun({ ...run, status: 'error', message: 'refused' });

  const savedAt = expect.stringMatching(/^\d{4}-/);
  expect(await ask('storeAccounts', question)).toEqual([
    {
      ...metadata,
      privateKey,
      savedAt,
      syncs: [
        {
          capability: 'analytics',
          status: 'error',
          startedAt: expect.any(String),
          message: 'refused',
          succeededAt: '2026-05-01',
        },
      ],
    },
  ]);
  const { provider } = question;
  expect(await ask('storeConnections', { ownerEmail })).toEqual([{ provider, savedAt }]);

  const stranger = 'eve@example.com';
  await expect(ask('storeAccounts', { provider, ownerEmail: stranger })).rejects.toThrow(stranger);
  await expect(ask('storeConnections', { ownerEmail: stranger })).rejects.toThrow(stranger);
  await expect(ask('toString' as 'storeAccounts', question)).rejects.toThrow('Nobody answers');
});

test('RevenueCat has an account for each project, also for a key that was never checked', async () => {
  const provider = 'revenuecat';
  database.markSecretSaved({ provider, secretKind: 'secret_key' }, 'service', 'account');
  await writeRevenueCatKeys(['sk_new', 'sk_two', 'sk_again']);
  const projects = { sk_two: ['b', 'a'], sk_again: ['a', 'c'] };
  for (const [key, ids] of Object.entries(projects)) {
    const keyId = revenueCatKeyId(key);
    const reached = ids.map((id) => ({ id, name: id.toUpperCase() }));
    recordRevenueCatKeyProjects(keyId, { keyId, projects: reached });
  }
  const accounts = await ask('storeAccounts', { provider, ownerEmail });
  expect(accounts.map((account) => Object.values(account).slice(0, 3))).toEqual([
    ['sk_new', null, null],
    ['sk_two', 'a', 'A'],
    ['sk_two', 'b', 'B'],
    ['sk_again', 'c', 'C'],
  ]);
});

test('a token that the hosted service keeps is no missing connection', async () => {
  const question = { provider: 'meta_ads', ownerEmail } as const;
  expect(await ask('storeAccounts', question)).toEqual([]);
  database.markOAuthConnected('meta_ads');
  await expect(ask('storeAccounts', question)).rejects.toThrow('in your Orvanta account');
  database.clearOAuthConnection('meta_ads');
});

test("a key that the keychain doesn't give is still a saved one", async () => {
  rmSync(path.join(folder, 'secrets.json'));
  for (const provider of ['app_store_connect', 'revenuecat'] as const) {
    await expect(ask('storeAccounts', { provider, ownerEmail })).rejects.toThrow(
      "key is saved, but your keychain doesn't answer",
    );
  }
  expect(await ask('storeConnections', { ownerEmail })).toHaveLength(2);
});
