import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import {
  type AppStoreConnectService,
  startAppStoreConnect,
} from '../../../demo/app-store-connect.ts';
import {
  appStoreCharges,
  createCompany,
  localPrice,
  storeDay,
  subscriptionDay,
  usdRate,
  visitsBySource,
} from '../../../demo/company.ts';
import { type ExchangeRateServices, startExchangeRates } from '../../../demo/exchange-rates.ts';
import type { ConnectorCredentials } from './credentials.ts';

vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'app-store-syncs-')));
vi.stubEnv('ORVANTA_USER_DATA', mkdtempSync(path.join(tmpdir(), 'app-store-syncs-')));
vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '');

const company = createCompany({ days: 4 });
let store: AppStoreConnectService;
let rates: ExchangeRateServices;
let rows: typeof import('./app-store-rows.ts');
let syncs: typeof import('./app-store-sales-sync.ts') &
  typeof import('./app-store-subscription-sync.ts') &
  typeof import('./app-store-analytics-sync.ts');

beforeAll(async () => {
  store = await startAppStoreConnect(company);
  rates = await startExchangeRates();
  for (const [name, value] of Object.entries({ ...store.variables, ...rates.variables })) {
    vi.stubEnv(name, value);
  }
  const { writeKeychain } = await import('#shell/keychain.ts');
  const { CREDENTIALS_SERVICE, CREDENTIALS_ACCOUNT } = await import('./store.ts');
  const blob: ConnectorCredentials = { appStoreConnect: store.credentials };
  const text = Buffer.from(JSON.stringify(blob)).toString('base64');
  await writeKeychain(CREDENTIALS_SERVICE, CREDENTIALS_ACCOUNT, text);
  rows = await import('./app-store-rows.ts');
  syncs = {
    ...(await import('./app-store-sales-sync.ts')),
    ...(await import('./app-store-subscription-sync.ts')),
    ...(await import('./app-store-analytics-sync.ts')),
  };
});
afterEach(() => {
  store.recover();
  rates.recover();
});
afterAll(() => Promise.all([store.close(), rates.close()]));

const { firstDay: from, lastDay: to } = company;

/** The company's own books: what it sold each day, in dollars. */
function soldOn(appId: string, day: string): { downloads: number; revenue: number } {
  const app = company.apps.find((one) => one.appleId === appId);
  if (!app) throw new Error(`no app ${appId}`);
  let [downloads, revenue] = [0, 0];
  for (const country of company.countries) {
    downloads += storeDay(app, country, day).downloads;
    for (const product of app.products) {
      const { charged, refunded } = appStoreCharges(app, product, country, day);
      const { proceeds } = localPrice(product, country);
      revenue += ((charged - refunded) * proceeds) / (usdRate(country.currency, day) ?? 1);
    }
  }
  return { downloads, revenue };
}

test('stored sales equal the books to the cent, and a second sync changes nothing', async () => {
  const summary = await syncs.syncAscMetrics({ days: 4 });
  expect(summary).toMatchObject({ ok: true, errorsSample: [], dailyRows: 12 });
  const stored = rows.readAscDaily(from, to);
  for (const row of stored) {
    const sold = soldOn(row.app_apple_id, row.metric_date);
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

test('subscriptions: recurring revenue and what happened, by the books', async () => {
  expect(await syncs.syncAscSubscriptionMetrics({ days: 4 })).toMatchObject({ ok: true, apps: 3 });
  const [app] = company.apps;
  if (!app) throw new Error('no apps');
  let [mrr, paying, trials] = [0, 0, 0];
  for (const country of company.countries) {
    for (const product of app.products.filter((one) => one.period)) {
      const day = subscriptionDay(app, product, country, to);
      const usd = localPrice(product, country).proceeds / (usdRate(country.currency, to) ?? 1);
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
  const day = rows.readAscAnalyticsSource(from, to, app.appleId).at(-1)?.metric_date ?? '';
  const expected = company.countries
    .flatMap((country) => visitsBySource(storeDay(app, country, day)))
    .filter((visit) => visit.source === 'App Store search')
    .reduce((sum, visit) => sum + visit.impressionsUnique, 0);
  const search = rows
    .readAscAnalyticsSource(day, day, app.appleId)
    .find((row) => row.source === 'App Store search');
  expect(search?.impressions_unique).toBe(expected);

  const stored = rows.readAscAnalyticsSource(from, to, app.appleId);
  store.fail({ on: `/report-files/${app.appleId}`, status: 403, times: 100 });
  const second = await syncs.syncAscAnalytics({ days: 4 });
  expect(second.errorsSample).toEqual([`${app.appleId}: Segment download HTTP 403`]);
  expect(rows.readAscAnalyticsSource(from, to, app.appleId)).toEqual(stored);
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
