import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { sumOf } from '#common/figures.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { createCompany } from '../../../../demo/company.ts';
import { startExchangeRates } from '../../../../demo/exchange-rates.ts';
import { startGooglePlay } from '../../../../demo/google-play.ts';
import {
  androidApps,
  lastInstallsDay,
  playRevenueOn,
  playTotals,
} from '../../../../demo/google-play-reports.ts';
import { saveGooglePlayCredentials } from '../../google-play/credentials.ts';
import { syncOneGooglePlayUserAnalytics } from './cloud-reports-sync.ts';

const { db, client, clear } = await testDatabase('hosted');
const company = createCompany({ days: 365, apps: 4, countries: 2 });
const google = await startGooglePlay(company);
const rates = await startExchangeRates();
for (const [name, value] of Object.entries({ ...google.variables, ...rates.variables })) {
  vi.stubEnv(name, value);
}
afterAll(() => Promise.all([google.close(), rates.close()]));

const owner = company.ownerEmail;

beforeEach(async () => {
  await clear();
  google.recover();
  rates.recover();
  const { serviceAccountJson, reportsBucket } = google;
  await saveGooglePlayCredentials({ ownerEmail: owner, serviceAccountJson, reportsBucket });
});

const sync = () => syncOneGooglePlayUserAnalytics(owner, 'incremental');
const account = async () => (await client.from('google_play_credentials').select().single()).data;
const health = async () =>
  (await client.from('integration_sync_health').select().eq('stream', 'analytics').single()).data;

async function totals() {
  const { rows } = await db.query<Record<string, string>>(
    `select sum(installs) as installs, sum(crashes) as crashes,
            round(sum(estimated_revenue)) as revenue, count(*) as days
     from google_play_daily_metrics`,
  );
  return Object.fromEntries(
    Object.entries(rows[0] ?? {}).map(([name, sum]) => [name, Number(sum)]),
  );
}

test('a year arrives with the first runs, and equals the company’s books', async () => {
  // One day's sales can't be turned into dollars yet: their files have to come again.
  rates.fail({ on: '/v1/', status: 503, times: 3 });
  await sync();
  expect(await account()).toMatchObject({
    analytics_sync_status: 'failed',
    sales_sync_status: 'failed',
  });
  rates.recover();
  while ((await health())?.needs_full_resync) await sync();
  const books = androidApps(company).flatMap((app) =>
    company.days.map((day) => ({
      ...playTotals(company, app, day),
      ...(day > lastInstallsDay(company) && { installs: 0 }),
      revenue: playRevenueOn(company, app, day),
    })),
  );
  const sum = (figure: 'installs' | 'crashes' | 'revenue') =>
    Math.round(sumOf(books.map((day) => day[figure])));
  const year = {
    days: books.length,
    installs: sum('installs'),
    crashes: sum('crashes'),
    revenue: sum('revenue'),
  };
  expect(await totals()).toEqual(year);
  expect(await account()).toMatchObject({
    ...{ analytics_sync_status: 'synced', sales_sync_status: 'synced', sales_sync_error: null },
    ...{ vitals_sync_status: 'synced', last_synced_analytics_date: company.lastDay },
  });

  google.requests.length = 0;
  await sync();
  expect(downloads()).toEqual([]);
  expect(google.requests.length).toBeLessThan(60);
  expect(await totals()).toEqual(year);
});

const downloads = () => google.requests.filter((request) => request.includes('alt=media'));

/** Connected for long, so that only the newest months are looked at. */
const connectedBefore = () =>
  client
    .from('integration_sync_health')
    .update({ needs_full_resync: false })
    .eq('owner_email', owner);

test('a file that fails is fetched alone by the next run; hidden sales hide nothing else', async () => {
  await connectedBefore();
  google.fail({ on: '_overview.csv.gz?alt=media', status: 400 });
  google.fail({ on: 'prefix=sales', status: 403, times: 100 });
  await sync();
  expect(await account()).toMatchObject({
    analytics_sync_status: 'failed',
    analytics_sync_error: '1 report object(s) failed',
    sales_sync_status: 'failed',
  });
  expect(await health()).toMatchObject({ status: 'degraded' });
  google.recover();
  google.requests.length = 0;
  await sync();
  expect(downloads().filter((request) => !request.includes('salesreport'))).toHaveLength(1);
  expect(await account()).toMatchObject({
    analytics_sync_status: 'synced',
    sales_sync_status: 'synced',
  });
});

test.each([
  { refusal: 'for a while', status: 503, state: 'synced', recorded: 'ok' },
  { refusal: 'of the key', status: 401, state: 'failed', recorded: 'failing' },
])('a refusal $refusal leaves the state $state', async ({ status, state, recorded }) => {
  await connectedBefore();
  await sync();
  google.fail({ on: 'apps:search', status, times: 100 });
  await expect(sync()).rejects.toThrow();
  expect(await account()).toMatchObject({ analytics_sync_status: state, sales_sync_status: state });
  expect(await health()).toMatchObject({ status: recorded });
});
