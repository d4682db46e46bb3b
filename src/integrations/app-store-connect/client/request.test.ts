import { createPublicKey, generateKeyPairSync, verify } from 'node:crypto';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import {
  type AppStoreConnectService,
  startAppStoreConnect,
} from '../../../../demo/app-store-connect.ts';
import { createCompany } from '../../../../demo/company.ts';
import type { AppStoreConnectError } from './error.ts';
import { ascRawFetch, describeAscErrors } from './request.ts';
import { getJwtToken } from './token.ts';

let service: AppStoreConnectService;

beforeAll(async () => {
  service = await startAppStoreConnect(createCompany({ days: 3, countries: 2 }));
});
afterAll(() => service.close());

beforeEach(() => {
  for (const [name, value] of Object.entries(service.variables)) vi.stubEnv(name, value);
  service.requests.length = 0;
});
afterEach(() => {
  service.recover();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

const failureOf = (request: Promise<unknown>): Promise<AppStoreConnectError> =>
  request.then(
    () => expect.fail('the request went well'),
    (error) => error,
  );

test('a token says who signs, and is signed in the fixed-width form', () => {
  const [header = '', claims = '', signature = ''] = getJwtToken(service.credentials).split('.');
  const read = (part: string) => Buffer.from(part, 'base64url').toString();
  expect(read(header)).toBe(`{"alg":"ES256","kid":"${service.credentials.keyId}","typ":"JWT"}`);
  expect(Object.keys(JSON.parse(read(claims)))).toEqual(['iss', 'exp', 'aud']);
  const key = { key: createPublicKey(service.credentials.privateKey), dsaEncoding: 'ieee-p1363' };
  const bytes = Buffer.from(signature, 'base64url');
  expect(bytes).toHaveLength(64);
  expect(verify('sha256', Buffer.from(`${header}.${claims}`), key as never, bytes)).toBe(true);
});

test('a token is used until 30 seconds before its end', () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const credentials = { ...service.credentials, keyId: 'OTHER' };
  const token = getJwtToken(credentials);
  const { exp } = JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString());
  vi.setSystemTime((exp - 31) * 1000);
  expect(getJwtToken(credentials)).toBe(token);
  vi.setSystemTime((exp - 30) * 1000);
  expect(getJwtToken(credentials)).not.toBe(token);
});

const rsaKey = generateKeyPairSync('rsa', { modulusLength: 2048 }).privateKey;

test.each([
  ['a blank issuer', { issuerId: '  ' }, 'ASC_CREDENTIALS_MISSING'],
  ['text in place of a key', { privateKey: 'AuthKey.p8' }, 'ASC_PRIVATE_KEY_INVALID'],
  [
    'a key of another kind',
    { privateKey: rsaKey.export({ type: 'pkcs8', format: 'pem' }).toString() },
    'ASC_PRIVATE_KEY_INVALID',
  ],
])('%s sends nothing', async (_, changed, code) => {
  const error = await failureOf(ascRawFetch({ ...service.credentials, ...changed }, '/apps'));
  expect(error).toMatchObject({ statusCode: 400, code });
  expect(service.requests).toEqual([]);
});

test('the key of another account is refused with the service’s own words', async () => {
  const stranger = { ...service.credentials, issuerId: 'someone-else' };
  const error = await failureOf(ascRawFetch(stranger, '/apps'));
  expect(error).toMatchObject({ statusCode: 401, code: 'NOT_AUTHORIZED' });
  expect(error.message).toContain('signed bearer token');
});

test.each([
  { failure: { status: 503, retryAfter: 0, times: 2 }, method: 'GET', sent: 3, ends: null },
  { failure: { status: 503, retryAfter: 0, times: 9 }, method: 'GET', sent: 3, ends: 503 },
  { failure: { status: 429, retryAfter: 3600 }, method: 'GET', sent: 1, ends: 429 },
  { failure: { status: 403 }, method: 'GET', sent: 1, ends: 403 },
  { failure: { cut: true }, method: 'GET', sent: 2, ends: null },
  { failure: { status: 503, retryAfter: 0 }, method: 'POST', sent: 1, ends: 503 },
  { failure: { status: 429, retryAfter: 0 }, method: 'POST', sent: 1, ends: 429 },
  { failure: { status: 502, body: '<html>Bad gateway' }, method: 'POST', sent: 1, ends: 502 },
  { failure: { status: 200, body: '<html>Welcome' }, method: 'GET', sent: 1, ends: 500 },
])('$method with $failure is sent $sent times', async ({ failure, method, sent, ends }) => {
  service.fail(failure);
  const request = ascRawFetch(service.credentials, '/apps', { method });
  if (ends === null) expect((await request).data).toHaveLength(3);
  else expect((await failureOf(request)).statusCode).toBe(ends);
  expect(service.requests).toHaveLength(sent);
});

test.each([
  ['GET', /^App Store Connect request timed out$/],
  ['DELETE', /^It isn't known whether this was done/],
])('%s without an answer in time is a failure of its own', async (method, message) => {
  const late = new DOMException('late', 'TimeoutError');
  vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => AbortSignal.abort(late));
  const error = await failureOf(ascRawFetch(service.credentials, '/apps', { method }));
  expect(error).toMatchObject({ statusCode: 504, code: 'ASC_TIMEOUT' });
  expect(error.message).toMatch(message);
});

test('empty parameters are left out, and version 2 lies beside version 1', async () => {
  const query = { limit: 2, cursor: '', sort: null, 'filter[sku]': undefined };
  await ascRawFetch(service.credentials, '/apps', { query });
  await failureOf(ascRawFetch(service.credentials, '/v2/apps'));
  expect(service.requests).toEqual(['GET /v1/apps?limit=2', 'GET /v2/apps']);
});

test.each([
  [undefined, null],
  [[], null],
  [[{ code: 'X' }, null, 'text'], null],
  [[{ title: 'T', detail: ' D ' }, { detail: 'D' }, { title: 'T2' }], 'D T2'],
  [
    [{ detail: 'D', meta: { associatedErrors: { '/a': [{ detail: 'A' }, { title: 'B' }] } } }],
    'D A B',
  ],
])('%j reads %j', (errors, text) => {
  expect(describeAscErrors(errors)).toBe(text);
});
