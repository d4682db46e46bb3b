import { generateKeyPairSync } from 'node:crypto';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { type AppleAdsService, startAppleAds } from '../../../../demo/apple-ads.ts';
import { createCompany } from '../../../../demo/company.ts';
import {
  resolveAppleSearchAdsCredentials,
  verifyAppleSearchAdsCredentials,
} from './credentials.ts';
import { parsePlatformError } from './error.ts';
import { platformFetch, retryAfterSeconds, unwrapRows } from './platform.ts';
import { forgetAccessToken } from './token.ts';

let apple: AppleAdsService;

beforeAll(async () => {
  apple = await startAppleAds(createCompany({ days: 10 }));
  for (const [name, value] of Object.entries(apple.variables)) vi.stubEnv(name, value);
});
afterEach(() => {
  apple.recover();
  apple.requests.length = 0;
  vi.useRealTimers();
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await apple.close();
});

const campaigns = {
  method: 'POST',
  isRead: true,
  body: { pagination: { offset: 0, pageSize: 1 } },
};
const listCampaigns = (credentials = apple.credentials) =>
  platformFetch(credentials, '/v1/campaigns/query', campaigns);
const count = (request: string) => apple.requests.filter((one) => one.includes(request)).length;

test('a pasted key is completed: its team, its line breaks and its only account', async () => {
  const { clientId, keyId, privateKey } = apple.credentials;
  const resolved = await resolveAppleSearchAdsCredentials({
    clientId: ` ${clientId} `,
    teamId: ' ',
    keyId,
    privateKey: privateKey.replaceAll('\n', '\\n'),
  });
  expect(resolved).toEqual({ ...apple.credentials, privateKey: privateKey.trim() });

  apple.accounts.push({ id: '99', name: 'Second', parentOrgId: '5200410' });
  const several = resolveAppleSearchAdsCredentials({ clientId, keyId, privateKey });
  await expect(several).rejects.toMatchObject({
    code: 'ASA_MULTIPLE_ORGS',
    message: expect.stringContaining('(8100421, 99)'),
  });
  apple.accounts.pop();
});

test.each([
  ['a public key', () => generateKeyPairSync('ec', { namedCurve: 'P-256' }).publicKey, 'spki'],
  ['an RSA key', () => generateKeyPairSync('rsa', { modulusLength: 2048 }).privateKey, 'pkcs8'],
] as const)('%s is refused before anything is asked', async (_, key, type) => {
  const privateKey = String(key().export({ type, format: 'pem' } as never));
  const resolving = resolveAppleSearchAdsCredentials({ ...apple.credentials, privateKey });
  await expect(resolving).rejects.toMatchObject({ code: 'ASA_INVALID_PRIVATE_KEY' });
  expect(apple.requests).toEqual([]);
});

test('a key verifies for its account or the organisation above it, and for no other', async () => {
  const verified = await verifyAppleSearchAdsCredentials({
    ...apple.credentials,
    orgId: '5200410',
  });
  expect(verified.data).toEqual([
    {
      orgId: 8100421,
      adAccountId: 8100421,
      parentOrgId: 5200410,
      orgName: 'Lantern Row',
      roleNames: ['API Account Manager'],
    },
  ]);
  const foreign = verifyAppleSearchAdsCredentials({ ...apple.credentials, orgId: '1' });
  await expect(foreign).rejects.toMatchObject({ code: 'ASA_ORG_NOT_ACCESSIBLE' });
});

test('one token serves until a minute before its end, and only the key it was granted for', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() });
  const key = apple.credentials;
  forgetAccessToken(key);
  await listCampaigns(key);
  const tokens = count('/auth/oauth2/token');
  vi.advanceTimersByTime(3538_000);
  await listCampaigns(key);
  expect(count('/auth/oauth2/token')).toBe(tokens);
  vi.advanceTimersByTime(3_000);
  await listCampaigns(key);
  expect(count('/auth/oauth2/token')).toBe(tokens + 1);
  vi.useRealTimers();

  const other = generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey;
  const privateKey = String(other.export({ type: 'pkcs8', format: 'pem' }));
  await expect(listCampaigns({ ...key, privateKey })).rejects.toMatchObject({
    statusCode: 400,
    code: 'ASA_TOKEN_EXCHANGE_FAILED',
    message: expect.stringContaining('does not know this API key'),
  });
});

test('the account behind an organisation is looked up once; a refusal of it ends the call', async () => {
  const key = { ...apple.credentials, orgId: '5200410' };
  await listCampaigns(key);
  await listCampaigns(key);
  expect(count('/v1/acls')).toBeLessThanOrEqual(1);
  apple.fail({ on: '/v1/acls', status: 403 });
  await expect(listCampaigns({ ...key, orgId: '7' })).rejects.toMatchObject({ statusCode: 403 });
  // Without the list, the id stands for itself, this time only.
  apple.fail({ on: '/v1/acls', status: 500, times: 6 });
  for (const _ of [1, 2]) {
    await expect(listCampaigns({ ...key, orgId: '7' })).rejects.toMatchObject({ statusCode: 403 });
  }
  expect(count('/v1/acls')).toBeGreaterThanOrEqual(3);
});

test('waits when asked to, and says why a request failed', async () => {
  apple.fail({ on: 'campaigns', status: 429 });
  apple.fail({ on: 'campaigns', status: 503 });
  expect(await listCampaigns()).toHaveProperty('result');
  expect(count('campaigns')).toBe(3);

  apple.fail({ on: 'campaigns', status: 502, body: '<html>Bad gateway</html>', times: 3 });
  await expect(listCampaigns()).rejects.toMatchObject({
    statusCode: 502,
    message: '<html>Bad gateway</html>',
  });
  apple.fail({ on: 'campaigns', cut: true, times: 3 });
  await expect(listCampaigns()).rejects.toMatchObject({ code: 'ASA_REQUEST_FAILED' });
  // An hour is no pause: the sync says so and ends.
  const before = count('campaigns');
  apple.fail({ on: 'campaigns', status: 429, retryAfter: 3600 });
  await expect(listCampaigns()).rejects.toMatchObject({ statusCode: 429 });
  expect(count('campaigns')).toBe(before + 1);
  apple.revokeTokens();
  await expect(listCampaigns()).rejects.toMatchObject({ statusCode: 401 });
  expect(await listCampaigns()).toHaveProperty('result');
});

test.each([
  [3000, 0, 3],
  [3000, 1, 6],
  [0, 1, 2],
  [null, 2, 16],
  [900_000, 0, 60],
])('asked for %j ms at attempt %i, it waits %i s', (retryAfterMs, attempt, seconds) => {
  expect(retryAfterSeconds({ retryAfterMs }, attempt)).toBe(seconds);
});

test('only an answer that says so has no rows', () => {
  expect(unwrapRows({ result: { rows: [{ id: 1 }] } })).toEqual([{ id: 1 }]);
  expect(unwrapRows({ result: [] })).toEqual([]);
  expect(unwrapRows({ result: {}, pagination: { totalCount: 0 } })).toEqual([]);
  expect(() => unwrapRows({ result: {} })).toThrow('without the rows');
  expect(() => unwrapRows({})).toThrow('without the rows');
});

test.each([
  [
    {
      error: {
        message: 'Invalid request',
        code: 'BAD',
        details: [
          { code: 'TOO_LOW', message: 'Raise the bid', info: { field: 'bid' } },
          { message: 'And the budget' },
        ],
      },
    },
    'Invalid request — TOO_LOW: Raise the bid: (bid) — And the budget',
    'TOO_LOW',
  ],
  [{ error: 'invalid_token' }, 'invalid_token', 'ASA_PLATFORM_API_ERROR'],
  [{}, 'the text', 'ASA_PLATFORM_API_ERROR'],
])('reads the error %j', (body, message, code) => {
  expect(parsePlatformError(body, 'the text', 400)).toMatchObject({
    message,
    code,
    statusCode: 400,
  });
});
