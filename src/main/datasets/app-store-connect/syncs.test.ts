import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { gunzipSync, gzipSync } from 'node:zlib';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { addDays } from '#common/days.ts';
import type { ConnectorCredentials } from '#main/databases/credentials.ts';
import {
  type AppStoreConnectService,
  startAppStoreConnect,
} from '../../../../demo/app-store-connect.ts';
import { errorDocument } from '../../../../demo/app-store-errors.ts';
import { soldOn } from '../../../../demo/app-store-sales.ts';
import {
  createCompany,
  localPrice,
  storeDay,
  subscriptionDay,
  visitsBySource,
} from '../../../../demo/company.ts';
import {
  type ExchangeRateService,
  startExchangeRates,
  usdRatesOn,
} from '../../../../demo/exchange-rates.ts';

vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'app-store-syncs-')));
vi.stubEnv('ORVANTA_USER_DATA', mkdtempSync(path.join(tmpdir(), 'app-store-syncs-')));
vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '');

/** Some of the countries pay in currencies that only the second rate service knows. */
const company = createCompany({ days: 4, countries: 28 });
let store: AppStoreConnectService;
let rates: ExchangeRateService;
let rows: typeof import('./rows.ts');
let syncs: typeof import('./sales-sync.ts') &
  typeof import('./subscription-sync.ts') &
  typeof import('./analytics-sync.ts') &
  typeof import('#integrations/app-store-connect/subscription-reports.ts') &
  typeof import('#integrations/app-store-connect/visits.ts');

beforeAll(async () => {
  store = await startAppStoreConnect(company);
  rates = await startExchangeRates();
  for (const [name, value] of Object.entries({ ...store.variables, ...rates.variables })) {
    vi.stubEnv(name, value);
  }
  const { writeKeychain } = await import('#shell/keychain.ts');
  const { CREDENTIALS_SERVICE, CREDENTIALS_ACCOUNT } = await import(
    '#main/databases/connector-store.ts'
  );
  const blob: ConnectorCredentials = { appStoreConnect: store.credentials };
  const text = Buffer.from(JSON.stringify(blob)).toString('base64');
  await writeKeychain(CREDENTIALS_SERVICE, CREDENTIALS_ACCOUNT, text);
  rows = await import('./rows.ts');
  syncs = {
    ...(await import('./sales-sync.ts')),
    ...(await import('./subscription-sync.ts')),
    ...(await import('./analytics-sync.ts')),
    ...(await import('#integrations/app-store-connect/subscription-reports.ts')),
    ...(await import('#integrations/app-store-connect/visits.ts')),
  };
});
afterEach(() => {
  store.recover();
  rates.recover();
});
afterAll(() => Promise.all([store.close(), rates.close()]));

const { firstDay: from, lastDay: to } = company;
const WHOLE_SYNC = { provider: 'app_store_connect', capability: 'analytics' } as const;

test('stored sales equal the books to the cent, and a second sync changes nothing', async () => {
  const summary = await syncs.syncAscMetrics({ days: 4 });
  expect(summary).toMatchObject({ ok: true, errorsSample: [], dailyRows: 12 });
  const stored = rows.readAscDaily(from, to);
  for (const row of stored) {
    const app = company.apps.find((one) => one.appleId === row.app_apple_id);
    if (!app) throw new Error(`no app ${row.app_apple_id}`);
    const sold = soldOn(company, app, row.metric_date);
    expect(row.downloads).toBe(sold.downloads);
    expect(row.revenue).toBeCloseTo(sold.revenue, 2);
  }
  await syncs.syncAscMetrics({ days: 4 });
  expect(rows.readAscDaily(from, to)).toEqual(stored);
});

test('a day that could not be had keeps its rows, whoever failed', async () => {
  await syncs.syncAscMetrics({ days: 4 });
  const stored = rows.readAscDaily(from, to);
  store.fail({ on: `reportDate%5D=${to}`, status: 500, times: 10 });
  const failed = await syncs.syncAscMetrics({ days: 4 });
  expect(failed).toMatchObject({ ok: false, sales: { error: 1 } });
  expect(failed.errorsSample[0]).toMatch(new RegExp(`^${to}: `));
  expect(rows.readAscDaily(from, to)).toEqual(stored);
});

test('a sync whose sales are all refused has failed, whatever else came', async () => {
  const { runRealLocalSync } = await import('#main/syncs/worker/local-sync.ts');
  const refused = JSON.stringify(errorDocument(400, 'Invalid vendor number specified.'));
  store.fail({ on: 'salesReports', status: 400, body: refused, times: 1000 });
  expect(await runRealLocalSync(WHOLE_SYNC)).toMatchObject({
    status: 'error',
    message: expect.stringContaining('Apple rejected it'),
  });
});

test('only a day that never had figures is empty', async () => {
  const { appStoreDb } = await import('./tables.ts');
  const { syncAppStoreConnect } = await import('./sync.ts');
  const read = () => [rows.readAscDaily(from, to), rows.readAscSubscriptionMetrics(from, to)];
  await syncAppStoreConnect(WHOLE_SYNC);
  const stored = read();
  const withheld = addDays(to, -3);
  const late = errorDocument(404, 'Report is not available yet.');
  for (const body of [late, errorDocument(404)]) {
    store.fail({
      on: `reportDate%5D=${withheld}`,
      status: 404,
      body: JSON.stringify(body),
      times: 6,
    });
    expect(await syncAppStoreConnect(WHOLE_SYNC)).toMatchObject({ failures: [] });
    expect(read()).toEqual(stored);
    store.recover();
  }

  // Nobody has told of it yet, and the days after it are there.
  const lacking = () =>
    appStoreDb().prepare('SELECT DISTINCT metric_date AS day FROM missing_days').all();
  appStoreDb().exec(`DELETE FROM asc_daily_metrics WHERE metric_date = '${withheld}'`);
  store.fail({
    on: `reportDate%5D=${withheld}`,
    status: 404,
    body: JSON.stringify(late),
    times: 6,
  });
  await syncs.syncAscMetrics({ days: 4 });
  expect(lacking()).toEqual([{ day: withheld }]);
  store.recover();
  await syncs.syncAscMetrics({ days: 4 });
  expect(lacking()).toEqual([]);
  expect(read()).toEqual(stored);
});

test('sales in a currency that nobody can convert are named', async () => {
  const { downloadDailyReport } = await import('#integrations/app-store-connect/client/reports.ts');
  const download: typeof downloadDailyReport = async (...asked) => {
    const report = gunzipSync(await downloadDailyReport(...asked)).toString();
    return gzipSync(report.replaceAll('\tEUR\t', '\tXTS\t'));
  };
  const { failures } = await syncs.syncAscMetrics({ days: 1, download });
  expect(failures).toMatchObject([{ message: expect.stringContaining('Sales in XTS') }]);
  expect((await syncs.syncAscMetrics({ days: 1 })).failures).toEqual([]);
});

test('Apple is asked for each report once', async () => {
  const { syncAppStoreConnect } = await import('./sync.ts');
  store.requests.length = 0;
  await syncAppStoreConnect(WHOLE_SYNC);
  const reports = store.requests.filter((request) => request.includes('/v1/salesReports'));
  expect(new Set(reports).size).toBe(reports.length);
});

test('what Apple did not tell this time stays as it was told before', async () => {
  const sync = async () => {
    const results = [
      await syncs.syncAscMetrics({ days: 4 }),
      await syncs.syncAscSubscriptionMetrics({ days: 4 }),
      await syncs.syncAscAnalytics({ days: 4 }),
    ];
    const stored = [
      rows.readAscDaily(from, to),
      rows.readAscSubscriptionMetrics(from, to),
      rows.readAscAnalyticsSource(from, to, ''),
    ];
    return { errors: results.flatMap((result) => result.errorsSample).join(), stored };
  };
  const { stored } = await sync();
  const page = { status: 200, body: '<html>Please sign in to the network.</html>', times: 1000 };
  store.fail({ on: 'reportType%5D=SUBSCRIPTION', ...page });
  store.fail({ on: '/report-files/', ...page });
  const disturbed = await sync();
  expect(disturbed.stored).toEqual(stored);
  expect(disturbed.errors).toContain('Something else answered');

  // A report request that was made anew has no files yet.
  store.recover();
  store.fail({ on: '/instances', status: 200, body: '{"data":[]}', times: 1000 });
  expect(await sync()).toEqual({ errors: '', stored });
});

test('subscriptions: recurring revenue and what happened, by the books', async () => {
  expect(await syncs.syncAscSubscriptionMetrics({ days: 4 })).toMatchObject({ ok: true, apps: 3 });
  const [app] = company.apps;
  if (!app) throw new Error('no apps');
  const rates = usdRatesOn(to);
  let [mrr, paying, trials] = [0, 0, 0];
  for (const country of company.countries) {
    for (const product of app.products.filter((one) => one.period)) {
      const day = subscriptionDay(app, product, country, to);
      const usd = localPrice(product, country).proceeds / (rates[country.currency] ?? 1);
      mrr += (day.active * usd) / (product.period === 'year' ? 12 : 1);
      paying += day.active;
      trials += day.trialStarts;
    }
  }
  const [row] = rows.readAscSubscriptionMetrics(to, to, app.appleId);
  expect(row).toMatchObject({ paying_subscribers: paying, trial_starts: trials });
  expect(row?.mrr_usd).toBeCloseTo(mrr, 2);
  expect(row?.churn_rate).toBeGreaterThan(0);
});

test('visits by source; an app that fails keeps its own', async () => {
  const first = await syncs.syncAscAnalytics({ days: 4 });
  expect(first).toMatchObject({ ok: true, apps: 3 });
  const [app] = company.apps;
  if (!app) throw new Error('no apps');
  // Of the last day Apple has counted a part only.
  const day = addDays(to, -1);
  const expected = company.countries
    .flatMap((country) => visitsBySource(storeDay(app, country, day)))
    .filter((visit) => visit.source === 'App Store search')
    .reduce((sum, visit) => sum + visit.impressionsUnique, 0);
  const search = rows
    .readAscAnalyticsSource(day, day, app.appleId)
    .find((row) => row.source === 'App Store search');
  expect(search?.impressions_unique).toBe(expected);

  const stored = rows.readAscAnalyticsSource(from, to, app.appleId);
  const { appStoreDb } = await import('./tables.ts');
  appStoreDb().exec('DELETE FROM read_reports');
  store.fail({ on: `/report-files/${app.appleId}`, status: 403, times: 100 });
  const second = await syncs.syncAscAnalytics({ days: 4 });
  expect(second.errorsSample).toEqual([`${app.appleId}: Segment download HTTP 403`]);
  expect(rows.readAscAnalyticsSource(from, to, app.appleId)).toEqual(stored);
});

test.each(['/v1/', '/v2/'])('without the rates of %s no stored amount changes', async (service) => {
  const read = () => [rows.readAscDaily(from, to), rows.readAscSubscriptionMetrics(from, to)];
  await syncs.syncAscMetrics({ days: 4 });
  await syncs.syncAscSubscriptionMetrics({ days: 4 });
  const stored = read();
  rates.fail({ on: service, cut: true, times: 1000 });
  // Rates that are known already would do.
  vi.resetModules();
  const { syncAscMetrics } = await import('./sales-sync.ts');
  const { syncAscSubscriptionMetrics } = await import('./subscription-sync.ts');
  const summary = await syncAscMetrics({ days: 4 });
  expect(summary.errorsSample.join()).toMatch(/exchange.rate/i);
  await syncAscSubscriptionMetrics({ days: 4 });
  expect(read()).toEqual(stored);
});

test('a first sync without exchange rates has its subscribers, and no amounts', async () => {
  const { appStoreDb } = await import('./tables.ts');
  appStoreDb().exec('DELETE FROM asc_subscription_metrics_daily');
  rates.fail({ status: 503, times: 1000 });
  vi.resetModules();
  const { syncAscSubscriptionMetrics } = await import('./subscription-sync.ts');
  const { failures } = await syncAscSubscriptionMetrics({ days: 4 });
  expect(failures.map(({ message }) => message)).toEqual([
    expect.stringMatching(/^Recurring revenue of 4 days: The exchange-rate service/),
  ]);
  const [row] = rows.readAscSubscriptionMetrics(to, to);
  expect(row).toMatchObject({ mrr_usd: null, arpu_usd: null });
  expect(row?.paying_subscribers).toBeGreaterThan(0);
});

test('a failed list of apps costs no sales once there was a good one', async () => {
  await syncs.syncAscMetrics({ days: 4 });
  const stored = rows.readAscDaily(from, to);
  store.fail({ on: '/v1/apps?', status: 503, times: 3 });
  expect(await syncs.syncAscMetrics({ days: 4 })).toMatchObject({ ok: true });
  expect(rows.readAscDaily(from, to)).toEqual(stored);
});

test.each([
  ['Start Introductory Offer', 'Pay Up Front', 'new_subscriptions'],
  ['Start Introductory Offer', 'Free Trial', 'trial_starts'],
  ['Start  Introductory Offer', '', 'trial_starts'],
  ['Paid Subscription from Introductory Offer', '', 'trial_conversions'],
  ['Paid Subscription from Promotional Offer', '', null],
  ['Cancelled from Billing Retry', '', 'canceled_subscriptions'],
  ['Crossgrade from Paid Subscription', '', null],
  ['Renewal from Billing Retry', '', null],
  ['Danced', '', 'unknown'],
])('%s with %s counts as %s', (event, offer, counter) => {
  expect(syncs.classifySubscriptionEvent(event, offer)).toBe(counter);
});
