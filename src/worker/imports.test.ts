import { copyFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';
import { beginImport } from './connector-import.ts';
import { type ImportPlan, planImport } from './import-statement.ts';
import { seedLocalOwner } from './owner-seed.ts';

const { db, clear } = await testDatabase();
beforeEach(clear);

const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-import-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const id = (n: number) => `00000000-0000-4000-8000-${String(n).padStart(12, '0')}`;
const owner = { userId: id(1), email: 'ida@example.com' };

async function importConnector(_: typeof db, files: string[], as: typeof owner) {
  const { finish, ...result } = await beginImport(db, files, as);
  await finish();
  return result;
}

async function valuesOf(sql: string): Promise<unknown[][]> {
  return (await db.query(sql)).rows.map((row) => Object.values(row));
}

test('the copy of a file follows its corrections and leaves other owners alone', async () => {
  const file = path.join(folder, 'store.db');
  const source = new DatabaseSync(file);
  source.exec(`
    create table asc_daily_metrics (app_apple_id text, metric_date text, downloads real, unheard_of);
    create table google_play_reviews (package_name text, review_id text, star_rating integer);
    create table other (a);
    create table missing_days (source_table text, app_id text, metric_date text);
    insert into missing_days values ('asc_daily_metrics', '', '2026-01-04'), ('asc_daily_metrics', '', '2026-01-05');
    insert into asc_daily_metrics values
      ('7', '2026-01-01', 1, 0), ('8', '2026-01-01', 2, 0), ('7', '2026-01-02', 3, 0),
      ('7', '2026-01-03', 4, 0)`);
  const files = [path.join(folder, 'missing.db'), file];
  const stranger = { userId: id(2), email: 'max@example.com' };
  await importConnector(db, files, stranger);
  expect(await importConnector(db, files, owner)).toEqual({
    rows: 4,
    tables: 1,
    details: [
      { file: 'store.db', table: 'asc_daily_metrics', rows: 4 },
      { file: 'store.db', table: 'google_play_reviews', rows: 0 },
    ],
  });

  // One app's row, then a whole day in between and a day before the first.
  source.exec(`
    delete from asc_daily_metrics where app_apple_id = '8' or metric_date = '2026-01-02';
    update asc_daily_metrics set downloads = 5 where metric_date = '2026-01-03';
    delete from missing_days where metric_date = '2026-01-04'`);
  await db.query(
    `insert into asc_daily_metrics (user_id, app_apple_id, metric_date, downloads)
     values ($1, '7', '2025-12-31', 9)`,
    [owner.userId],
  );
  await importConnector(db, files, owner);
  source.close();
  const rowsOf = (userId: string) =>
    valuesOf(
      `select app_apple_id, metric_date, downloads::integer from asc_daily_metrics
       where user_id = '${userId}' order by 2, 1`,
    );
  expect(await rowsOf(owner.userId)).toEqual([
    ['7', '2025-12-31', 9],
    ['7', '2026-01-01', 1],
    ['7', '2026-01-03', 5],
  ]);
  expect(await rowsOf(stranger.userId)).toHaveLength(4);
  const missing = await valuesOf('select user_id, metric_date from missing_days order by 1, 2');
  expect(missing).toEqual([
    [owner.userId, '2026-01-05'],
    [stranger.userId, '2026-01-04'],
    [stranger.userId, '2026-01-05'],
  ]);
});

test('corrections arrive also where a table takes several statements', async () => {
  const rows = Array.from({ length: 1300 }, (_, n) => ({
    app_apple_id: String(n % 13),
    metric_date: new Date(Date.UTC(2026, 0, 1 + Math.floor(n / 13))).toISOString().slice(0, 10),
    downloads: n,
  }));
  const file = path.join(folder, 'several.db');
  const source = new DatabaseSync(file);
  source.exec(
    'create table asc_daily_metrics (app_apple_id text, metric_date text, downloads real)',
  );
  const importRows = (some: typeof rows) => {
    source.exec('begin; delete from asc_daily_metrics');
    const insert = source.prepare('insert into asc_daily_metrics values (?, ?, ?)');
    for (const row of some) insert.run(...Object.values(row));
    source.exec('commit');
    return importConnector(db, [file], owner);
  };
  expect(await importRows(rows)).toMatchObject({ rows: 1300 });
  const [first] = rows as [(typeof rows)[0]];
  const doubled = { ...first, downloads: 77 };
  await importRows([
    first,
    doubled,
    ...rows.slice(1).filter(({ downloads }) => downloads % 10 > 0),
  ]);
  expect(
    await valuesOf(
      'select count(*) as n, min(downloads)::integer, count(*) filter (where downloads = 77) as same from asc_daily_metrics',
    ),
  ).toEqual([[1171, 1, 2]]);

  // What a correction took away comes back with the next one, and all that is the same stays.
  const copy = () =>
    valuesOf('select app_apple_id, downloads::integer from asc_daily_metrics order by 2');
  const original = rows.map(({ app_apple_id, downloads }) => [app_apple_id, downloads]);
  for (let round = 0; round < 2; round += 1) {
    await importRows(rows);
    expect(await copy()).toEqual(original);
  }
  source.close();
});

test('days that nobody has written since stay unread, the newest come first, and a file of yesterday counts again', async () => {
  vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'orvanta-import-')));
  const { closeConnectorStore, DB_PATHS } = await import('#main/databases/connector-store.ts');
  const { appStoreDb } = await import('#main/datasets/app-store-connect/tables.ts');
  const file = DB_PATHS.app_store_connect;
  const write = (day: string, downloads: number) =>
    appStoreDb().exec(`insert or replace into asc_daily_metrics (app_apple_id, metric_date, downloads)
      values ('7', '${day}', ${downloads})`);
  const [old, recent] = [isoDaysAgo(200), isoDaysAgo(2)];
  const copy = () =>
    valuesOf('select metric_date, downloads::integer from asc_daily_metrics order by 1');
  write(old, 1);
  write(recent, 2);
  const { finish, rows } = await beginImport(db, [file], owner);
  expect(rows).toBe(2);
  expect(await copy()).toEqual([[recent, 2]]);
  await finish();
  expect(await copy()).toEqual([
    [old, 1],
    [recent, 2],
  ]);

  // Only a day that is read again is put right.
  await db.exec('update asc_daily_metrics set downloads = 0');
  await importConnector(db, [file], owner);
  expect(await copy()).toEqual([
    [old, 0],
    [recent, 0],
  ]);
  closeConnectorStore();
  copyFileSync(file, `${file}.yesterday`);
  write(recent, 3);
  await importConnector(db, [file], owner);
  expect(await copy()).toEqual([
    [old, 0],
    [recent, 3],
  ]);
  closeConnectorStore();
  copyFileSync(`${file}.yesterday`, file);
  await importConnector(db, [file], owner);
  expect(await copy()).toEqual([
    [old, 0],
    [recent, 2],
  ]);
});

test("the copies of RevenueCat's figures hold what the last sync could reach, and no more", async () => {
  const file = path.join(folder, 'monetization.db');
  const source = new DatabaseSync(file);
  source.exec(`
    create table revenuecat_overview_metrics (project_id, metric_id, value, last_synced_at);
    create table revenuecat_chart_points (project_id, chart_name, metric_date, value, raw_json);
    insert into revenuecat_overview_metrics values ('a', 'mrr', 10, 'x'), ('b', 'mrr', 5, 'x');
    insert into revenuecat_chart_points values
      ('b', 'mrr', '2026-01-01', 4, ''), ('a', 'mrr', '2026-01-02', 9, ''),
      ('a', 'mrr', '2026-01-03', 10, ''), ('b', 'mrr', '2026-01-04', 5, '')`);
  const stranger = { userId: id(2), email: 'max@example.com' };
  const copy = async ({ email } = owner) => [
    ...(await valuesOf(`select project_id, value::integer from revenuecat_overview_snapshots
      where owner_email = '${email}' order by 1`)),
    ...(await valuesOf(`select project_id, metric_date, value::integer
      from revenuecat_chart_daily_metrics where owner_email = '${email}' order by 2`)),
  ];
  for (const one of [owner, stranger]) await importConnector(db, [file], one);
  const everything = await copy(stranger);
  expect(everything).toHaveLength(6);
  // They come along when their owner's address changes.
  const renamed = { ...stranger, email: 'maximilian@example.com' };
  await importConnector(db, [file], renamed);
  expect(await copy(renamed)).toEqual(everything);

  source.exec(`
    delete from revenuecat_overview_metrics where project_id = 'b';
    delete from revenuecat_chart_points where project_id = 'b'`);
  await importConnector(db, [file], owner);
  expect(await copy()).toEqual([
    ['a', 10],
    ['a', '2026-01-02', 9],
    ['a', '2026-01-03', 10],
  ]);
  source.exec('delete from revenuecat_overview_metrics; delete from revenuecat_chart_points');
  await importConnector(db, [file], owner);
  source.close();
  expect(await copy()).toEqual([]);
  expect(await copy(stranger)).toEqual(everything);
});

test('values take the form of the local columns', async () => {
  await db.exec(`
    create table import_target (
      id uuid primary key default gen_random_uuid(), owner_email text not null, key text not null,
      flag boolean, list jsonb, note jsonb, amount integer not null, word text not null,
      words text[] not null, number integer, fraction numeric, unique (owner_email, key));
    create table import_keyless (id uuid primary key, key text)`);
  const source = new DatabaseSync(':memory:');
  source.exec(`create table rows as
    select 'theirs' as id, 'a' as key, 1 as flag, '[1, 2]' as list, 'plain' as note, null as word,
      12.0 as number, 0.1 + 0.2 as fraction`);
  const names = 'id,key,flag,list,note,word,number,fraction'.split(',');
  const planFor = (table: string) => planImport(db, table, names, { owner, isWhole: false });
  const plan = (await planFor('import_target')) as ImportPlan;
  const { records } =
    source.prepare(`select json_array(${plan.record}) as records from rows`).get() ?? {};
  await db.query(plan.sql, [owner.userId, 'import_target', '[]', records]);
  const values = 'flag, list, note, amount, word, words, number, fraction';
  expect(await valuesOf(`select ${values} from import_target`)).toEqual([
    [true, [1, 2], 'plain', 0, '', [], 12, String(0.1 + 0.2)],
  ]);
  expect(await planFor('import_keyless')).toBe('no unique key covered by the connector columns');
  expect(await planFor('import_nowhere')).toBe('table not in local schema');
  await db.exec('drop table import_target, import_keyless');
});

test('the seed names the owner, and what it lacks gets no briefings', async () => {
  const user = { id: id(1), email: 'ida@example.com' };
  const seed = (apps: Record<string, unknown>[], as = user) =>
    seedLocalOwner(db, as, { fullName: 'Ida', apps });
  const apps = () =>
    valuesOf(
      'select id, user_id, app_id, store_app_id, app_name, cofounder_enabled from user_apps order by id',
    );
  expect(await seed([])).toEqual({ apps: 0 });
  const app = { id: id(10), app_id: 7, store_app_id: '7', app_name: 'Lumen' };
  const other = { id: id(11), app_id: 8, user_id: id(99), unheard_of: 1, cofounder_enabled: true };
  expect(await seed([app, other])).toEqual({ apps: 2 });
  expect(await seed([app, other])).toEqual({ apps: 2 });
  expect(await apps()).toEqual([
    [id(10), id(1), 7, '7', 'Lumen', null],
    [id(11), id(1), 8, null, null, true],
  ]);

  // Removed and added again, while the other was removed for good.
  await db.exec(`
    insert into cofounder_actions (owner_email, app_id, fingerprint, action_type, payload, status) values
      ('ida@example.com', '7', 'a', 'linear_issue', '{}', 'proposed'),
      ('ida@example.com', '8', 'b', 'linear_issue', '{}', 'proposed'),
      ('ida@example.com', '8', 'c', 'linear_issue', '{}', 'applied')`);
  await seed([{ ...app, id: id(12) }]);
  expect(await valuesOf('select fingerprint from cofounder_actions order by 1')).toEqual([
    ['a'],
    ['c'],
  ]);
  expect(await apps()).toMatchObject([
    [id(10), id(1), null, null, 'Lumen', false],
    [id(11), id(1), null, null, null, false],
    [id(12), id(1), 7, '7', 'Lumen', true],
  ]);

  // The same person with an account made anew.
  expect(await resolveWebUserIdByEmail(user.email)).toBe(id(1));
  await seed([], { ...user, id: id(2) });
  expect(await resolveWebUserIdByEmail(user.email)).toBe(id(2));
});
