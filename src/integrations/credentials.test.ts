import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { StoreAccount } from '#common/store-accounts.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { deleteVaultSecret, readVaultSecret, upsertVaultSecret } from '#server/secret-vault.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import {
  getAscCredentialStatus,
  getAscCredentialsFull,
  hasAscCredentialsRow,
} from './app-store-connect/credentials.ts';
import {
  getAppleAdsCredentialStatus,
  getAppleAdsCredentialsFull,
} from './apple-ads/access/credential-store.ts';
import {
  getGooglePlayCredentialStatus,
  getGooglePlayCredentialsFull,
  hasGooglePlayCredentials,
} from './google-play/credentials.ts';
import {
  getAllRevenueCatCredentialsFull,
  getRevenueCatCredentialStatus,
  getRevenueCatCredentialsFull,
} from './revenuecat/credentials.ts';

const { db, client, clear } = await testDatabase('hosted');
const ownerEmail = 'maya@lanternrow.example';
beforeEach(async () => {
  await clear();
  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'secret');
});
afterEach(() => {
  setStoreAccountSource(null);
  vi.unstubAllEnvs();
});

const KEYS = {
  app_store_connect: {
    issuerId: '57246542-96fe-1a63-e053-0824d011072a',
    keyId: 'KEY1',
    privateKey: 'asc-key',
    vendorNumber: '88',
  },
  google_play: {
    clientEmail: 'reports@lantern.example',
    privateKey: 'play-key',
    projectId: 'lantern',
    clientId: '12',
    reportsBucket: 'pubsite_prod_1',
  },
  apple_search_ads: {
    clientId: 'SEARCHADS.27478e71-3bb0',
    teamId: 'SEARCHADS.team',
    keyId: 'KEY2',
    orgId: '40669820',
    privateKey: 'ads-key',
  },
  revenuecat: { secretKey: 'sk_1', projectId: 'proj1', projectName: 'Tidewatch' },
  superwall: { secretKey: 'sw_1' },
};

type StoreProvider = keyof typeof KEYS;

const savedAt = '2026-05-01T08:00:00.000Z';

/** As the hosted service keeps them. */
async function saveInTables() {
  const { app_store_connect: asc, google_play: play, apple_search_ads: ads } = KEYS;
  const owner = { owner_email: ownerEmail };
  const secret = (name: string, value: string) => upsertVaultSecret(null, name, value);
  await client.from('asc_credentials').insert({
    ...owner,
    issuer_id: asc.issuerId,
    key_id: asc.keyId,
    vendor_number: asc.vendorNumber,
    private_key_secret_id: await secret('asc', asc.privateKey),
    sync_status: 'error',
    sync_error: 'refused',
  });
  await client.from('google_play_credentials').insert({
    ...owner,
    service_account_email: play.clientEmail,
    project_id: play.projectId,
    client_id: play.clientId,
    reports_bucket: play.reportsBucket,
    private_key_secret_id: await secret('play', play.privateKey),
    sales_sync_status: 'failed',
    sales_sync_error: 'refused',
  });
  await client.from('apple_ads_credentials').insert({
    ...owner,
    client_id: ads.clientId,
    team_id: ads.teamId,
    key_id: ads.keyId,
    org_id: ads.orgId,
    private_key_secret_id: await secret('ads', ads.privateKey),
    last_error: 'refused',
  });
  await client.from('revenuecat_credentials').insert({
    ...owner,
    auth_type: 'secret_key',
    project_id: 'proj1',
    project_name: 'Tidewatch',
    secret_key_secret_id: await secret('rc1', 'sk_1'),
    rc_sync_error: 'refused',
    additional_projects: [
      { projectId: 'proj2', projectName: 'Lumen', secretKeySecretId: await secret('rc2', 'sk_2') },
      { projectId: 'gone', secretKeySecretId: crypto.randomUUID() },
      { projectId: '', secretKeySecretId: 'x' },
    ],
  });
}

/** As the main process answers from the keychain. */
function saveInKeychain() {
  const capabilities: Record<StoreProvider, string> = {
    app_store_connect: 'analytics',
    google_play: 'reports',
    apple_search_ads: 'ads',
    revenuecat: 'revenue',
    superwall: '',
  };
  const accountsOf = (provider: StoreProvider) => {
    const sync = { status: 'error', startedAt: savedAt, message: 'refused', succeededAt: null };
    const state = { savedAt, syncs: [{ ...sync, capability: capabilities[provider] }] };
    const keys = provider === 'revenuecat' ? [KEYS.revenuecat, SECOND_PROJECT] : [KEYS[provider]];
    return keys.map((key) => ({ ...key, ...state })) as StoreAccount[];
  };
  setStoreAccountSource({
    storeAccounts: async ({ provider }) => accountsOf(provider as StoreProvider),
    storeConnections: async () =>
      (Object.keys(KEYS) as StoreProvider[]).map((provider) => ({ provider, savedAt })),
  });
}

const SECOND_PROJECT = { secretKey: 'sk_2', projectId: 'proj2', projectName: 'Lumen' };

test.each([
  ['the tables of the hosted service', saveInTables],
  ["the owner's keychain", saveInKeychain],
])('accounts from %s', async (_, save) => {
  expect(await getAscCredentialsFull(ownerEmail)).toBeNull();
  expect(await getRevenueCatCredentialStatus(ownerEmail)).toEqual({ connected: false });
  await save();
  expect(await getAscCredentialsFull(ownerEmail)).toEqual({
    ownerEmail,
    ...KEYS.app_store_connect,
  });
  expect(await getGooglePlayCredentialsFull(` ${ownerEmail} `)).toEqual({
    ownerEmail,
    defaultPackageName: null,
    ...KEYS.google_play,
  });
  expect(await getAppleAdsCredentialsFull(ownerEmail)).toEqual({
    ownerEmail,
    ...KEYS.apple_search_ads,
  });
  expect(await getAllRevenueCatCredentialsFull(ownerEmail)).toEqual([
    { ownerEmail, ...KEYS.revenuecat },
    { ownerEmail, ...SECOND_PROJECT },
  ]);
  expect(await getRevenueCatCredentialsFull(ownerEmail)).toMatchObject({ secretKey: 'sk_1' });

  const connected = true;
  const statuses = [
    await getAscCredentialStatus(ownerEmail),
    await getGooglePlayCredentialStatus(ownerEmail),
    await getAppleAdsCredentialStatus(ownerEmail),
    await getRevenueCatCredentialStatus(ownerEmail),
  ];
  expect(statuses).toMatchObject([
    {
      connected,
      hasVendorNumber: true,
      issuerId: '57246542...',
      syncStatus: 'error',
      syncError: 'refused',
    },
    {
      connected,
      serviceAccountEmail: 'report...@lantern.example',
      salesSyncStatus: 'failed',
      salesSyncError: 'refused',
    },
    { connected, clientId: 'SEARCHADS.27…', orgId: '40669820', lastError: 'refused' },
    { connected, authType: 'secret_key', projectName: 'Tidewatch', rcSyncError: 'refused' },
  ]);
  expect(JSON.stringify(statuses)).not.toMatch(/-key|sk_/);
  expect(await hasAscCredentialsRow(ownerEmail)).toBe(true);
  expect(await hasGooglePlayCredentials(ownerEmail)).toBe(true);
});

test("a keychain that doesn't answer is never taken for an account that isn't there", async () => {
  const silent = () => Promise.reject(new Error("Your keychain doesn't answer."));
  setStoreAccountSource({ storeAccounts: silent, storeConnections: silent });
  const reads = [
    getAscCredentialsFull,
    getAscCredentialStatus,
    hasAscCredentialsRow,
    getGooglePlayCredentialsFull,
    getGooglePlayCredentialStatus,
    hasGooglePlayCredentials,
    getAppleAdsCredentialsFull,
    getAppleAdsCredentialStatus,
    getAllRevenueCatCredentialsFull,
    getRevenueCatCredentialStatus,
  ];
  for (const read of reads) await expect(read(ownerEmail)).rejects.toThrow("doesn't answer");
});

test.each([
  { place: 'the hosted service, whose vault encrypts', isSealed: false },
  { place: "the owner's machine", isSealed: true },
])('a secret in the vault of $place', async ({ isSealed }) => {
  if (isSealed) saveInKeychain();
  const id = await upsertVaultSecret(null, 'meta', ' token-1 ');
  expect(await readVaultSecret(id)).toBe('token-1');
  expect(await upsertVaultSecret(id, 'meta', 'token-2')).toBe(id);
  expect(await readVaultSecret(id)).toBe('token-2');
  const { rows } = await db.query<{ value: string }>('select value from secret_vault.secrets');
  expect(rows[0]?.value.includes('token')).toBe(!isSealed);

  // A save that broke off before its row was written.
  const next = await upsertVaultSecret(null, 'meta', 'token-3');
  expect([next, await readVaultSecret(next)]).toEqual([id, 'token-3']);
  await deleteVaultSecret(next);
  expect(await readVaultSecret(next)).toBeNull();
  await expect(upsertVaultSecret(null, 'meta', ' ')).rejects.toThrow('Secret value is required');
});
