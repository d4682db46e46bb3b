import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, expect, test } from 'vitest';
import {
  LOCAL_CLOUD_ONLY_RPCS,
  LOCAL_CLOUD_ONLY_TABLES,
  setSupabaseClient,
  supabase,
} from './client.ts';
import { testDatabase } from './test-database.ts';

const { client } = await testDatabase();
afterEach(() => setSupabaseClient(client));

function namesIn(part: 'local' | 'hosted', kind: 'table if not exists' | 'or replace function') {
  const folder = path.join(import.meta.dirname, '../../schema', part);
  const sql = readdirSync(folder).map((file) => readFileSync(path.join(folder, file), 'utf8'));
  const definition = new RegExp(`^create ${kind} (?:public\\.)?(\\w+)`, 'gm');
  return new Set(Array.from(sql.join('\n').matchAll(definition), (match) => match[1]));
}

test('names answer empty only when the hosted service alone has them', () => {
  const tables = [...LOCAL_CLOUD_ONLY_TABLES];
  expect(tables.filter((name) => !namesIn('hosted', 'table if not exists').has(name))).toEqual([]);
  expect(tables.filter((name) => namesIn('local', 'table if not exists').has(name))).toEqual([]);
  expect(LOCAL_CLOUD_ONLY_RPCS).toEqual(namesIn('hosted', 'or replace function'));
});

test("a table of the hosted service takes everything and holds nothing on the user's machine", async () => {
  const apps = () => supabase.from('app_store_apps');
  const all = await apps().select('*', { count: 'exact' }).eq('no_such_column', 1);
  expect(all).toMatchObject({ status: 200, data: [], count: 0, error: null });
  expect(await apps().select().maybeSingle()).toMatchObject({ data: null, error: null });
  expect(await apps().select().single()).toMatchObject({ status: 406 });
  expect(await apps().upsert({ id: 1 }).select()).toMatchObject({ status: 201, data: [] });
  expect(await apps().insert({ id: 1 })).toMatchObject({ status: 201, error: null });
  expect(await apps().delete().eq('id', 1)).toMatchObject({ status: 204, error: null });
  const secret = await supabase.rpc('read_asc_secret', { p_secret_id: 'x' });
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
});
