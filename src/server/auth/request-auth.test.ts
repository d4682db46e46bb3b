import { Hono } from 'hono';
import { exportJWK, generateKeyPair, SignJWT } from 'jose';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';

// Both are read when the module loads.
vi.hoisted(() => {
  process.env.INTERNAL_SERVICE_EMAILS = ' Agent@Orvanta.test ,';
  process.env.ORVANT_WEB_SUPABASE_URL = 'https://web.test/';
  process.env.ORVANT_WEB_SUPABASE_ANON_KEY = 'anon';
});

import { cache } from '../cache.ts';
import { testDatabase } from '../database/test-database.ts';
import { jsonBody, ok, type ServerEnv } from '../http.ts';
import { hashKey } from './api-keys.ts';
import { jwtOrApiKeyAuthFactory } from './request-auth.ts';

const { db, client, clear } = await testDatabase('hosted');

const id = (digit: number) => `${String(digit).repeat(8)}-1111-4111-8111-111111111111`;
const [owner, member, stranger, workspace] = [id(1), id(2), id(3), id(4)];
const limitedApp = id(5);
const keys = await generateKeyPair('ES256');

const app = new Hono<ServerEnv>();
app.use(jsonBody(1000), jwtOrApiKeyAuthFactory());
const answer = (c: Parameters<typeof ok>[0]) =>
  ok(c, { owner: c.get('orvantaWebUser').email, role: c.get('workspace').role });
app.all('/v1/cofounder/apps/:appId', answer);
app.all('*', answer);

function tokenOf(sub: string, email: string, claims = {}): Promise<string> {
  return new SignJWT({ role: 'authenticated', email, ...claims })
    .setProtectedHeader({ alg: 'ES256', kid: 'key' })
    .setIssuer('https://web.test/auth/v1')
    .setSubject(sub)
    .setExpirationTime('1h')
    .sign(keys.privateKey);
}

/** The auth project: its keys, and the one user whom only it knows. */
const authProject = vi.fn(async (input: RequestInfo | URL, init?: RequestInit) => {
  const { pathname } = new URL(input instanceof Request ? input.url : input);
  if (pathname.endsWith('/jwks.json')) {
    return Response.json({ keys: [{ ...(await exportJWK(keys.publicKey)), kid: 'key' }] });
  }
  const isKnown = new Headers(init?.headers).get('authorization') === 'Bearer opaque';
  return isKnown
    ? Response.json({ id: owner, email: 'Owner@a.test' })
    : Response.json({ message: 'invalid' }, { status: 401 });
});

async function ask(path: string, headers: Record<string, string>, body?: object) {
  const reply = await app.request(path, {
    method: body ? 'POST' : 'GET',
    headers: { ...headers, ...(body && { 'Content-Type': 'application/json' }) },
    body: body ? JSON.stringify(body) : null,
  });
  const { data, error } = await reply.json();
  return { status: reply.status, headers: reply.headers, result: data ?? error.code };
}

beforeAll(() => vi.stubGlobal('fetch', authProject));
afterAll(() => vi.unstubAllGlobals());

beforeEach(async () => {
  await clear();
  cache.clear();
  await db.query('insert into auth.users (id, email) values ($1, $2), ($3, $4)', [
    owner,
    'owner@a.test',
    member,
    'member@a.test',
  ]);
  await client
    .from('workspaces')
    .insert([{ id: workspace, name: 'A', owner_user_id: owner, owner_email: 'Owner@a.test' }]);
  await client.from('workspace_members').insert([
    { workspace_id: workspace, user_id: owner, role: 'viewer', app_scope: null },
    { workspace_id: workspace, user_id: member, role: 'editor', app_scope: null },
  ]);
  await client.from('user_apps').insert([
    { id: limitedApp, user_id: owner, app_id: 123, store_app_id: 'com.a.tides' },
    { id: id(6), user_id: owner, app_id: 456, store_app_id: '456' },
  ]);
  const key = (name: string, owner_email: string, more = {}) => ({
    key_hash: hashKey(`orv_${name}`),
    owner_email,
    ...more,
  });
  await client
    .from('api_keys')
    .insert([key('agent', 'agent@orvanta.test'), key('owner', 'owner@a.test')]);
  await client.from('api_keys').insert([key('reader', 'owner@a.test', { scopes: ['apps:read'] })]);
  await client.from('api_keys').insert([key('off', 'owner@a.test', { is_active: false })]);
  await client
    .from('api_keys')
    .insert([key('old', 'owner@a.test', { expires_at: '2020-01-01T00:00:00Z' })]);
});

const bearer = async (sub: string, email: string, claims = {}) => ({
  Authorization: `Bearer ${await tokenOf(sub, email, claims)}`,
});

test('a sign-in token is checked against the published keys, else by the auth service', async () => {
  const own = { owner: 'owner@a.test', role: 'owner' };
  expect((await ask('/v1/me', await bearer(owner, ' Owner@a.test'))).result).toEqual(own);
  expect((await ask('/v1/me', { Authorization: 'Bearer opaque' })).result).toEqual(own);
  for (const claims of [{ role: 'anon' }, { iss: 'https://evil.test/auth/v1' }, { exp: 1 }]) {
    const payload = { role: 'authenticated', email: 'owner@a.test', sub: owner, ...claims };
    const forged = await new SignJWT({ iss: 'https://web.test/auth/v1', ...payload })
      .setProtectedHeader({ alg: 'ES256', kid: 'key' })
      .sign(keys.privateKey);
    const reply = await ask('/v1/me', { Authorization: `Bearer ${forged}` });
    expect([reply.status, reply.result]).toEqual([401, 'INVALID_TOKEN']);
  }
  expect((await ask('/v1/me', {})).result).toBe('UNAUTHORIZED');
});

test.each([
  [{ 'X-API-Key': 'orv_owner' }, 200, 'owner@a.test'],
  [{ 'X-API-Key': 'orv_agent', 'X-Act-As-Email': 'Owner@a.test' }, 200, 'owner@a.test'],
  [{ 'X-API-Key': 'orv_owner', 'X-Act-As-Email': 'member@a.test' }, 403, 'ACT_AS_FORBIDDEN'],
  [{ 'X-API-Key': 'orv_off' }, 401, 'INVALID_API_KEY'],
  [{ 'X-API-Key': 'orv_old' }, 401, 'INVALID_API_KEY'],
  [{ 'X-API-Key': 'orv_unknown' }, 401, 'INVALID_API_KEY'],
  [{ 'X-API-Key': 'orv_reader' }, 200, 'owner@a.test'],
])('the key in %j gets %d', async (headers, status, result) => {
  const reply = await ask('/v1/me', headers);
  expect([reply.status, reply.result.owner ?? reply.result]).toEqual([status, result]);
});

test('a key may do what its scopes allow', async () => {
  expect((await ask('/v1/apps', { 'X-API-Key': 'orv_reader' }, {})).result).toBe('API_KEY_SCOPE');
});

test('a member acts for the owner of the workspace, as far as the role goes', async () => {
  const headers = { ...(await bearer(member, 'member@a.test')), 'X-Workspace-Id': workspace };
  const reply = await ask('/v1/cofounder/runs', headers);
  expect(reply.result).toEqual({ owner: 'owner@a.test', role: 'editor' });
  expect(reply.headers.get('x-workspace-id')).toBe(workspace);
  expect(reply.headers.get('x-workspace-role')).toBe('editor');
  expect((await ask('/v1/cofounder/ask', headers, {})).status).toBe(200);
  // Written in another way, the path is still the same one.
  for (const path of ['/v1/cofounder/preferences', '/v1/cofounder/%70references']) {
    const refused = await ask(path, headers, {});
    expect([refused.status, refused.result]).toEqual([403, 'WORKSPACE_ROLE_REQUIRED']);
  }
  const personal = await ask('/v1/devices/1', { ...headers, 'X-Workspace-Id': 'nonsense' });
  expect(personal.result).toEqual({ owner: 'member@a.test', role: 'owner' });
  expect(personal.headers.get('x-workspace-id')).toBeNull();
});

test.each([
  ['nonsense', member, 'WORKSPACE_INVALID'],
  [`${workspace.slice(0, 14)}6${workspace.slice(15)}`, member, 'WORKSPACE_INVALID'],
  [id(9), member, 'WORKSPACE_FORBIDDEN'],
  [workspace, stranger, 'WORKSPACE_FORBIDDEN'],
])('workspace %s is closed to %s', async (workspaceId, user, code) => {
  const headers = { ...(await bearer(user, 'someone@a.test')), 'X-Workspace-Id': workspaceId };
  expect((await ask('/v1/apps', headers)).result).toBe(code);
});

test('the owner’s own seat never limits the owner', async () => {
  const headers = { ...(await bearer(owner, 'owner@a.test')), 'X-Workspace-Id': workspace };
  expect((await ask('/v1/cofounder/preferences', headers, {})).result.role).toBe('owner');
});

test.each([
  ['/v1/cofounder/apps/123', undefined, 200],
  ['/v1/cofounder/apps/456', undefined, 'WORKSPACE_APP_FORBIDDEN'],
  ['/v1/cofounder/ask?appId=com.a.tides', { app_id: 123 }, 200],
  [
    '/v1/cofounder/ask?appId=com.a.tides',
    { storeAppId: ['123', '456'] },
    'WORKSPACE_APP_FORBIDDEN',
  ],
  ['/v1/cofounder/ask?appId=123&appId=456', undefined, 'WORKSPACE_APP_FORBIDDEN'],
  [`/v1/cofounder/ask?userAppId=${limitedApp}`, undefined, 200],
  ['/v1/connect/meta-ads/campaigns?appId=123', undefined, 'WORKSPACE_APP_SCOPE_REQUIRED'],
  ['/v1/apps?packageName=com.a.tides', undefined, 200],
  ['/v1/apps?packageName=com.b.waves', undefined, 'WORKSPACE_APP_FORBIDDEN'],
  ['/v1/cofounder/ask?appId=%20', {}, 'WORKSPACE_APP_SCOPE_REQUIRED'],
  ['/v1/apps', undefined, 200],
])('a seat for one app: %s with %j gives %s', async (path, body, expected) => {
  await client
    .from('workspace_members')
    .update({ app_scope: [limitedApp] })
    .eq('user_id', member);
  const headers = { ...(await bearer(member, 'member@a.test')), 'X-Workspace-Id': workspace };
  const { status, result } = await ask(path, headers, body);
  expect(status === 200 ? status : result).toBe(expected);
});
