/** A real database for tests. */

import path from 'node:path';
import { inject } from 'vitest';
import type { Database } from '#common/database.ts';
import { setWebSupabaseClient } from '../web-database.ts';
import { createLocalSupabaseClient, setSupabaseClient, supabase } from './client.ts';
import { LOCAL_CLOUD_ONLY_RPCS, LOCAL_CLOUD_ONLY_TABLES } from './cloud-only.ts';
import type { LocalDb } from './connection.ts';
import { openEmbeddedDatabase } from './local-database.ts';
import { loadHostedSchema } from './migrations.ts';

type TestDatabase = {
  /** For rows and checks that go past the services. */
  db: LocalDb;
  /** `supabase`, which answers from this database until the end of the test file. */
  client: Database;
  /** Removes every row. */
  clear: () => Promise<void>;
};

/**
 * A database with every table, from which the shared client `supabase` answers. An engine takes a
 * second and 300 MB, so the test files of a process share one: each finds it empty, and further calls
 * in a file answer the same, with the rows of the tests before.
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
  shared.testEngine ??= openEngine();
  const db = await shared.testEngine;
  const clear = () => db.exec(CLEAR_SQL);
  await clear();
  const cloudOnly = { tables: LOCAL_CLOUD_ONLY_TABLES, rpcs: LOCAL_CLOUD_ONLY_RPCS };
  const client = createLocalSupabaseClient(kind === 'hosted' ? { db } : { db, cloudOnly });
  setSupabaseClient(client);
  setWebSupabaseClient(client);
  return { db, client: supabase, clear };
}

/** Modules are loaded anew for each test file; this stays. */
const shared = globalThis as { testEngine?: Promise<LocalDb> };

async function openEngine(): Promise<LocalDb> {
  const folder = path.join(inject('databases'), String(process.pid));
  const { db } = await openEmbeddedDatabase(folder, loadHostedSchema());
  return db;
}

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
