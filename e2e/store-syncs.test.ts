import { afterAll, beforeAll, expect, test } from 'vitest';
import type { SyncRun } from '#bridge/sync.ts';
import { daysBetween, isoDaysAgo } from '#common/days.ts';
import {
  adDay,
  appStoreCharges,
  type CompanyApp,
  type Country,
  campaignsOf,
  createCompany,
  localPrice,
  playDay,
  storeDay,
  subscriptionDay,
  usdRate,
} from '../demo/company.ts';
import { lastInstallsDay, playRevenueOn, playTotals } from '../demo/google-play-reports.ts';
import { type OutsideServices, startOutsideServices } from '../demo/outside-services.ts';
import { CHARTS } from '../demo/revenuecat-figures.ts';
import { type Instance, startInstance, workersOf } from './harness.ts';

const company = createCompany({ days: 130 });
const [app] = company.apps;
if (!app?.packageName) throw new Error('the company has no app in both stores');
const packageName = app.packageName;

let outside: OutsideServices;
let instance: Instance;

beforeAll(async () => {
  outside = await startOutsideServices({ company, customersPerProject: 20 });
  instance = await startInstance({ environment: outside.variables });
});
afterAll(async () => {
  await instance?.stop();
  await outside?.close();
});

/** Clicks on Sync and answers with the run as it ended. */
async function sync(provider: string, capability: string): Promise<SyncRun> {
  const { run } = await instance.call('runLocalSync', { provider, capability });
  for (;;) {
    const { syncRuns } = await instance.call('getDesktopOverview');
    const current = syncRuns.find(({ id }) => id === run.id);
    if (current && current.status !== 'running') return current;
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
}

const sumOf = <Item>(items: readonly Item[], value: (item: Item) => number) =>
  items.reduce((sum, item) => sum + value(item), 0);

/** What the store has paid for the app in one country that day, in dollars. */
const proceedsOn = (of: CompanyApp, country: Country, day: string) =>
  sumOf(of.products, (product) => {
    const { charged, refunded } = appStoreCharges(of, product, country, day);
    const { proceeds } = localPrice(product, country);
    return ((charged - refunded) * proceeds) / (usdRate(country.currency, day) ?? 1);
  });

test('the accounts are saved', async () => {
  for (const secret of outside.secrets) {
    expect((await instance.call('saveSecret', secret)).connection.status).toBe('connected');
  }
  for (const key of outside.revenueCatKeys) await instance.call('addRevenueCatKey', key);
});

test('App Store: three months in all countries and currencies, to the cent', async () => {
  expect(await sync('app_store_connect', 'analytics')).toMatchObject({ status: 'success' });
  const window = { from: isoDaysAgo(90), to: company.lastDay };
  const days = daysBetween(window.from, window.to);
  for (const one of company.apps) {
    const sold = await instance.call('getStoreAnalytics', { ...window, appId: one.appleId });
    expect(sold.downloads).toMatchObject({ ...window, days: 90 });
    const books = company.countries.map((country) => ({
      country: country.code,
      downloads: sumOf(days, (day) => storeDay(one, country, day).downloads),
      proceeds: sumOf(days, (day) => proceedsOn(one, country, day)),
    }));
    expect(sold.downloads?.value).toBe(sumOf(books, (row) => row.downloads));
    expect(sold.proceeds?.value).toBeCloseTo(
      sumOf(books, (row) => row.proceeds),
      2,
    );
    for (const { country, downloads, proceeds } of books) {
      const stored = sold.countries.find((row) => row.country === country);
      expect(stored?.downloads).toBe(downloads);
      expect(stored?.proceeds).toBeCloseTo(proceeds, 2);
    }
  }
  const subscriptions = await instance.call('getAscSubscriptions', {
    ...window,
    appId: app.appleId,
  });
  expect(subscriptions.totals.paying_subscribers).toBe(
    sumOf(company.countries, (country) =>
      sumOf(app.products, (product) => subscriptionDay(app, product, country, window.to).active),
    ),
  );
});

test('Google Play: every install by country, and how the apps ran', async () => {
  expect(await sync('google_play', 'reports')).toMatchObject({ status: 'success' });
  expect(await sync('google_play', 'vitals')).toMatchObject({ status: 'success' });
  const window = { from: company.firstDay, to: company.lastDay };
  const figures = await instance.call('getGooglePlayAnalytics', { ...window, packageName });
  const days = company.days.map((day) => playTotals(company, app, day));
  const counted = company.days.filter((day) => day <= lastInstallsDay(company));
  const installs = sumOf(counted, (day) => playTotals(company, app, day).installs);
  expect(figures.installs).toMatchObject({ value: installs, to: lastInstallsDay(company) });
  expect(figures.listing_visitors?.value).toBe(sumOf(days, (day) => day.listingVisitors));
  expect(figures.revenue?.value).toBeCloseTo(
    sumOf(company.days, (day) => playRevenueOn(company, app, day)),
    0,
  );
  for (const country of company.countries) {
    expect(figures.countries.find((row) => row.country === country.code)?.installs).toBe(
      sumOf(counted, (day) => playDay(app, country, day).installs),
    );
  }
  const vitals = await instance.call('getPlayVitals', { ...window, packageName });
  expect(vitals.series[0]?.distinct_users).toBe(days[0]?.activeUsers);
});

let token = '';

async function connector(place: string) {
  const { connector: status } = await instance.call('getDesktopOverview');
  if (!token) {
    const reply = await fetch(`${status.url}/v1/pair`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ code: status.pairingCode }),
    });
    token = (await reply.json()).data.token;
  }
  const reply = await fetch(status.url + place, { headers: { authorization: `Bearer ${token}` } });
  return (await reply.json()).data;
}

test('Apple Ads: what each campaign cost, on the screens and by the connector', async () => {
  expect(await sync('apple_search_ads', 'ads')).toMatchObject({ status: 'success' });
  // Apple tells no more by day.
  const { from, to } = { from: isoDaysAgo(89), to: company.lastDay };
  const place = '/v1/connect/apple-ads/profitability';
  const answers = [
    await connector(`${place}?level=campaign&from=${from}&to=${to}`),
    await instance.call('getKeywordIntelligence', { level: 'campaign', from, to }),
  ];
  for (const campaign of campaignsOf(company).filter(({ status }) => status === 'ENABLED')) {
    const days = campaign.adGroups.flatMap(({ keywords }) =>
      keywords.flatMap((keyword) =>
        campaign.countries.flatMap((country) =>
          daysBetween(from, to).map((day) => adDay(campaign, keyword, country, day)),
        ),
      ),
    );
    for (const { rows } of answers) {
      const row = rows.find((one: { campaignId: string }) => one.campaignId === campaign.id);
      expect(row).toMatchObject({
        taps: sumOf(days, (day) => day.taps),
        installs: sumOf(days, (day) => day.installs),
      });
      expect(row.spend).toBeCloseTo(
        sumOf(days, (day) => day.spend),
        2,
      );
    }
  }
});

test('RevenueCat: what each app earned; what this version cannot sync is refused', async () => {
  expect(await sync('revenuecat', 'revenue')).toMatchObject({
    status: 'success',
    message: expect.stringMatching(/^Synced RevenueCat \(3 projects/),
  });
  const window = { from: company.firstDay, to: company.lastDay };
  for (const { id, app: sold } of outside.revenueCat.projects) {
    const { totals } = await instance.call('getRevenueCatRevenue', { ...window, projectId: id });
    const earned = company.days.map((day) => CHARTS.revenue?.valueOn(company, sold, day) ?? 0);
    expect(totals.revenue).toBeCloseTo(
      sumOf(earned, (amount) => amount),
      2,
    );
  }
  expect(await sync('dataforseo', 'seo')).toMatchObject({ status: 'error' });
});

test('a second sync changes nothing, and neither does one whose process is killed', async () => {
  const read = async () => [
    await instance.call('getStoreAnalytics', {
      appId: app.appleId,
      from: isoDaysAgo(90),
      to: company.lastDay,
    }),
    await instance.call('getGooglePlayAnalytics', {
      packageName,
      from: company.firstDay,
      to: company.lastDay,
    }),
  ];
  const before = await read();
  await Promise.all([sync('app_store_connect', 'analytics'), sync('google_play', 'reports')]);
  expect(await read()).toEqual(before);

  const apple = outside.appStoreConnect;
  apple.requests.length = 0;
  apple.fail({ on: 'salesReports', delayMs: 60_000, times: 1000 });
  const run = sync('app_store_connect', 'analytics');
  await expect.poll(() => apple.requests.join()).toContain('salesReports');
  const [worker] = workersOf(instance, 'orvanta-sync');
  process.kill(Number(worker), 'SIGKILL');
  expect(await run).toMatchObject({
    status: 'error',
    message: expect.stringContaining('please sync again'),
  });
  apple.recover();
  expect(await read()).toEqual(before);
});
