import { spawn } from 'node:child_process';
import fs, { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, expect, onTestFinished, test, vi } from 'vitest';
import type { LocalDb } from './connection.ts';
import { openEmbeddedDatabase, openLocalDatabase, openPostgres } from './local-database.ts';
import {
  applyMigrations,
  type LocalMigration,
  loadHostedSchema,
  loadLocalSchema,
  type MigrationReport,
} from './migrations.ts';
import { startTestServer } from './test-server.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-local-database-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));
afterEach(() => {
  vi.restoreAllMocks();
});

// Engines start slowly while other tests keep every processor busy.
vi.setConfig({ testTimeout: 60_000 });

const schema = loadLocalSchema();

/** Not the one of other tests, which keep the schema as it is. */
const { db } = await openEmbeddedDatabase(path.join(folder, 'own'), schema);
afterAll(() => db.close());

/** What the process writes to its log. */
function listen(): () => string {
  const write = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  return () => write.mock.calls.map(([text]) => String(text)).join('');
}

async function countOf(db: LocalDb, table: string): Promise<number> {
  const { rows } = await db.query<{ n: number }>(`select count(*) as n from ${table}`);
  return rows[0]?.n ?? -1;
}

test('a new database has the schema, and keeps it over starts', async () => {
  const dataDir = path.join(folder, 'new');
  const first = await openEmbeddedDatabase(dataDir, schema);
  expect(first.migrations).toEqual({ applied: ['local_schema.sql'], failed: [], skipped: 0 });
  await first.db.query("insert into auth.users (email) values ('ida@example.com')");

  // Two engines over the same files would destroy them.
  const second = openEmbeddedDatabase(dataDir, schema);
  await expect(second).rejects.toThrow('is in use by another process');
  await first.db.close();

  const { db, migrations } = await openEmbeddedDatabase(dataDir, schema);
  expect(migrations).toEqual({ applied: [], failed: [], skipped: 1 });
  expect(await countOf(db, 'auth.users')).toBe(1);
  await db.close();
});

test('a folder with other files is left alone', async () => {
  const foreign = path.join(folder, 'foreign');
  fs.mkdirSync(foreign);
  fs.writeFileSync(path.join(foreign, 'thesis.txt'), 'x');
  await expect(openEmbeddedDatabase(foreign, schema)).rejects.toThrow('choose an empty folder');
  expect(fs.readdirSync(foreign)).toEqual(['thesis.txt']);
});

test('a changed schema is applied whole or not at all, and other scripts once', async () => {
  const once: LocalMigration = { name: 'z.sql', sql: 'create table z ()', idempotent: false };
  const [{ name, sql }] = schema as [LocalMigration];
  const changed = (change: string) => ({ name, sql: `${sql};\n${change}`, idempotent: true });

  const log = listen();
  const faulty = changed('create table half_done (); create table half_done ();');
  for (const _ of ['the first start', 'the next one, with the same text']) {
    await expect(applyMigrations(db, [faulty])).rejects.toThrow(
      `The co-founder's local database schema could not be applied (${name}): relation "half_done" already exists`,
    );
  }
  expect(log()).toContain('applying again what failed at the last attempt');

  const mended = changed('create table if not exists half_done ();');
  const failing = { ...once, name: 'x.sql', sql: 'create table x (); select 1 / 0' };
  const failed = [{ name: 'x.sql', error: 'division by zero' }];
  const hosted = loadHostedSchema()[0] as LocalMigration;
  const passes: [LocalMigration[], MigrationReport][] = [
    [[hosted], { applied: [hosted.name], failed: [], skipped: 0 }],
    [[{ ...hosted, sql: `${hosted.sql}\n` }], { applied: [hosted.name], failed: [], skipped: 0 }],
    [[once, mended], { applied: [name, 'z.sql'], failed: [], skipped: 0 }],
    [[once, mended], { applied: [], failed: [], skipped: 2 }],
    [[{ ...once, sql: 'create table y ()' }], { applied: [], failed: [], skipped: 1 }],
    [[failing], { applied: [], failed, skipped: 0 }],
    [[failing], { applied: [], failed: [], skipped: 1 }],
    [[{ ...failing, sql: 'create table x ()' }], { applied: ['x.sql'], failed: [], skipped: 0 }],
  ];
  for (const [migrations, report] of passes) {
    expect(await applyMigrations(db, migrations)).toEqual(report);
  }

  // A server may have sign-in functions of its own.
  await db.exec('drop function auth.uid; create function auth.uid(i int) returns int return 1');
  await applyMigrations(db, [{ ...once, name: 'w.sql', sql: 'create table w ()' }]);
  expect(await countOf(db, "pg_proc where proname = 'uid'")).toBe(1);

  await applyMigrations(db, schema);
  await db.exec('drop schema auth cascade');
  await applyMigrations(db, schema);
  expect(await countOf(db, 'auth.users')).toBe(0);
});

test('a transaction keeps all or nothing, and nobody else comes between', async () => {
  await db.exec('create table t (i integer unique)');
  const insert = (statements: Pick<LocalDb, 'query'>, i: number) =>
    statements.query('insert into t values ($1)', [i]);

  const rolledBack = db.transaction(async (transaction) => {
    await insert(transaction, 1);
    await new Promise((resolve) => setTimeout(resolve, 20));
    throw new Error('changed my mind');
  });
  const beside = insert(db, 2);
  await expect(rolledBack).rejects.toThrow('changed my mind');
  await beside;
  expect((await db.query('select i from t')).rows).toEqual([{ i: 2 }]);

  const swallowed = db.transaction(async (transaction) => {
    await insert(transaction, 3);
    await insert(transaction, 2).catch(() => 'a failure that nobody minds');
  });
  await expect(swallowed).rejects.toThrow('rolled back');
  await expect(db.transaction(() => insert(db, 4))).rejects.toThrow('only its own statements');
  expect(await countOf(db, 't')).toBe(1);
});

test('a loop of statements lets the rest of the process run', async () => {
  const loopUntilTimer = async (statements: Pick<LocalDb, 'query'>) => {
    let hasRung = false;
    setTimeout(() => {
      hasRung = true;
    }, 1);
    const end = performance.now() + 10_000;
    while (!hasRung && performance.now() < end) await statements.query('select 1');
    return hasRung;
  };
  expect(await loopUntilTimer(db)).toBe(true);
  expect(await db.transaction(loopUntilTimer)).toBe(true);
});

test('what can wait lets a page ask all its questions first', async () => {
  const order: string[] = [];
  const page = async () => {
    for (const question of ['1', '2', '3', '4']) {
      order.push(question);
      await db.query('select 1');
      await new Promise((resolve) => setTimeout(resolve, 2));
    }
  };
  const others = async () => {
    for (const name of ['a', 'b']) {
      await db.queryLater('select 1');
      order.push(name);
    }
  };
  await Promise.all([page(), others()]);
  expect(order.join('')).toBe('1234ab');
});

test('a killed process loses nothing that it had saved', async () => {
  const dataDir = path.join(folder, 'killed');
  const importOf = (module: string) =>
    `await import(${JSON.stringify(path.join(import.meta.dirname, module))})`;
  const program = `
    const { openEmbeddedDatabase } = ${importOf('local-database.ts')};
    const { loadLocalSchema } = ${importOf('migrations.ts')};
    const { db } = await openEmbeddedDatabase(${JSON.stringify(dataDir)}, loadLocalSchema());
    await db.exec('create table t (i integer, text text)');
    for (let i = 1; ; i += 1) {
      await db.query("insert into t values ($1, repeat('x', 500))", [i]);
      process.stdout.write(i + '\\n');
    }`;
  const child = spawn(process.execPath, ['--input-type=module', '-e', program], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  onTestFinished(() => {
    child.kill('SIGKILL');
  });
  let output = '';
  child.stdout.on('data', (text) => {
    output += text;
    if (output.length > 5000) child.kill('SIGKILL');
  });
  await new Promise((resolve) => child.on('close', resolve));
  const saved = Number(output.slice(0, output.lastIndexOf('\n')).split('\n').at(-1));

  const log = listen();
  const { db } = await openEmbeddedDatabase(dataDir, schema);
  expect(log()).toContain('ended without closing the database; recovering what it saved');
  expect(saved).toBeGreaterThan(500);
  expect(await countOf(db, 't')).toBeGreaterThanOrEqual(saved);
  await db.close();
});

test('a full disk stops the database, which goes on with all rows once there is space', async () => {
  const { db } = await openEmbeddedDatabase(path.join(folder, 'full'), schema);
  await db.exec('create table t (i integer, text text)');

  const write = fs.writeSync as (...all: unknown[]) => number;
  const disk = vi.spyOn(fs, 'writeSync').mockImplementation(((...all: unknown[]) => {
    const [file, , , length, position] = all as [number, unknown, unknown, number, number];
    if (position + length <= fs.fstatSync(file).size) return write(...all);
    throw Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' });
  }) as typeof fs.writeSync);
  let saved = 0;
  const fill = async () => {
    for (;;) {
      await db.query("insert into t select 1, repeat('x', 500) from generate_series(1, 100)");
      saved += 100;
    }
  };
  await expect(fill()).rejects.toThrow(/No space left on device/);
  // The engine's own log can't grow either: it stops, and says why to whoever comes next.
  const flood = db.query("select pg_logical_emit_message(false, 'x', repeat('x', 40000000))");
  await expect(flood).rejects.toThrow('The disk is full');
  await expect(countOf(db, 't')).rejects.toThrow('The disk is full');

  disk.mockRestore();
  const log = listen();
  const now = Date.now();
  vi.spyOn(Date, 'now').mockReturnValue(now + 60_000);
  expect(await countOf(db, 't')).toBe(saved);
  expect(log()).toContain('recovering what it saved');
  await db.close();
});

test('a server with vectors holds the whole schema, and is called again after it was away', async () => {
  const { PGlite } = await import('@electric-sql/pglite');
  const { vector } = await import('@electric-sql/pglite-pgvector');
  const { PGLiteSocketServer } = await import('@electric-sql/pglite-socket');
  const engine = await PGlite.create({ extensions: { vector } });
  const server = new PGLiteSocketServer({ db: engine, host: '127.0.0.1', port: 0 });
  await server.start();
  const address = server.getServerConn();
  const connectionString = `postgres://postgres@${address}/postgres`;
  const { db, migrations } = await openLocalDatabase(
    { kind: 'postgres', connectionString },
    schema,
  );
  expect(migrations.applied).toEqual(['local_schema.sql']);
  await db.query(
    `insert into cofounder_memory_facts (owner_email, key, value, embedding)
     values ('ida@example.com', 'k', 'v', array_fill(1, array[1536])::vector)`,
  );
  const { rows } = await db.query(
    `select value from match_memory_facts(array_fill(2, array[1536])::vector, 'ida@example.com')`,
  );
  expect(rows).toEqual([{ value: 'v' }]);

  await server.stop();
  await expect(countOf(db, 'cofounder_memory_facts')).rejects.toThrow();
  const again = new PGLiteSocketServer({
    db: engine,
    host: '127.0.0.1',
    port: Number(address.split(':')[1]),
  });
  await again.start();
  const now = Date.now();
  vi.spyOn(Date, 'now').mockReturnValue(now + 60_000);
  expect(await countOf(db, 'cofounder_memory_facts')).toBe(1);
  await db.close();
  await again.stop();
  await engine.close();
});

test('a server without vectors is refused with its own words', async () => {
  const server = await startTestServer();
  const storage = { kind: 'postgres', connectionString: server.url } as const;
  await expect(openLocalDatabase(storage, schema)).rejects.toThrow(/vector/);
  const db = await openPostgres(server.url);
  const { rows } = await db.query(
    'select count(*) as n from pg_stat_activity where datname is not null',
  );
  expect(rows).toEqual([{ n: 1 }]);
  await db.close();
  await server.stop();
  await expect(openLocalDatabase(storage, schema)).rejects.toThrow('ECONNREFUSED');
});
