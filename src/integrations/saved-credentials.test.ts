import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { config } from '#server/config/config.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { startAppleAds } from '../../demo/apple-ads.ts';
import { createCompany } from '../../demo/company.ts';
import { startGooglePlay } from '../../demo/google-play.ts';
import { startRevenueCat } from '../../demo/revenuecat.ts';
import {
  deleteAscCredentials,
  getAscCredentialsFull,
  saveAscCredentials,
} from './app-store-connect/credentials.ts';
import {
  deleteAppleAdsCredentials,
  getAppleAdsCredentialsFull,
  saveAppleAdsCredentials,
} from './apple-ads/access/credential-store.ts';
import {
  deleteGooglePlayCredentials,
  getGooglePlayCredentialsFull,
  saveGooglePlayCredentials,
} from './google-play/credentials.ts';
import {
  deleteRevenueCatCredentials,
  getAllRevenueCatCredentialsFull,
  getRevenueCatCredentialStatus,
  getRevenueCatCredentialsFull,
  saveRevenueCatCredentials,
} from './revenuecat/credentials.ts';
import {
  consumeRevenueCatOAuthState,
  createRevenueCatOAuthState,
  exchangeRevenueCatCode,
  saveRevenueCatOAuthConnection,
} from './revenuecat/oauth.ts';

const { db, client, clear } = await testDatabase('hosted');
const company = createCompany({ days: 5 });
const ads = await startAppleAds(company);
const google = await startGooglePlay(company);
const revenueCat = await startRevenueCat(company, 5);
const services = [ads, google, revenueCat];
for (const { variables } of services) {
  for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
}
const { id: clientId, secret: clientSecret, code } = revenueCat.app;
Object.assign(config.oauth.revenuecat, { clientId, clientSecret });
afterAll(() => Promise.all(services.map((service) => service.close())));
beforeEach(async () => {
  await clear();
  for (const service of services) service.recover();
});

const owner = company.ownerEmail;
const ownerEmail = ` ${owner.toUpperCase()} `;
const [first, second] = revenueCat.projects.map(({ id, secretKey }) => ({ id, secretKey }));
if (!first || !second) throw new Error('The company needs two apps.');

const ASC_KEY = { issuerId: 'issuer', keyId: 'KEY', privateKey: 'asc-key', vendorNumber: '88' };

const secrets = async () =>
  (await db.query<{ id: string }>('select id from secret_vault.secrets order by id')).rows;

test.each([
  {
    store: 'App Store Connect',
    save: () => saveAscCredentials({ ...ASC_KEY, ownerEmail }),
    read: getAscCredentialsFull,
    saved: ASC_KEY,
    remove: deleteAscCredentials,
  },
  {
    store: 'Google Play',
    save: () =>
      saveGooglePlayCredentials({
        ...{ ownerEmail, serviceAccountJson: google.serviceAccountJson },
        ...{ reportsBucket: `gs://${google.reportsBucket}/stats`, defaultPackageName: ' ' },
      }),
    read: getGooglePlayCredentialsFull,
    saved: { reportsBucket: google.reportsBucket, defaultPackageName: null },
    remove: deleteGooglePlayCredentials,
  },
  {
    store: 'Apple Ads',
    save: () => saveAppleAdsCredentials({ ...ads.credentials, ownerEmail, orgId: '' }),
    read: getAppleAdsCredentialsFull,
    saved: { orgId: ads.credentials.orgId },
    remove: deleteAppleAdsCredentials,
  },
  {
    store: 'RevenueCat',
    save: () => saveRevenueCatCredentials({ ownerEmail, secretKey: ` ${first.secretKey} ` }),
    read: getRevenueCatCredentialsFull,
    saved: { secretKey: first.secretKey, projectId: first.id },
    remove: deleteRevenueCatCredentials,
  },
])('$store: a key is saved, replaced in its place and removed', async (store) => {
  // Twice at the same moment, as by a double click.
  await Promise.all([store.save(), store.save()]);
  expect(await store.read(owner)).toMatchObject(store.saved);
  const places = await secrets();
  await store.save();
  expect(await secrets()).toEqual(places);
  const { data: streams } = await client.from('integration_sync_health').select();
  expect(streams.every((stream) => stream.needs_full_resync)).toBe(true);
  // RevenueCat is asked when its figures are wanted: nothing of it is synced.
  expect(streams.length > 0).toBe(store.store !== 'RevenueCat');

  const none = async () => [];
  setStoreAccountSource({ storeAccounts: none, storeConnections: none });
  await expect(store.save()).rejects.toThrow('in the settings');
  await expect(store.remove(owner)).rejects.toThrow('in the settings');
  setStoreAccountSource(null);
  await store.remove(owner);
  expect([await store.read(owner), await secrets()]).toEqual([null, []]);
});

test('a key that is refused leaves the saved one in place', async () => {
  await saveRevenueCatCredentials({ ownerEmail, secretKey: first.secretKey });
  const wrong = saveRevenueCatCredentials({ ownerEmail, secretKey: 'sk_wrong' });
  await expect(wrong).rejects.toThrow('Invalid RevenueCat secret key');
  expect(await getRevenueCatCredentialsFull(owner)).toMatchObject({ secretKey: first.secretKey });
  const settings = saveGooglePlayCredentials({ ownerEmail, reportsBucket: 'pubsite' });
  await expect(settings).rejects.toThrow('is required');
});

test('further projects of RevenueCat stand beside the first', async () => {
  const add = ({ secretKey }: { secretKey: string }) =>
    saveRevenueCatCredentials({ ownerEmail, secretKey, additional: true });
  for (const project of [first, second, first, second]) await add(project);
  expect(await getAllRevenueCatCredentialsFull(owner)).toMatchObject([
    { projectId: first.id, secretKey: first.secretKey },
    { projectId: second.id, secretKey: second.secretKey },
  ]);
  expect(await secrets()).toHaveLength(2);

  await client.from('revenuecat_credentials').update({ project_id: 'of_before' });
  await Promise.all([add(first), add(second)]);
  const projects = await getAllRevenueCatCredentialsFull(owner);
  const ids = ['of_before', first.id, second.id];
  expect(projects.map(({ projectId }) => projectId).sort()).toEqual(ids.sort());
});

test('who signs in at RevenueCat stays signed in', async () => {
  const redirectUri = 'https://orvanta.example/callback';
  const { state } = await createRevenueCatOAuthState({ ownerEmail, redirectUri });
  expect(await consumeRevenueCatOAuthState(state)).toMatchObject({ owner_email: owner });
  expect(await consumeRevenueCatOAuthState(state)).toBeNull();
  const tokens = await exchangeRevenueCatCode(code, redirectUri);
  await saveRevenueCatOAuthConnection({ ownerEmail, tokens });
  const read = async () => (await getRevenueCatCredentialsFull(owner))?.secretKey;
  expect(await read()).toBe(tokens.accessToken);

  const missing = async () => {
    const status = await getRevenueCatCredentialStatus(owner);
    return status.connected && status.missingScopes;
  };
  expect(await missing()).toEqual([]);
  const [refused, ...granted] = config.oauth.revenuecat.scopes.split(' ');
  await client.from('revenuecat_credentials').update({ oauth_scopes: granted.join(' ') });
  expect(await missing()).toEqual([refused]);

  const expireIn = (minutes: number) =>
    client
      .from('revenuecat_credentials')
      .update({ oauth_token_expires_at: new Date(Date.now() + minutes * 60_000).toISOString() })
      .eq('owner_email', owner);
  const lapse = () => expireIn(0);
  await lapse();
  revenueCat.requests.length = 0;
  const [one, other] = await Promise.all([read(), read()]);
  expect(one).toBe(other);
  expect(one).not.toBe(tokens.accessToken);
  expect(revenueCat.requests).toEqual(['POST /oauth2/token']);

  // Another process was faster, and stores its answer a moment later.
  await lapse();
  const refuse = () =>
    revenueCat.fail({ on: '/oauth2/token', status: 400, body: '{"error":"invalid_grant"}' });
  refuse();
  const slower = read();
  await expect.poll(() => revenueCat.requests.length).toBe(2);
  await expireIn(60);
  expect(await slower).toBe(one);

  // RevenueCat has forgotten the session.
  await lapse();
  refuse();
  await expect(read()).rejects.toThrow('session expired');
  const { data } = await client.from('revenuecat_credentials').select('last_error').single();
  expect(data.last_error).toContain('Reconnect');
});
