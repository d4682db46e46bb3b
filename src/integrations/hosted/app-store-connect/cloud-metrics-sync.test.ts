import { spawn } from 'node:child_process';
import { once } from 'node:events';
import path from 'node:path';
import type { HttpBindings } from '@hono/node-server';
import { createClient } from '@supabase/supabase-js';
import { Hono } from 'hono';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import { setSupabaseClient } from '#server/database/client.ts';
import { createLocalPostgrestFetch } from '#server/database/endpoint.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { encryptCredentials } from '#server/integration-credentials.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { setWebSupabaseClient } from '#server/web-database.ts';
import { startAppStoreConnect } from '../../../../demo/app-store-connect.ts';
import { soldOn } from '../../../../demo/app-store-sales.ts';
import {
  createCompany,
  storeDay,
  subscriptionDay,
  visitsBySource,
} from '../../../../demo/company.ts';
import { startExchangeRates } from '../../../../demo/exchange-rates.ts';
import { startResend } from '../../../../demo/resend.ts';
import { startService } from '../../../../demo/service.ts';
import { saveAscCredentials } from '../../app-store-connect/credentials.ts';
import { planAscSyncFanout } from './cloud-fanout.ts';
import { syncOneAscUser } from './cloud-metrics-sync.ts';
import { syncAscDetails } from './details-sync.ts';

const { db, client, clear } = await testDatabase('hosted');
const company = createCompany({ days: 400, apps: 2, countries: 3 });
const store = await startAppStoreConnect(company);
const rates = await startExchangeRates();
const resend = await startResend(company);
const rest = new Hono<{ Bindings: HttpBindings }>();
rest.all('*', (c) => createLocalPostgrestFetch({ db })(c.req.raw));
const database = await startService(rest, (status) => ({ message: `status ${status}` }));
const services = [store, rates, resend, database];
const variables: Record<string, string> = {
  ...store.variables,
  ...rates.variables,
  ...resend.variables,
  COFOUNDER_CREDENTIALS_SECRET: 'secret',
};
for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
const overHttp = createClient(database.address, 'key');
setSupabaseClient(overHttp);
setWebSupabaseClient(overHttp);
afterAll(() => Promise.all(services.map((service) => service.close())));

const owner = company.ownerEmail;
const credentials = { ...store.credentials, ownerEmail: owner };

beforeEach(async () => {
  await clear();
  for (const service of services) service.recover();
  resend.emails.length = 0;
  await db.query('insert into auth.users (email) values ($1)', [owner]);
  await saveAscCredentials(credentials);
  await client.from('cofounder_integrations').insert({
    owner_email: owner,
    provider: 'email',
    encrypted_credentials: encryptCredentials({ apiKey: resend.apiKey }),
  });
});

/** By the company's own books of its newest days. */
function sold(days: number) {
  const sales = company.days
    .slice(-days)
    .flatMap((day) => company.apps.map((app) => soldOn(company, app, day)));
  return {
    downloads: sales.reduce((sum, { downloads }) => sum + downloads, 0),
    revenue: Math.round(sales.reduce((sum, { revenue }) => sum + revenue, 0)),
  };
}

async function stored(table: 'asc_daily_metrics' | 'asc_country_metrics') {
  const { rows } = await db.query<{ downloads: string; revenue: string }>(
    `select sum(downloads) as downloads, sum(revenue) as revenue from ${table}`,
  );
  return {
    downloads: Number(rows[0]?.downloads),
    revenue: Math.round(Number(rows[0]?.revenue)),
  };
}

const account = async () => (await client.from('asc_credentials').select().single()).data;
const health = async () =>
  (await client.from('integration_sync_health').select().eq('stream', 'metrics').single()).data;

function startCommand(...options: string[]) {
  const program = path.join(import.meta.dirname, 'sync-asc-metrics.ts');
  const { PATH, HOME } = process.env;
  const env = {
    ...{ PATH, HOME, ...variables },
    ...{ SUPABASE_URL: database.address, SUPABASE_SERVICE_ROLE_KEY: 'key' },
    ...{ ORVANT_WEB_SUPABASE_URL: database.address, ORVANT_WEB_SUPABASE_SERVICE_ROLE_KEY: 'key' },
  };
  return spawn(process.execPath, [program, ...options], { env, stdio: 'inherit' });
}

test('a first sync that is killed while it writes is whole after the next one', async () => {
  database.fail({ on: 'bulk_upsert_asc_country_metrics', delayMs: 60_000, times: 100 });
  const command = startCommand();
  const isWriting = () => database.requests.some((request) => request.includes('asc_country_m'));
  await expect.poll(isWriting, { timeout: 60_000 }).toBe(true);
  command.kill('SIGKILL');
  await once(command, 'exit');
  expect(await account()).toMatchObject({ sync_status: 'syncing', last_synced_metric_date: null });

  database.recover();
  expect(await once(startCommand(), 'exit')).toEqual([0, null]);
  const year = sold(365);
  expect(await stored('asc_daily_metrics')).toEqual(year);
  expect(await stored('asc_country_metrics')).toEqual(year);
  expect(await account()).toMatchObject({
    sync_status: 'success',
    last_synced_metric_date: company.lastDay,
  });
  expect(await health()).toMatchObject({ status: 'ok', needs_full_resync: false });
});

const sync = () => syncOneAscUser(owner, 'incremental');

/** Who is due when the last attempt is some hours ago. */
const plan = () => planAscSyncFanout(Date.now() + 3 * 3_600_000);

/** Connected for long: the newest 90 days are there. */
async function syncedBefore() {
  await client
    .from('integration_sync_health')
    .update({ needs_full_resync: false })
    .eq('owner_email', owner);
  await sync();
}

test('a year that breaks off is read again as a year, though the newest days were there', async () => {
  await syncedBefore();
  expect(await stored('asc_country_metrics')).toEqual(sold(90));
  database.fail({ on: 'bulk_upsert_asc', status: 500, times: 100 });
  await expect(syncOneAscUser(owner, 'full')).rejects.toThrow('in the database');
  expect(await account()).toMatchObject({ sync_status: 'error' });
  database.recover();
  await sync();
  expect(await stored('asc_country_metrics')).toEqual(sold(365));
});

test('one day that Apple can’t give now is fetched by the next run, and nobody is written to', async () => {
  await syncedBefore();
  const day = isoDaysAgo(2);
  store.fail({ on: `reportDate%5D=${day}`, status: 503, times: 100 });
  await client.from('asc_credentials').update({ last_synced_metric_date: isoDaysAgo(10) });
  await sync();
  expect(resend.emails).toEqual([]);
  expect(await account()).toMatchObject({
    sync_status: 'error',
    sync_error: expect.stringMatching(new RegExp(`^1 day\\(s\\) failed\\. ${day}: `)),
    last_synced_metric_date: isoDaysAgo(3),
  });
  expect(await health()).toMatchObject({ status: 'degraded', error_class: 'transient' });
  expect(await plan()).toEqual([owner]);
  expect(await stored('asc_daily_metrics')).toEqual(sold(90));

  store.recover();
  await sync();
  expect(await account()).toMatchObject({
    sync_status: 'success',
    last_synced_metric_date: company.lastDay,
  });
  expect(await plan()).toEqual([]);
});

test('who sells no subscriptions is caught up all the same', async () => {
  store.fail({ on: 'reportType%5D=SUBSCRIPTION', status: 404, times: 1000 });
  await syncedBefore();
  expect(await account()).toMatchObject({
    sync_status: 'success',
    last_synced_metric_date: company.lastDay,
  });
  expect(await plan()).toEqual([]);
});

test('a report that is late is no day without sales', async () => {
  store.fail({ on: `reportDate%5D=${company.lastDay}`, status: 404, times: 100 });
  await syncedBefore();
  expect(await account()).toMatchObject({
    sync_status: 'success',
    last_synced_metric_date: isoDaysAgo(2),
  });
  const { data } = await client
    .from('asc_daily_metrics')
    .select('downloads')
    .eq('metric_date', company.lastDay);
  expect(data).toEqual([]);
  expect(await plan()).toEqual([owner]);
});

test('purchases in an app that came since the last look belong to it', async () => {
  await syncedBefore();
  const before = await stored('asc_daily_metrics');
  const cached = (await health())?.probe_cache as { catalog: unknown[] };
  await client
    .from('integration_sync_health')
    .update({ probe_cache: { ...cached, catalog: cached.catalog.slice(1) } })
    .eq('stream', 'metrics');
  await sync();
  expect((await health())?.probe_cache).toEqual(cached);
  const { rows } = await db.query('select distinct app_apple_id from asc_daily_metrics');
  expect(rows).toHaveLength(company.apps.length);
  expect(await stored('asc_daily_metrics')).toEqual(before);
});

test('visits and subscriptions come beside the sales, and each tells its own trouble', async () => {
  const [app] = company.apps;
  if (!app) throw new Error('The company has no app.');
  const healthOf = async () =>
    (
      await client
        .from('integration_sync_health')
        .select('stream, status, needs_full_resync, caught_up_through')
        .order('stream')
    ).data;
  await syncAscDetails(owner);
  const { data: days } = await client
    .from('asc_subscription_metrics_daily')
    .select()
    .eq('app_apple_id', app.appleId)
    .order('metric_date');
  expect(days.length).toBeGreaterThan(85);
  const sold = company.countries.flatMap((country) =>
    app.products
      .filter(({ period }) => period)
      .map((product) => subscriptionDay(app, product, country, company.lastDay)),
  );
  const paying = sold.reduce((sum, { active }) => sum + active, 0);
  expect(days.at(-1)).toMatchObject({ metric_date: company.lastDay, paying_subscribers: paying });
  expect(days.at(-1)?.mrr_usd).toBeGreaterThan(0);
  expect(days.filter(({ churn_rate: rate }) => rate === null)).toHaveLength(1);

  const day = isoDaysAgo(10);
  const { data: visits } = await client
    .from('asc_analytics_source_metrics')
    .select()
    .match({ app_apple_id: app.appleId, metric_date: day, source: 'App Store search' })
    .single();
  const expected = company.countries
    .flatMap((country) => visitsBySource(storeDay(app, country, day)))
    .filter(({ source }) => source === 'App Store search')
    .reduce((sum, visit) => sum + visit.impressionsUnique, 0);
  expect(visits.impressions_unique).toBe(expected);
  const fine = { status: 'ok', needs_full_resync: false };
  const known = await healthOf();
  expect(known).toMatchObject([
    { stream: 'analytics', ...fine },
    { stream: 'metrics' },
    { stream: 'subscription_metrics', ...fine, caught_up_through: company.lastDay },
  ]);

  store.fail({ on: '/report-files/', status: 503, times: 1000 });
  store.requests.length = 0;
  await syncAscDetails(owner);
  const reports = store.requests.filter((request) => request.includes('SUBSCRIPTION_EVENT'));
  expect(reports.length).toBeLessThan(5);
  expect(await healthOf()).toMatchObject([{ status: 'failing' }, {}, { status: 'ok' }]);
});

test.each([
  { refusal: 'of a revoked key', status: 401, mails: [0, 1, 1], state: 'blocked' },
  { refusal: 'that says no more', status: 400, mails: [1, 1, 1], state: 'failing' },
  { refusal: 'for a while', status: 503, mails: [0, 0, 0], state: 'failing' },
])('a refusal $refusal reaches the owner at most once', async ({ status, mails, state }) => {
  store.fail({ status, times: 1e6 });
  for (const count of mails) {
    await sync();
    expect(resend.emails).toHaveLength(count);
  }
  expect(await health()).toMatchObject({ status: state });
  expect(await plan()).toEqual(state === 'blocked' ? [] : [owner]);
});

test('on the owner’s own machine it refuses', async () => {
  const none = async () => [];
  setStoreAccountSource({ storeAccounts: none, storeConnections: none });
  await expect(sync()).rejects.toThrow('in the settings');
  setStoreAccountSource(null);
});
