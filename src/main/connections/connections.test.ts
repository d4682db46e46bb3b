import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import {
  CREDENTIALS_ACCOUNT,
  CREDENTIALS_SERVICE,
  getCredentials,
} from '#main/databases/connector-store.ts';
import { openDesktopDatabase } from '#main/databases/desktop-database.ts';
import { repairConnectorCredentials } from '#main/secrets/connector-credentials.ts';
import { deleteSecret, readSecret, saveSecret } from '#main/secrets/provider-secrets.ts';
import { takeNotices } from '#node/notices.ts';
import { writeKeychain } from '#shell/keychain.ts';
import { startAppStoreConnect } from '../../../demo/app-store-connect.ts';
import { startAppleAds } from '../../../demo/apple-ads.ts';
import { createCompany } from '../../../demo/company.ts';
import { startGooglePlay } from '../../../demo/google-play.ts';
import { getConnectionForm, removeProviderSecret, saveProviderSecret } from './connections.ts';
import { relistConnections } from './lost-connections.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'secrets-'));
const company = createCompany({ days: 2 });
const apple = await startAppleAds(company);
const store = await startAppStoreConnect(company);
const google = await startGooglePlay(company);
const services = [apple, store, google];
const { issuerId, keyId } = store.credentials;
const privateKey = store.credentials.privateKey.trim();

beforeAll(async () => {
  for (const { variables } of services) {
    for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
  }
  vi.stubEnv('ORVANTA_USER_DATA', folder);
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '');
});

afterAll(() => Promise.all(services.map((service) => service.close())));

const database = () => openDesktopDatabase(path.join(folder, 'orvanta.db'));
const appStore = { provider: 'app_store_connect', secretKind: 'private_key' };
const googlePlay = { provider: 'google_play', secretKind: 'service_account_json' };
const clientEmail = JSON.parse(google.serviceAccountJson).client_email;

test.runIf(process.platform === 'linux')(
  'a provider from its first key to its removal',
  async () => {
    const db = database();
    await expect(saveProviderSecret(db, { ...appStore, value: ' ' })).rejects.toThrow(
      'Secret value is required',
    );
    const metadata = { issuerId, keyId, vendorNumber: '' };
    for (const lacking of [undefined, { ...metadata, issuerId: '' }, { ...metadata, keyId: ' ' }]) {
      await expect(
        saveProviderSecret(db, { ...appStore, value: privateKey, metadata: lacking }),
      ).rejects.toThrow('App Store Connect requires Issuer ID');
    }
    expect((await getCredentials())?.appStoreConnect).toBeUndefined();
    expect(db.hasConnectedCredential('app_store_connect')).toBe(false);

    const first = { ...appStore, value: privateKey, metadata };
    await saveProviderSecret(db, first);
    await saveProviderSecret(db, { ...first, value: '', accountLabel: 'My team' });
    expect(await getCredentials()).toMatchObject({
      appStoreConnect: { issuerId, keyId, privateKey },
    });
    await expect(saveProviderSecret(db, { ...appStore, value: 'not a key' })).rejects.toThrow(
      'The App Store Connect private key cannot be read.',
    );
    const ofOthers = { ...metadata, keyId: 'OTHER' };
    await expect(
      saveProviderSecret(db, { ...appStore, value: privateKey, metadata: ofOthers }),
    ).rejects.toThrow('Apple refuses this key.');
    expect(await readSecret('app_store_connect', 'private_key')).toBe(privateKey);
    expect(await readSecret('app_store_connect', 'key_id')).toBe(keyId);

    const form = await getConnectionForm(db, 'app_store_connect');
    expect(form).toMatchObject({ hasSecret: true, issuerId, vendorNumber: '' });
    expect(privateKey).not.toContain(form.keyPreview);

    const everythingStored = ['orvanta.db', 'orvanta.db-wal', 'secrets.json']
      .map((file) => readFileSync(path.join(folder, file), 'latin1'))
      .join();
    expect(everythingStored).not.toContain(privateKey.split('\n')[1]);

    await removeProviderSecret(db, 'app_store_connect', 'private_key');
    expect(await getConnectionForm(db, 'app_store_connect')).toMatchObject({
      hasSecret: false,
      keyPreview: null,
    });
    expect((await getCredentials())?.appStoreConnect).toBeUndefined();
    expect(db.hasConnectedCredential('app_store_connect')).toBe(false);
    db.close();
  },
);

test.each([
  ['{"private_key":', 'Google Play credential must be valid JSON.'],
  ['{"client_email":"a@b.c"}', 'Google Play JSON must include client_email and private_key.'],
])('the service account %s is refused and not stored', async (value, message) => {
  const db = database();
  await expect(saveProviderSecret(db, { ...googlePlay, value })).rejects.toThrow(message);
  expect(await readSecret('google_play', 'service_account_json')).toBeNull();
  db.close();
});

test('saves at the same time keep each other, and a damaged record is made anew', async () => {
  const db = database();
  const { privateKey: appleKey, ...ids } = apple.credentials;
  await Promise.all([
    saveProviderSecret(db, {
      ...googlePlay,
      value: google.serviceAccountJson,
      metadata: { reportsBucket: 'gs://pubsite_prod_1/stats' },
    }),
    saveProviderSecret(db, {
      provider: 'apple_search_ads',
      secretKind: 'private_key',
      value: appleKey,
      metadata: ids,
    }),
  ]);
  const whole = {
    googlePlay: { clientEmail, reportsBucket: 'pubsite_prod_1' },
    appleSearchAds: { ...ids, privateKey: appleKey.trim() },
  };
  expect(await getCredentials()).toMatchObject(whole);

  const ofOthers = { provider: 'apple_search_ads', secretKind: 'private_key', value: appleKey };
  await expect(
    saveProviderSecret(db, { ...ofOthers, metadata: { ...ids, orgId: '77' } }),
  ).rejects.toThrow('cannot access the ad account 77');

  await writeKeychain(CREDENTIALS_SERVICE, CREDENTIALS_ACCOUNT, 'damaged');
  takeNotices();
  await repairConnectorCredentials();
  expect(await getCredentials()).toMatchObject(whole);
  expect(takeNotices()).toHaveLength(1);

  expect((await getConnectionForm(db, 'google_play')).reportsBucket).toBe('pubsite_prod_1');
  await saveProviderSecret(db, { ...googlePlay, value: '', metadata: { reportsBucket: '' } });
  expect((await getConnectionForm(db, 'google_play')).reportsBucket).toBe('');
  expect((await getCredentials())?.googlePlay).not.toHaveProperty('reportsBucket');
  db.close();
});

test('connections without their list are listed again, and those without their key are told', async () => {
  await saveSecret('elevenlabs', 'api_key', 'a key for voices');
  const db = openDesktopDatabase(path.join(folder, 'another.db'));
  takeNotices();
  await relistConnections(db);
  const connected = db.listConnections().filter(({ status }) => status === 'connected');
  expect(connected.map(({ provider }) => provider)).toEqual([
    'apple_search_ads',
    'elevenlabs',
    'google_play',
  ]);
  expect(await getConnectionForm(db, 'google_play')).toMatchObject({
    hasSecret: true,
    clientEmail,
  });
  await relistConnections(db);
  expect(takeNotices()).toEqual([expect.stringMatching(/listed again.*Google Play.*Apple/)]);

  await deleteSecret('elevenlabs', 'api_key');
  await relistConnections(db);
  expect(db.hasConnectedCredential('elevenlabs')).toBe(false);
  expect(takeNotices()).toEqual([expect.stringMatching(/no keys for ElevenLabs:/)]);
  db.close();
});
