import { beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { ACTIVE_WORKSPACE_KEY, type ApiProxyResult } from '#bridge/hosted-service.ts';
import { coreRoute } from '#common/api/route.ts';
import { callApi, fetchPublicWebApi } from './api/call.ts';
import { ApiError } from './api/error.ts';
import { resolveTrendsAppId, resolveTrendsCountry } from './hosted-api/store-data.ts';
import { useReachability } from './reachability.ts';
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
    await new Promise((resolve) => setImmediate(resolve));
    if (value === null) stored.delete(key);
    else stored.set(key, value);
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

test('a call without an answer finds out whether the hosted service is away', async () => {
  onTestFinished(() => useReachability.setState({ isReachable: true }));
  callAuthenticatedApi.mockRejectedValueOnce(new Error('No answer'));
  await expect(callApi(read, {})).rejects.toThrow('No answer');
  await vi.waitFor(() => expect(useReachability.getState().isReachable).toBe(false));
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

describe('after a sign-out', () => {
  const isLoginShown = () => {
    const { session, isLoading } = useSessionStore.getState();
    return !session && !isLoading;
  };

  /** The hosted service, which says nothing to a sign-out and is busy at first. */
  beforeEach(async () => {
    const ben = { id: 'ben', email: 'ben@test.dev' };
    let refusals = 2;
    const members = () => {
      refusals -= 1;
      if (refusals >= 0) return Response.json({ message: 'busy' }, { status: 503 });
      const own = { id: 'w2', name: 'Own', owner_user_id: ben.id, owner_email: ben.email };
      return Response.json([{ role: 'owner', status: null, app_scope: null, workspaces: own }]);
    };
    vi.stubGlobal('fetch', async (address: string) => {
      const { pathname, searchParams } = new URL(address);
      const user = searchParams.get('grant_type') === 'pkce' ? ben : session.user;
      if (pathname.endsWith('/token')) return Response.json({ ...session, expires_in: 9, user });
      return pathname.endsWith('/workspace_members') ? members() : new Promise(() => undefined);
    });
    stored.set('sb-127-auth-token', JSON.stringify(session));
    await initSupabase();
  });

  test('a renewal that was under way brings nobody back', async () => {
    const renewal = supabase.auth.refreshSession();
    void signOut();
    await renewal;
    await vi.waitUntil(isLoginShown);
    expect(getOwnerIdentity()).toEqual({ ownerUserId: null, ownerEmail: null });
    expect(stored.has('sb-127-auth-token')).toBe(false);
    expect(await lastAccount()).toEqual({ login_hint: 'me@test.dev', name: 'Mia' });
  });

  test('the next one can sign in at once, and gets their workspaces when these can be read', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    void signOut();
    await vi.waitUntil(isLoginShown);
    const options = { skipBrowserRedirect: true };
    await supabase.auth.signInWithOAuth({ provider: 'google', options });
    for (let turn = 0; turn < 50; turn += 1) await new Promise(setImmediate);
    expect((await supabase.auth.exchangeCodeForSession('code')).error).toBeNull();
    await vi.advanceTimersByTimeAsync(60_000);
    expect(useSessionStore.getState().session?.user.id).toBe('ben');
    expect(useWorkspaceStore.getState().active).toMatchObject({ name: 'Own', isOwn: true });
  });
});
