import type { Session } from '@supabase/supabase-js';
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { ACTIVE_WORKSPACE_KEY, type ApiProxyResult } from '#bridge/hosted-service.ts';
import { coreRoute } from '#common/api/route.ts';
import { callApi, fetchPublicWebApi } from './api/call.ts';
import { ApiError } from './api/error.ts';
import { resolveTrendsAppId, resolveTrendsCountry } from './hosted-api/store-data.ts';
import {
  getOwnerIdentity,
  initSupabase,
  lastAccount,
  signOut,
  supabase,
  useSessionStore,
} from './session.ts';
import { activeWorkspaceHeaders, useWorkspaceStore } from './workspaces.ts';

const read = coreRoute<object, unknown>()('GET', '/x');

const ME = crypto.randomUUID();
const session = {
  access_token: 'the token',
  refresh_token: 'r',
  token_type: 'bearer',
  expires_at: Math.floor(Date.now() / 1000) + 86_400,
  user: { id: ME, email: 'me@test.dev', user_metadata: { full_name: 'Mia' } },
};
const workspace = { id: 'w1', name: 'Studio', ownerUserId: 'anna', ownerEmail: 'anna@test.dev' };
const stored = new Map([
  ['sb-127-auth-token', JSON.stringify(session)],
  ['orvanta-workspaces', JSON.stringify({ userId: ME, workspaces: [workspace] })],
  [ACTIVE_WORKSPACE_KEY, 'w1'],
]);
const callAuthenticatedApi = vi.fn<() => Promise<ApiProxyResult>>();
const fetchWebApi = vi.fn<() => Promise<ApiProxyResult>>();

beforeAll(async () => {
  const hostedService = { databaseUrl: 'http://127.0.0.1:9', databaseKey: 'key' };
  const authStorageGet = async (key: string) => stored.get(key) ?? null;
  const authStorageSet = async (key: string, value: string | null) => {
    if (value !== null) stored.set(key, value);
  };
  const authStorage = { authStorageGet, authStorageSet };
  vi.stubGlobal('window', {
    orvantaDesktop: { hostedService, ...authStorage, callAuthenticatedApi, fetchWebApi },
  });
  vi.spyOn(console, 'warn').mockReturnValue();
  await initSupabase();
});

test('a restart finds the session and the workspace in use without asking anybody', () => {
  expect(useSessionStore.getState()).toMatchObject({ session, isLoading: false });
  expect(getOwnerIdentity()).toEqual({ ownerUserId: 'anna', ownerEmail: 'anna@test.dev' });
  expect(activeWorkspaceHeaders()).toEqual({ 'X-Workspace-Id': 'w1' });
});

test('a call carries the token and answers what lies in the envelope, nothing included', async () => {
  callAuthenticatedApi.mockResolvedValueOnce({ ok: true, status: 200, data: { data: null } });
  expect(await callApi(coreRoute<{ a: number }, null>()('POST', '/x'), { a: 1 })).toBeNull();
  expect(callAuthenticatedApi).toHaveBeenCalledWith({
    method: 'POST',
    path: '/x',
    body: { a: 1 },
    accessToken: 'the token',
    apiBase: 'api',
    isOthersWorkspace: false,
  });
  callAuthenticatedApi.mockResolvedValueOnce({ ok: true, status: 200, data: { runs: [] } });
  expect(await callApi(read, {})).toEqual({ runs: [] });
});

test('a viewer hears that they may not change a row, which the database passes over', async () => {
  const { active } = useWorkspaceStore.getState();
  onTestFinished(() => useWorkspaceStore.setState({ active }));
  useWorkspaceStore.setState({ active: active && { ...active, role: 'viewer' } });
  const change = async () => supabase.from('user_apps').update({ app_name: 'Mine' }).eq('id', 'a1');
  await expect(change()).rejects.toThrow("Your role in this workspace doesn't allow this.");
});

test('whoever has a seat for some apps names one to the co-founder', async () => {
  const { active } = useWorkspaceStore.getState();
  onTestFinished(() => useWorkspaceStore.setState({ active }));
  useWorkspaceStore.setState({ active: active && { ...active, appScope: ['a1', 'a2'] } });
  callAuthenticatedApi.mockResolvedValueOnce({ ok: true, status: 200, data: {} });
  await callApi(coreRoute<{ limit: number }, object>()('GET', '/cofounder/x'), { limit: 5 });
  expect(callAuthenticatedApi).toHaveBeenLastCalledWith(
    expect.objectContaining({ path: '/cofounder/x?limit=5&user_app_id=a1' }),
  );
});

test.each([
  [
    { error: { message: 'No', code: 'GONE', details: 7 } },
    { message: 'No', code: 'GONE', details: 7 },
  ],
  [{ error: 'No' }, { message: 'No', code: 'UNKNOWN' }],
  [{ message: 'ignored here' }, { message: 'Request failed (502)' }],
])('the refusal %j raises its own words', async (data, expected) => {
  callAuthenticatedApi.mockResolvedValueOnce({ ok: false, status: 502, data });
  const failure = await callApi(read, {}).catch((error) => error);
  expect(failure).toBeInstanceOf(ApiError);
  expect(failure).toMatchObject({ status: 502, ...expected });
});

test('a bare message counts among public answers', async () => {
  fetchWebApi.mockResolvedValue({ ok: false, status: 404, data: { message: 'Unknown app' } });
  await expect(fetchPublicWebApi(read, {})).rejects.toMatchObject({ message: 'Unknown app' });
  expect(fetchWebApi).toHaveBeenCalledWith('/x');
});

test.each([
  ['google', { app_id: 5, store_app_id: ' com.oak.a ', bundle_id: 'com.oak.b' }, 'com.oak.a'],
  ['google', { app_id: 5, store_app_id: '', bundle_id: 'com.oak.b' }, 'com.oak.b'],
  ['google', { app_id: 5, store_app_id: '123', bundle_id: 'com.oak.b' }, ''],
  ['apple', { app_id: 5, store_app_id: '123', bundle_id: null }, '5'],
  ['apple', { app_id: 0, store_app_id: ' 123 ', bundle_id: null }, '123'],
  ['apple', { app_id: 0, store_app_id: 'id123', bundle_id: null }, ''],
] as const)('keyword services know a %s app with %j as "%s"', (platform, app, id) => {
  expect(resolveTrendsAppId(app, platform)).toBe(id);
});

test('countries are written as each store does', () => {
  expect(resolveTrendsCountry(' De ', 'google')).toBe('DE');
  expect(resolveTrendsCountry('', 'apple')).toBe('us');
});

test('who signs out while the session is being renewed stays signed out', async () => {
  vi.spyOn(supabase.auth, 'signOut').mockImplementation(async () => {
    useSessionStore.setState({ session: session as unknown as Session });
    stored.delete('sb-127-auth-token');
    return { error: null };
  });
  await signOut();
  expect(getOwnerIdentity()).toEqual({ ownerUserId: null, ownerEmail: null });
  expect(await lastAccount()).toEqual({ login_hint: 'me@test.dev', name: 'Mia' });
});
