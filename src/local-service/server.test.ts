import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createClient, type SupabaseClient } from '@supabase/supabase-js';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { listenOnKeptPort } from '#node/kept-port.ts';
import { takeNotices } from '#node/notices.ts';
import { type LocalService, startLocalService } from './server.ts';

const origin = 'http://orvanta.localhost';
const callbackUrl = 'http://127.0.0.1:47613/auth/callback';
const folder = mkdtempSync(path.join(tmpdir(), 'local-service-'));
const secret = Promise.resolve('signs the tokens of this test');
const clientKey = 'known to the application';
const start = async () => {
  const { server: door } = await listenOnKeptPort(path.join(folder, 'settings.json'));
  return startLocalService({ folder, origins: [origin], callbackUrl, clientKey, door, secret });
};

let service: LocalService;
beforeAll(async () => {
  service = await start();
});
afterAll(() => service.close());

function client(storage = new Map<string, string>(), key = clientKey): SupabaseClient {
  return createClient(service.address, key, {
    auth: {
      flowType: 'pkce',
      persistSession: true,
      autoRefreshToken: false,
      storage: {
        getItem: (key) => storage.get(key) ?? null,
        setItem: (key, value) => void storage.set(key, value),
        removeItem: (key) => void storage.delete(key),
      },
    },
  });
}

/** What a person does in the browser. */
async function signIn(supabase: SupabaseClient, name: string, email: string): Promise<string> {
  const { data } = await supabase.auth.signInWithOAuth({
    provider: 'google',
    options: { redirectTo: callbackUrl, skipBrowserRedirect: true },
  });
  const page = await (await fetch(data.url ?? '')).text();
  const flow = /name="flow" value="([^"]+)"/.exec(page)?.[1] ?? '';
  const answer = await fetch(`${service.address}/auth/v1/authorize`, {
    method: 'POST',
    body: new URLSearchParams({ flow, name, email }),
    redirect: 'manual',
  });
  return new URL(answer.headers.get('location') ?? '').searchParams.get('code') ?? '';
}

test('the sign-in page knows who was here last, and sends back what is no whole address', async () => {
  const query = new URLSearchParams({
    redirect_to: callbackUrl,
    code_challenge: 'x',
    code_challenge_method: 's256',
    login_hint: 'maya@lanternrow.example',
    name: 'Maya "M" Holm',
  });
  const page = await (await fetch(`${service.address}/auth/v1/authorize?${query}`)).text();
  expect(page).toContain('value="maya@lanternrow.example"');
  expect(page).toContain('value="Maya &quot;M&quot; Holm"');
  const flow = /name="flow" value="([^"]+)"/.exec(page)?.[1] ?? '';
  const again = await fetch(`${service.address}/auth/v1/authorize`, {
    method: 'POST',
    body: new URLSearchParams({ flow, name: 'Maya', email: 'maya@lanternrow' }),
    redirect: 'manual',
  });
  expect(again.status).toBe(200);
  expect(await again.text()).toContain('whole email address');
});

test('the unchanged client signs in, works as its user, and stays signed in over a restart', async () => {
  const storage = new Map<string, string>();
  const supabase = client(storage);
  const code = await signIn(supabase, 'Maya', ' Maya@LanternRow.example ');
  const { data, error } = await supabase.auth.exchangeCodeForSession(code);
  expect(error).toBeNull();
  expect(data.user?.email).toBe('maya@lanternrow.example');

  const members = await supabase.from('workspace_members').select('role, workspaces!inner(name)');
  expect(members.data).toEqual([{ role: 'owner', workspaces: { name: 'Maya' } }]);
  const visit = { p_app_id: '1', p_platform: 'apple', p_title: 'Tidewatch' };
  const recorded = await supabase.rpc('record_app_explorer_history', {
    ...visit,
    p_developer: null,
    p_icon_url: null,
    p_country: 'us',
  });
  expect(recorded.error).toBeNull();
  const history = await supabase.from('app_explorer_history').select('user_id');
  expect(history.data).toEqual([{ user_id: data.user?.id }]);

  // A hosted service has rules of its own beside these.
  const rule = 'create policy team on app_explorer_history to account using (false)';
  await (await service.database()).exec(rule);
  const { address } = service;
  await service.close();
  service = await start();
  expect(service.address).toBe(address);
  const restarted = client(storage);
  expect((await restarted.auth.refreshSession()).error).toBeNull();
  expect((await restarted.from('app_explorer_history').select('user_id')).data).toEqual(
    history.data,
  );
  expect((await restarted.auth.getUser()).data.user?.user_metadata.full_name).toBe('Maya');

  await restarted.auth.signOut();
  const { refresh_token } = data.session ?? { refresh_token: '' };
  expect((await client().auth.refreshSession({ refresh_token })).error).not.toBeNull();
});

test('a code works once, and only for whoever asked for it', async () => {
  const supabase = client();
  const code = await signIn(supabase, 'Eve', 'eve@example.org');
  expect(
    (
      await client()
        .auth.exchangeCodeForSession(code)
        .catch((error) => ({ error }))
    ).error,
  ).not.toBeNull();
  const token = await fetch(`${service.address}/auth/v1/token?grant_type=pkce`, {
    method: 'POST',
    headers: { apikey: clientKey },
    body: JSON.stringify({ auth_code: code, code_verifier: 'guessed' }),
  });
  expect(token.status).toBe(400);
  expect((await supabase.auth.exchangeCodeForSession(code)).error).not.toBeNull();
});

test('another program that fills in the page gets no session', async () => {
  const stranger = client(new Map(), 'guessed');
  const code = await signIn(stranger, 'Eve', 'maya@lanternrow.example');
  expect((await stranger.auth.exchangeCodeForSession(code)).error?.status).toBe(401);
});

test('nobody else is served', async () => {
  const supabase = client();
  await supabase.auth.exchangeCodeForSession(await signIn(supabase, 'Ann', 'ann@example.org'));
  const { data } = await supabase.auth.getSession();
  const ask = (place: string, headers: Record<string, string> = {}) =>
    fetch(service.address + place, { headers });
  const bearer = { Authorization: `Bearer ${data.session?.access_token}` };

  expect((await ask('/rest/v1/user_apps')).status).toBe(401);
  expect((await ask('/rest/v1/user_apps', { Authorization: 'Bearer orvanta-local' })).status).toBe(
    401,
  );
  expect((await ask('/rest/v1/user_apps', bearer)).status).toBe(200);
  expect((await ask('/v1/anything', bearer)).status).toBe(501);
  const preferences = await ask('/v1/cofounder/preferences', bearer);
  expect(await preferences.json()).toMatchObject({ data: expect.any(Object) });
  for (const name of ['read_asc_secret', 'read_asc_secret/', '%72ead_asc_secret/']) {
    const secret = await ask(`/rest/v1/rpc/${name}?p_secret_id=${crypto.randomUUID()}`, bearer);
    expect(await secret.json()).toMatchObject({ code: '42501' });
  }

  const foreign = await ask('/rest/v1/user_apps', { ...bearer, Origin: 'https://evil.example' });
  expect(foreign.headers.get('access-control-allow-origin')).toBeNull();
  const authorize = `/auth/v1/authorize?code_challenge=x&code_challenge_method=s256&redirect_to=`;
  expect((await ask(`${authorize}https://evil.example`)).status).toBe(400);
});

test('an account reaches its own rows alone', async () => {
  const people = [];
  for (const name of ['Ann', 'Eve']) {
    const supabase = client();
    const email = `${name}@example.org`;
    const code = await signIn(supabase, name, email);
    const { data } = await supabase.auth.exchangeCodeForSession(code);
    people.push({ supabase, user_id: data.user?.id ?? '' });
  }
  const [ann, eve] = people as [(typeof people)[0], (typeof people)[0]];
  const app = { app_id: 7, app_name: 'Tidewatch', user_id: ann.user_id };
  const added = await ann.supabase.from('user_apps').insert(app).select('id').single();
  const listing = { user_app_id: added.data?.id, country: 'us', listing: {} };
  expect((await ann.supabase.from('app_store_listings').insert(listing)).error).toBeNull();

  for (const table of ['user_apps', 'app_store_listings', 'workspaces']) {
    const counts = [ann, eve].map(async ({ supabase }) => {
      const { data } = await supabase.from(table).select('*');
      return data?.length;
    });
    const own = table === 'workspaces' ? 1 : 0;
    expect(await Promise.all(counts), table).toEqual([1, own]);
  }
  const renamed = await eve.supabase.from('user_apps').update({ app_name: 'Mine' }).select('id');
  expect(renamed.data).toEqual([]);
  const planted = await eve.supabase.from('user_apps').insert({ ...app, app_id: 8 });
  expect(planted.error?.code).toBe('42501');
  const tracked = { user_id: eve.user_id, user_app_id: added.data?.id, keyword: 'tides' };
  const tracking = await eve.supabase.from('user_tracked_keywords').insert(tracked);
  expect(tracking.error?.code).toBe('42501');
  const posing = await eve.supabase
    .from('workspaces')
    .update({ owner_email: 'ann@example.org' })
    .eq('owner_user_id', eve.user_id);
  expect(posing.error?.code).toBe('42501');
  expect((await eve.supabase.from('cofounder_llm_providers').select('*')).error?.code).toBe(
    '42501',
  );
});

test('a database of another version stays, and opens as soon as it can', async () => {
  const storage = new Map<string, string>();
  const supabase = client(storage);
  await supabase.auth.exchangeCodeForSession(await signIn(supabase, 'Ann', 'ann@example.org'));
  await service.close();
  const version = path.join(folder, 'database', 'PG_VERSION');
  const own = readFileSync(version);
  writeFileSync(version, '16');
  service = await start();
  const sentence = expect.stringContaining('another version of Orvanta Desktop');
  await expect.poll(takeNotices).toEqual([sentence]);
  const known = async () => (await client(storage).auth.getUser()).data.user?.email;
  expect(await known()).toBeUndefined();
  writeFileSync(version, own);
  await expect.poll(known, { timeout: 10_000 }).toBe('ann@example.org');
});

test('a damaged database is set aside, and the user can sign in again', async () => {
  const earlier = client();
  await earlier.auth.exchangeCodeForSession(await signIn(earlier, 'Ann', 'ann@example.org'));
  await service.close();
  writeFileSync(path.join(folder, 'database', 'global', 'pg_control'), 'cut off');
  service = await start();
  const supabase = client();
  const code = await signIn(supabase, 'Maya', 'maya@lanternrow.example');
  expect((await supabase.auth.exchangeCodeForSession(code)).error).toBeNull();
  const app = { app_id: 9, app_name: 'Tidewatch', user_id: crypto.randomUUID() };
  expect((await earlier.from('user_apps').insert(app)).status).toBe(401);
  // With it ends the session that the client has saved.
  expect((await earlier.auth.getUser()).error?.name).toBe('AuthSessionMissingError');
  expect((await earlier.auth.getSession()).data.session).toBeNull();
  expect(readdirSync(folder).some((name) => name.startsWith('database.damaged-'))).toBe(true);
  expect(takeNotices()).toHaveLength(1);
});

test('an account whose database is gone hears of it, and nobody else does', async () => {
  const earlier = client();
  await earlier.auth.exchangeCodeForSession(await signIn(earlier, 'Ann', 'ann@example.org'));
  await service.close();
  rmSync(path.join(folder, 'database'), { recursive: true });
  service = await start();
  await client().from('user_apps').select('*');
  expect(takeNotices()).toEqual([]);
  expect((await earlier.auth.refreshSession()).error).not.toBeNull();
  expect(takeNotices()).toEqual([expect.stringContaining('was missing')]);
});
