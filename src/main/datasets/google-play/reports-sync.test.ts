import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { createCompany, playDay, reviewsOf } from '../../../../demo/company.ts';
import { type ExchangeRateService, startExchangeRates } from '../../../../demo/exchange-rates.ts';
import { type GooglePlayService, startGooglePlay } from '../../../../demo/google-play.ts';
import {
  androidApps,
  lastInstallsDay,
  playRevenueOn,
  playTotals,
} from '../../../../demo/google-play-reports.ts';

vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'play-reports-')));
vi.stubEnv('ORVANTA_USER_DATA', mkdtempSync(path.join(tmpdir(), 'play-reports-')));
vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '');

const company = createCompany({ apps: 4, countries: 3, days: 70 });
let google: GooglePlayService;
let rates: ExchangeRateService;
let store: typeof import('#main/databases/connector-store.ts');
let worker: typeof import('#main/syncs/worker/local-sync.ts');

const input = { provider: 'google_play', capability: 'reports' };

async function connect(service: GooglePlayService) {
  for (const [name, value] of Object.entries(service.variables)) vi.stubEnv(name, value);
  const { writeKeychain } = await import('#shell/keychain.ts');
  const { serviceAccountJson, reportsBucket } = service;
  const blob = { googlePlay: { serviceAccountJson, reportsBucket } };
  const text = Buffer.from(JSON.stringify(blob)).toString('base64');
  await writeKeychain(store.CREDENTIALS_SERVICE, store.CREDENTIALS_ACCOUNT, text);
}

beforeAll(async () => {
  store = await import('#main/databases/connector-store.ts');
  worker = await import('#main/syncs/worker/local-sync.ts');
  google = await startGooglePlay(company);
  rates = await startExchangeRates();
  for (const [name, value] of Object.entries(rates.variables)) vi.stubEnv(name, value);
  await connect(google);
});
afterEach(() => google.recover());
afterAll(() => google.close());

const read = (table: string) =>
  store.getDb('google_play').prepare(`SELECT * FROM ${table} ORDER BY 1, 2, 3`).all();

test('days without exchange rates are named, also when their file alone is new; the others count', async () => {
  const day = company.lastDay;
  const failures = [{ message: expect.stringMatching(/^Sales of \w+ \d+.* are left out: /) }];
  for (const isFirst of [true, false]) {
    rates.fail({ on: day, status: 404, times: 1000 });
    const summary = await worker.runRealLocalSync(input);
    // The second time their file alone is left, which brings nothing yet.
    expect(summary).toMatchObject({ status: isFirst ? 'success' : 'error', failures });
    rates.recover();
  }
  expect(await worker.runRealLocalSync(input)).toMatchObject({ status: 'success', failures: [] });
  store.getDb('google_play').exec('DELETE FROM google_play_report_imports');
});

test('a file that fails is named, and the next sync fetches it alone', async () => {
  const file = `crashes_${androidApps(company)[0]?.packageName}`;
  google.fail({ on: file, status: 503, times: 3 });
  const first = await worker.runRealLocalSync(input);
  expect(first).toMatchObject({
    status: 'success',
    failures: [{ message: '1 report file: The request failed.' }],
  });
  google.requests.length = 0;
  const second = await worker.runRealLocalSync(input);
  expect(second.message).toMatch(/^Imported 1 report file/);
  expect(google.requests.filter((request) => request.includes('alt=media'))).toHaveLength(1);
});

test('what is stored equals what the store counted, and a further sync changes nothing', async () => {
  const daily = read('google_play_daily_metrics');
  const countries = read('google_play_country_metrics');
  expect(daily).toHaveLength(2 * 70);
  expect(countries).toHaveLength(2 * 70 * 3);
  for (const app of androidApps(company)) {
    for (const day of company.days) {
      const totals = playTotals(company, app, day);
      const isDay = (row: Record<string, unknown>) =>
        row.package_name === app.packageName && row.metric_date === day;
      expect(daily.find(isDay)).toMatchObject({
        app_name: app.name,
        installs: day > lastInstallsDay(company) ? null : totals.installs,
        crashes: totals.crashes,
        average_rating: totals.averageRating,
      });
      const sold = daily.find(isDay)?.estimated_revenue;
      expect(sold ?? 0).toBeCloseTo(playRevenueOn(company, app, day), 2);
      for (const country of company.countries) {
        const figures = playDay(app, country, day);
        const row = countries.find((one) => isDay(one) && one.country === country.code);
        expect(row).toMatchObject({
          installs: day > lastInstallsDay(company) ? null : figures.installs,
          store_listing_visitors: figures.listingVisitors,
        });
      }
    }
    const reviews = read('google_play_reviews').filter(
      (row) => row.package_name === app.packageName,
    );
    expect(reviews).toHaveLength(reviewsOf(company, app, 'google').length);
  }
  const again = await worker.runRealLocalSync(input);
  expect(again).toMatchObject({
    status: 'success',
    message: 'Google has no new reports.',
  });
  expect(read('google_play_daily_metrics')).toEqual(daily);
  expect(read('google_play_country_metrics')).toEqual(countries);
});

test('of a large bucket the newest months come first; a sync that brings nothing has failed', async () => {
  const large = createCompany({ apps: 60, countries: 1, days: 500 });
  const service = await startGooglePlay(large);
  await connect(service);
  service.fail({ on: 'alt=media', status: 503, times: 1e6 });
  const started = service.requests.length;
  const down = await worker.runRealLocalSync(input);
  expect(down.message).toContain('report files');
  expect(service.requests.slice(started).filter((one) => one.includes('alt=media'))).toHaveLength(
    15,
  );
  service.recover();
  service.requests.length = 0;
  service.fail({ on: 'alt=media', status: 400, times: 1e6 });
  const summary = await worker.runRealLocalSync(input);
  await service.close();
  await connect(google);
  expect(summary).toMatchObject({
    status: 'error',
    message: expect.stringMatching(/^[\d,]+ report files: The request failed\.$/),
  });
  const months = service.requests
    .filter((request) => /stats%2Finstalls.+alt=media/.test(request))
    .map((request) => /_(\d{6})_/.exec(request)?.[1] ?? '');
  expect(months).toHaveLength(500);
  expect(months).toEqual(months.toSorted().reverse());
  expect(months[0]).toBe(large.lastDay.slice(0, 7).replace('-', ''));
});

test.each([
  [404, 'Copy its Cloud Storage URI'],
  [401, 'Save a new key file in Settings.'],
  [403, 'Check its permissions in Play Console'],
])('a bucket that answers %i ends the sync with what to do', async (status, message) => {
  google.fail({ on: '/o?', status });
  const summary = await worker.runRealLocalSync(input);
  expect(summary).toMatchObject({ status: 'error', rowsImported: 0 });
  expect(summary.message).toContain(message);
});
