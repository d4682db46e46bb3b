/** A real database for tests. */

import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { SupabaseClient } from '@supabase/supabase-js';
import { afterAll } from 'vitest';
import { setWebSupabaseClient } from '../web-database.ts';
import {
  createLocalSupabaseClient,
  LOCAL_CLOUD_ONLY_RPCS,
  LOCAL_CLOUD_ONLY_TABLES,
  setSupabaseClient,
} from './client.ts';
import {
  type LocalDb,
  loadHostedSchema,
  loadLocalSchema,
  openEmbeddedDatabase,
} from './local-database.ts';

export type TestDatabase = {
  /** For rows and checks that go past the services. */
  db: LocalDb;
  /** The client that `supabase` stands for until the end of the test file. */
  client: SupabaseClient;
  /** Removes every row. */
  clear: () => Promise<void>;
};

/**
 * Opens a database with every table, and lets the shared client `supabase` answer from it. An engine
 * takes a second and 300 MB, so a test file has one: further calls answer the same, with the rows of
 * the tests before.
 *
 *   const { db, client, clear } = await testDatabase();
 *   beforeEach(clear);
 *
 *   test('…', async () => {
 *     await client.from('user_apps').insert({ user_id, app_id: 1, app_name: 'Lumen' });
 *     …
 *   });
 *
 * `worker` is the database of the user's machine, where tables of the hosted service answer empty;
 * `hosted` has them all, with the accounts, keys and workspaces.
 */
export function testDatabase(kind: 'worker' | 'hosted' = 'worker'): Promise<TestDatabase> {
  if (opened && opened.kind !== kind) {
    throw new Error(`This test file has a ${opened.kind} database already.`);
  }
  opened ??= { kind, database: open(kind) };
  return opened.database;
}

let opened: { kind: string; database: Promise<TestDatabase> } | null = null;

async function open(kind: 'worker' | 'hosted'): Promise<TestDatabase> {
  const folder = await mkdtemp(path.join(tmpdir(), 'orvanta-database-'));
  const migrations = kind === 'hosted' ? loadHostedSchema() : loadLocalSchema();
  const { db } = await openEmbeddedDatabase(path.join(folder, 'data'), migrations);
  closings.push(async () => {
    await db.close();
    await rm(folder, { recursive: true, force: true });
  });
  const cloudOnly = { tables: LOCAL_CLOUD_ONLY_TABLES, rpcs: LOCAL_CLOUD_ONLY_RPCS };
  const client = createLocalSupabaseClient(kind === 'hosted' ? { db } : { db, cloudOnly });
  setSupabaseClient(client);
  setWebSupabaseClient(client);
  return { db, client, clear: () => db.exec(CLEAR_SQL) };
}

const closings: (() => Promise<void>)[] = [];

afterAll(async () => {
  for (const close of closings.splice(0)) await close();
});

/** Looking for rows is much faster than emptying a hundred tables that have none. */
const CLEAR_SQL = `
do $$
declare
  name   text;
  filled boolean;
  names  text[] = '{}';
begin
  for name in
    select format('%I.%I', schemaname, tablename) from pg_tables
    where schemaname in ('public', 'auth', 'secret_vault') and tablename <> '_local_migrations'
  loop
    execute 'select exists (select from ' || name || ')' into filled;
    if filled then names := names || name; end if;
  end loop;
  if names <> '{}' then
    execute 'truncate ' || array_to_string(names, ', ') || ' restart identity cascade';
  end if;
end
$$`;
