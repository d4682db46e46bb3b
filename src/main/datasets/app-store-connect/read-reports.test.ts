import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { daysBetween, isoDaysAgo } from '#common/days.ts';
import { isHourSpent } from '#integrations/app-store-connect/client/hourly-limit.ts';
import {
  type AppStoreConnectService,
  startAppStoreConnect,
} from '../../../../demo/app-store-connect.ts';
import { createCompany } from '../../../../demo/company.ts';
import { type ExchangeRateService, startExchangeRates } from '../../../../demo/exchange-rates.ts';

const home = mkdtempSync(path.join(tmpdir(), 'read-reports-'));
vi.stubEnv('HOME', home);
vi.stubEnv('ORVANTA_USER_DATA', home);
vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '');
const { writeKeychain } = await import('#shell/keychain.ts');
const { CREDENTIALS_ACCOUNT, CREDENTIALS_SERVICE } = await import(
  '#main/databases/connector-store.ts'
);
const { appStoreDb } = await import('./tables.ts');
const { newestSalesDay } = await import('./rows.ts');
const { syncAppStoreConnect } = await import('./sync.ts');

const company = createCompany({ days: 20, countries: 2 });
let rates: ExchangeRateService;

async function connect(
  requestsAnHour?: number,
  account = company,
): Promise<AppStoreConnectService> {
  const store = await startAppStoreConnect(account, { requestsAnHour });
  for (const [name, value] of Object.entries(store.variables)) vi.stubEnv(name, value);
  const blob = JSON.stringify({ appStoreConnect: store.credentials });
  const text = Buffer.from(blob).toString('base64');
  await writeKeychain(CREDENTIALS_SERVICE, CREDENTIALS_ACCOUNT, text);
  return store;
}

beforeAll(async () => {
  rates = await startExchangeRates();
  for (const [name, value] of Object.entries(rates.variables)) vi.stubEnv(name, value);
});
afterAll(() => rates.close());

const sync = () => syncAppStoreConnect({ provider: 'app_store_connect', capability: 'analytics' });
const TABLES = ['daily_metrics', 'subscription_metrics_daily', 'analytics_source_metrics'];
const everything = () =>
  TABLES.map((name) => appStoreDb().prepare(`SELECT * FROM asc_${name} ORDER BY 1, 2, 3`).all());

test('Apple is asked for what is new or may still be corrected', async () => {
  const store = await connect();
  await sync();
  const stored = everything();
  const asked = (part: string) => store.requests.filter((request) => request.includes(part));

  store.requests.length = 0;
  expect((await sync()).failures).toEqual([]);
  // The newest six, and every tenth of the older ones.
  expect(asked('salesReports')).toHaveLength(3 * (6 + 9));
  expect(asked('analytics')).toEqual([]);
  expect(everything()).toEqual(stored);

  // As if the last sync had been yesterday's.
  appStoreDb().exec(
    `UPDATE read_reports SET day = '${isoDaysAgo(1)}' WHERE report LIKE 'visits %';
     DELETE FROM asc_analytics_source_metrics WHERE metric_date = '${isoDaysAgo(2)}'`,
  );
  store.requests.length = 0;
  await sync();
  expect(asked('/segments')).toHaveLength(2 * company.apps.length);
  expect(everything()).toEqual(stored);
  await store.close();
});

test('whoever comes back from another account has all of their sales again', async () => {
  const sales = () => appStoreDb().prepare('SELECT * FROM asc_daily_metrics ORDER BY 1, 3').all();
  const stored = sales();
  const [, , app] = company.apps;
  const other = { ...company, vendorNumber: '81111111', apps: app ? [app] : [] };
  for (const account of [other, company]) {
    const store = await connect(undefined, account);
    await sync();
    expect(sales().length === stored.length).toBe(account === company);
    await store.close();
  }
  expect(sales()).toEqual(stored);
});

test('after regular sales the newest days without a report are late, not without sales', async () => {
  const late = daysBetween(isoDaysAgo(4), isoDaysAgo(1));
  appStoreDb().exec(`DELETE FROM asc_daily_metrics WHERE metric_date >= '${late[0]}'`);
  const store = await connect();
  for (const day of late) store.fail({ on: `reportDate%5D=${day}`, status: 404, times: 9 });
  await sync();
  expect(newestSalesDay()).toBe(isoDaysAgo(5));
  store.recover();
  await sync();
  expect(newestSalesDay()).toBe(company.lastDay);
  await store.close();
});

test('visits whose files are gone before they were read are missing, not none', async () => {
  appStoreDb().exec(
    `UPDATE read_reports SET day = '${isoDaysAgo(40)}' WHERE report GLOB 'visits *'`,
  );
  const store = await connect();
  const lost = () =>
    appStoreDb().prepare('SELECT DISTINCT metric_date AS day FROM missing_days ORDER BY 1').all();
  // Those of the company's first day are the oldest that a file tells of.
  const expected = daysBetween(isoDaysAgo(41), isoDaysAgo(22)).map((day) => ({ day }));
  for (const _ of ['first', 'second']) {
    await sync();
    expect(lost()).toEqual(expected);
  }
  await store.close();
});

test('files that Apple still lists and has no longer cost an app none of the others', async () => {
  const store = await connect();
  const readAnew = () => {
    appStoreDb().exec("DELETE FROM read_reports WHERE report GLOB 'visits *'");
    return sync();
  };
  await readAnew();
  const newest = company.apps.map(() => ({ day: isoDaysAgo(2) }));
  for (const { id, attributes } of store.resources.all('analyticsReportInstances')) {
    if (String(attributes.processingDate) < isoDaysAgo(9)) {
      store.fail({ on: `/${id}/segments`, status: 404, times: 9 });
    }
  }
  appStoreDb().exec('DELETE FROM asc_analytics_source_metrics');
  expect((await readAnew()).failures).toEqual([]);
  expect(
    appStoreDb()
      .prepare(
        'SELECT MAX(metric_date) AS day FROM asc_analytics_source_metrics GROUP BY app_apple_id',
      )
      .all(),
  ).toEqual(newest);
  await store.close();
});

test('a sync leaves a part of what Apple answers in an hour to others', async () => {
  appStoreDb().exec('DELETE FROM read_reports');
  const store = await connect(320);
  const { failures } = await sync();
  expect(failures).toMatchObject([
    { kind: 'rate_limit', message: expect.stringContaining('The next sync goes on from here') },
  ]);
  expect(isHourSpent(store.credentials)).toBe(false);
  await store.close();
});
