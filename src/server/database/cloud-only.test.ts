import { expect, test } from 'vitest';
import { createLocalSupabaseClient, setSupabaseClient, supabase } from './client.ts';
import { LOCAL_CLOUD_ONLY_RPCS, LOCAL_CLOUD_ONLY_TABLES } from './cloud-only.ts';
import { testDatabase } from './test-database.ts';

const { db } = await testDatabase();
const cloudOnly = { tables: LOCAL_CLOUD_ONLY_TABLES, rpcs: LOCAL_CLOUD_ONLY_RPCS };
/** The library's own, which asks for whatever it is told to. */
const client = createLocalSupabaseClient({ db, cloudOnly });

test('names answer empty only when the hosted service alone has them', () => {
  const isEmpty = (name: string) => LOCAL_CLOUD_ONLY_TABLES.has(name);
  expect(['workspaces', 'asc_credentials', 'ugc_clips'].filter(isEmpty)).toHaveLength(3);
  // The last one lies in a schema of its own, which no request reaches.
  expect(['user_apps', 'cofounder_actions', 'secrets'].filter(isEmpty)).toEqual([]);
  expect(LOCAL_CLOUD_ONLY_RPCS.has('read_asc_secret')).toBe(true);
  expect(LOCAL_CLOUD_ONLY_RPCS.has('match_memory_facts')).toBe(false);
});

test("a table of the hosted service takes everything and holds nothing on the user's machine", async () => {
  const apps = () => client.from('app_store_apps');
  const all = await apps().select('*', { count: 'exact' }).eq('no_such_column', 1);
  expect(all).toMatchObject({ status: 200, data: [], count: 0, error: null });
  expect(await apps().select().maybeSingle()).toMatchObject({ data: null, error: null });
  expect(await apps().select().single()).toMatchObject({ status: 406 });
  expect(await apps().upsert({ id: 1 }).select()).toMatchObject({ status: 201, data: [] });
  expect(await apps().insert({ id: 1 })).toMatchObject({ status: 201, error: null });
  expect(await apps().delete().eq('id', 1)).toMatchObject({ status: 204, error: null });
  const secret = await client.rpc('read_asc_secret', { p_secret_id: 'x' });
  expect(secret).toMatchObject({ status: 200, data: null, error: null });
});

test('services that only the hosted side has are refused by their path', async () => {
  expect(await supabase.storage.from('icons').list()).toMatchObject({
    data: null,
    error: { message: 'Not available in local mode: /storage/v1/object/list/icons' },
  });
  const { data, error } = await supabase.auth.admin.listUsers();
  expect([data.users, error?.status]).toEqual([[], 501]);
});

test('without a local database the shared client is the hosted one, which must be configured', () => {
  setSupabaseClient(null);
  expect(() => supabase.from('user_apps')).toThrow('Missing SUPABASE_URL');
  setSupabaseClient(client);
});
