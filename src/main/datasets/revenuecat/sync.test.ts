import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { createCompany } from '../../../../demo/company.ts';
import { type RevenueCatService, startRevenueCat } from '../../../../demo/revenuecat.ts';
import { attributedRevenue, CHARTS } from '../../../../demo/revenuecat-figures.ts';

// The store's folder is settled when its module loads.
const home = mkdtempSync(path.join(tmpdir(), 'revenuecat-'));
vi.stubEnv('HOME', home);
vi.stubEnv('ORVANTA_USER_DATA', home);
vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '');
const keyStore = await import('./keys.ts');
const attribution = await import('./attribution.ts');
const { syncRevenueCat } = await import('./sync.ts');
const { readStore } = await import('#main/databases/store-reader.ts');
const { closeConnectorStore, DB_PATHS, getDb } = await import('#main/databases/connector-store.ts');

const company = createCompany({ days: 30, countries: 3 });
let revenueCat: RevenueCatService;
const log = () => undefined;

beforeAll(async () => {
  revenueCat = await startRevenueCat(company, 110);
  for (const [name, value] of Object.entries(revenueCat.variables)) vi.stubEnv(name, value);
});
afterEach(() => revenueCat.recover());
afterAll(async () => {
  closeConnectorStore();
  vi.unstubAllEnvs();
  await revenueCat.close();
});

const keys = () => revenueCat.projects.map((project) => project.secretKey);
const count = (table: string) => getDb().prepare(`SELECT COUNT(*) AS n FROM ${table}`).get()?.n;
const everything = () =>
  ['revenue_daily', 'chart_points', 'transactions', 'customers'].map((table) =>
    getDb()
      .prepare(`SELECT * FROM revenuecat_${table} ORDER BY 1, 2, 3`)
      .all()
      .map(({ last_synced_at: _, ...row }) => row),
  );

test('a sync stores what the company earned, and a second one changes nothing', async () => {
  const result = await syncRevenueCat(keys(), log);
  expect(result).toMatchObject({
    failures: [],
    message: `Synced RevenueCat (3 projects, ${result.rows.toLocaleString('en-US')} rows).`,
  });

  const points = getDb().prepare(
    'SELECT metric_date, value FROM revenuecat_chart_points WHERE project_id = ? AND chart_name = ? ORDER BY metric_date',
  );
  for (const { id, app } of revenueCat.projects) {
    for (const name of ['revenue', 'mrr', 'customers_new']) {
      const expected = company.days.map((day) => ({
        metric_date: day,
        value: CHARTS[name]?.valueOn(company, app, day),
      }));
      expect(points.all(id, name)).toEqual(expected);
    }
  }

  // One keyword leads to several apps, which each have what it earned for them.
  const day = company.lastDay;
  const window = { from: day, to: day };
  for (const level of ['campaign', 'keyword'] as const) {
    const stored =
      readStore('monetization', (db) => attribution.readSegmentRevenue(db, level, window)) ?? [];
    for (const { id, app } of revenueCat.projects) {
      const earned = attributedRevenue(company, app, day, `attribution_${level}`);
      const own = stored.filter((row) => row.projectId === id);
      expect(Object.fromEntries(own.map((row) => [row.id, row.revenue]))).toEqual(
        Object.fromEntries(earned),
      );
    }
  }

  // Those who only test the app are customers, but buy nothing.
  expect(count('revenuecat_customers')).toBe(330);
  expect(count('revenuecat_transactions')).toBe(3 * (110 - 11 + 22));
  const types = getDb()
    .prepare('SELECT DISTINCT type FROM revenuecat_transactions ORDER BY 1')
    .all();
  expect(types.map((row) => row.type)).toEqual(['new', 'purchase', 'renewal', 'trial']);

  const before = everything();
  expect((await syncRevenueCat(keys(), log)).rows).toBe(result.rows);
  expect(everything()).toEqual(before);
});

test('the project that was read longest ago comes first', async () => {
  const last = revenueCat.projects.at(-1)?.id ?? '';
  getDb()
    .prepare("UPDATE revenuecat_projects SET last_synced_at = '2026-01-01' WHERE project_id = ?")
    .run(last);
  revenueCat.requests.length = 0;
  await syncRevenueCat(keys(), log);
  expect(revenueCat.requests.find((path) => path.includes('/metrics/'))).toContain(last);
});

test('keywords are attributed, projects as a whole are not', () => {
  const window = { from: '', to: '9999' };
  const rows =
    readStore('monetization', (db) => attribution.readSegmentRevenue(db, 'keyword', window)) ?? [];
  const names = rows.map((row) => row.name);
  expect(names).toContain('surf forecast');
  expect(names.filter((name) => company.apps.some((app) => app.name === name))).toEqual([]);
  expect(readStore('monetization', attribution.hasAppleAdsRevenueSegments)).toBe(true);
});

test('what fails keeps the data of its last good sync, and is named', async () => {
  const before = everything();
  // Else only some customers would have their turn.
  getDb().exec("UPDATE revenuecat_customers SET last_synced_at = ''");
  const [first, second, third] = revenueCat.projects;
  revenueCat.fail({ on: `/projects/${second?.id}/charts/mrr`, status: 500, times: 3 });
  revenueCat.fail({ on: `/projects/${first?.id}/charts/revenue/options`, status: 503, times: 3 });
  revenueCat.fail({ on: '/customer-0-0007/purchases', cut: true, times: 3 });
  const result = await syncRevenueCat(
    [first?.secretKey ?? '', 'sk_refused', revenueCat.accountKey],
    log,
  );
  expect(result.message).toContain('2 projects');
  expect(result.failures).toEqual([
    { message: '1 key: Invalid API key.', kind: 'auth' },
    { message: `${second?.name}: The request failed.`, kind: 'unavailable' },
    { message: 'The transactions of 1 customer could not be read.', kind: null },
  ]);
  expect(everything()).toEqual(before);
  const remembered = keyStore.readRevenueCatKeyProjects();
  expect(remembered.get(keyStore.revenueCatKeyId('sk_refused'))).toMatchObject({
    projects: [],
    error: 'Invalid API key.',
  });

  // A project that no key reaches any more goes once every key answers.
  await syncRevenueCat([third?.secretKey ?? ''], log);
  expect(count('revenuecat_projects')).toBe(1);
  expect(count('revenuecat_customers')).toBe(110);
});

test('of many projects purchases are read in turn, those that may have changed first', async () => {
  const many = createCompany({ apps: 11, days: 2, countries: 1 });
  const busy = await startRevenueCat(many, 230);
  const [project] = busy.projects;
  for (const [name, value] of Object.entries(busy.variables)) vi.stubEnv(name, value);
  const read = async () => {
    busy.requests.length = 0;
    await syncRevenueCat([busy.accountKey], log);
    const asked = busy.requests.filter((path) => path.includes(`/projects/${project?.id}/`));
    return new Set(asked.flatMap((path) => /customers\/(.+)\/purchases/.exec(path)?.[1] ?? []));
  };
  const first = await read();
  expect(first.size).toBe(200);
  const bought = Number(count('revenuecat_transactions'));

  const [changed = ''] = first;
  getDb().exec(
    `UPDATE revenuecat_customers SET last_synced_at = '2026-01-01' WHERE last_synced_at = '';
     UPDATE revenuecat_customers SET last_seen_at = 1 WHERE customer_id = '${changed}'`,
  );
  const second = await read();
  expect(second.has(changed)).toBe(true);
  expect(second.size).toBeLessThan(40);
  expect(second.difference(first).size).toBe(25);
  expect(count('revenuecat_transactions')).toBeGreaterThan(bought);

  // More have changed than one sync can read: the others are the next one's.
  getDb().exec('UPDATE revenuecat_customers SET last_seen_at = 1');
  const [third, fourth] = [await read(), await read()];
  expect([third.size, third.union(fourth).size]).toEqual([200, 230]);
  await busy.close();
  for (const [name, value] of Object.entries(revenueCat.variables)) vi.stubEnv(name, value);
});

test('what ads earned comes in the currency of the ad account', async () => {
  attribution.rememberAdsCurrency('EUR');
  await syncRevenueCat([revenueCat.projects[2]?.secretKey ?? ''], log);
  const currencies = getDb()
    .prepare(
      "SELECT DISTINCT currency, segment_id GLOB '*:revenue' AS whole FROM revenuecat_revenue_daily",
    )
    .all();
  expect(currencies.map((row) => `${row.currency} ${row.whole}`).sort()).toEqual([
    'EUR 0',
    'USD 1',
  ]);
});

test.each([
  [[], 'RevenueCat is not connected.'],
  [['sk_refused', ' sk_refused '], 'Invalid API key.'],
  [['sk_a', 'sk_b'], 'None of the 2 RevenueCat keys could be synced: Invalid API key.'],
])('with the keys %j nothing is synced', async (apiKeys, message) => {
  await expect(syncRevenueCat(apiKeys, log)).rejects.toThrow(message);
});

test('the key list keeps its order in the keychain', async () => {
  const list = keyStore.normalizeRevenueCatKeys(' sk_a ', '["sk_b ", "sk_a", 7, "", "sk_c"]');
  expect(list).toEqual(['sk_a', 'sk_b', 'sk_c']);
  expect(keyStore.normalizeRevenueCatKeys(null, '["cut')).toEqual([]);
  for (const keysToSave of [list, ['sk_b'], []]) {
    await keyStore.writeRevenueCatKeys(keysToSave);
    expect(await keyStore.listRevenueCatKeys()).toEqual(keysToSave);
  }
  const secret = keys()[0] ?? '';
  expect(secret).not.toContain(keyStore.revenueCatKeyPreview(secret));
  expect(keyStore.revenueCatKeyId(secret)).not.toContain(secret);
});

test('what a key reached is remembered and forgotten with it', async () => {
  const projects = await keyStore.fetchRevenueCatProjects(revenueCat.accountKey);
  keyStore.recordRevenueCatKeyProjects('all', { keyId: 'all', projects });
  keyStore.recordRevenueCatKeyProjects('none', { keyId: 'none', projects: [] });
  const remembered = keyStore.readRevenueCatKeyProjects();
  expect(remembered.get('all')?.projects.map((one) => one.projectName)).toEqual(
    company.apps.map((app) => app.name).sort(),
  );
  expect(remembered.get('none')).toMatchObject({ projects: [], error: 'No projects' });
  const [first] = revenueCat.projects;
  attribution.rememberAppBundles(new Map([['7', 'its.bundle']]));
  attribution.rememberProjectBundles(new Map([[first?.id ?? '', ['its.bundle']]]));
  const ownerOf7 = () => readStore('monetization', attribution.readAppProjects)?.get('7');
  expect(ownerOf7()).toBe(first?.id);
  keyStore.forgetRevenueCatKeyProjects('all');
  expect(keyStore.readRevenueCatKeyProjects().has('all')).toBe(false);
  expect(ownerOf7()).toBeUndefined();
  expect(DB_PATHS.monetization.startsWith(home)).toBe(true);
});
