import type { ToolSet } from 'ai';
import { afterAll, afterEach, beforeEach, expect, test } from 'vitest';
import { config } from '#server/config/config.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setOwnerAnalytics } from '#server/owner-analytics.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { startAnalyticsServer } from '../../../demo/analytics-server.ts';
import { createCompany } from '../../../demo/company.ts';
import { queryString } from './analytics-cloud-client.ts';
import { buildAnalyticsReadTools } from './ask-tools-analytics.ts';

const { db, client, clear } = await testDatabase('hosted');
const company = createCompany();
const { ownerEmail } = company;
const [measured, untied] = company.apps;
const server = await startAnalyticsServer(company);

/** As the main process reads it for the worker. */
const ownServer = {
  hasAnalytics: async () => true,
  analytics: async ({ path }: { path: string }) => {
    const headers = { Authorization: `Bearer ${server.adminToken}` };
    const reply = await fetch(`${server.address}/v1${path}`, { headers });
    return { ok: reply.ok, status: reply.status, data: await reply.json() };
  },
};

const MADE_UP_ID = 1_790_000_000_123;

beforeEach(async () => {
  await clear();
  setStoreAccountSource({ storeAccounts: async () => [], storeConnections: async () => [] });
  setOwnerAnalytics(ownServer);
  const userId = crypto.randomUUID();
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, ownerEmail]);
  const build = { user_id: userId, product_group_id: crypto.randomUUID(), is_live: true };
  await client.from('user_apps').insert([
    {
      ...build,
      platform: 'ios',
      app_id: Number(measured?.appleId),
      store_app_id: measured?.appleId,
    },
    {
      ...build,
      platform: 'android',
      app_id: MADE_UP_ID,
      store_app_id: measured?.packageName,
    },
    {
      ...{ ...build, product_group_id: crypto.randomUUID(), platform: 'ios' },
      ...{ app_id: Number(untied?.appleId), store_app_id: untied?.appleId },
    },
  ]);
});
afterEach(() => server.recover());
afterAll(async () => {
  setOwnerAnalytics(null);
  setStoreAccountSource(null);
  await server.close();
});

function call(name: string, input: object = {}, appId = measured?.appleId ?? '') {
  const tools: ToolSet = buildAnalyticsReadTools({ ownerEmail, appId });
  const given = { range: '7d', status: 'all', level: 'campaign', ...input };
  return tools[name]?.execute?.(given, {} as never) as Promise<Record<string, never>>;
}

test('answers come from where the screens have them, cut to what a model reads', async () => {
  const summary = await call('analytics_summary', { filter: 'country:DE' });
  expect(summary).toMatchObject({ range: '7d', timeZone: 'Europe/Copenhagen' });
  expect(server.requests.at(-1)).toBe('GET /v1/apps/app_1/dashboard?range=7d&filter=country%3ADE');
  expect((await call('analytics_breakdown', { dimension: 'country' })).rows).not.toHaveLength(0);

  const { users, more } = await call('analytics_users', { install_id: '  ' });
  expect([users, more]).toEqual([expect.objectContaining({ length: 25 }), true]);
  expect(server.requests.at(-1)).toBe('GET /v1/apps/app_1/users?range=7d&limit=25');
  const { installId } = (users as { installId: string }[] | undefined)?.[0] ?? {};
  expect(await call('analytics_users', { install_id: installId })).toMatchObject({
    events: expect.any(Array),
    eventsOmitted: 0,
  });
});

test('an app is known by any of its ids, and its own store comes first', async () => {
  await call('analytics_links', {}, String(MADE_UP_ID));
  expect(server.requests.at(-1)).toContain('/apps/app_2/links');
  await call('analytics_links', { app_id: ` ${measured?.appleId} ` }, 'whatever');
  expect(server.requests.at(-1)).toContain('/apps/app_1/links');
});

test('what keeps an answer away is told', async () => {
  expect(await call('analytics_links', {}, '404')).toMatchObject({ code: 'APP_NOT_FOUND' });
  const unlinked = await call('analytics_links', {}, untied?.appleId);
  expect(unlinked).toMatchObject({ code: 'NOT_ENABLED' });
  expect(unlinked.error).toContain('add the Orvanta SDK');
  server.fail({ on: '/links', status: 404, body: '{}' });
  await expect(call('analytics_links')).rejects.toThrow('Analytics service returned 404.');
  setOwnerAnalytics(null);
  expect(await call('analytics_links')).toMatchObject({ code: 'NOT_CONFIGURED' });
});

test('spend that nobody tells leaves what the SDK saw', async () => {
  const { appleAds, rows, totals, channels, series } = await call('analytics_roas');
  expect({ appleAds, totals }).toEqual({ appleAds: { connected: false }, totals: null });
  expect(rows).not.toHaveLength(0);
  // In Copenhagen the day begins an hour or two before the networks' own.
  expect(series).toHaveProperty('length', expect.toBeOneOf([6, 7]));
  expect(channels).toMatchObject([
    { channel: 'tiktok_ads', connected: false, rows: [{ name: 'Spring TikTok', spend: 0 }] },
    { channel: 'meta_ads', connected: false, rows: [] },
  ]);
});

test('a report that lacks a part names it', async () => {
  expect(await call('analytics_roas')).not.toHaveProperty('unread');
  server.fail({ on: '/links', status: 404, body: '{}' });
  server.fail({ on: '/dashboard', status: 404, body: '{}' });
  const { unread } = await call('analytics_roas');
  expect(unread).toHaveLength(2);
});

test('an account that cannot be read is not one that is missing', async () => {
  setStoreAccountSource({
    storeAccounts: async ({ provider }) => {
      if (provider === 'tiktok_ads') throw new Error('The keychain is locked.');
      return [];
    },
    storeConnections: async () => [],
  });
  const { channels } = await call('analytics_roas');
  expect(channels).toMatchObject([
    { channel: 'tiktok_ads', connected: true, error: 'The keychain is locked.', totals: null },
    { channel: 'meta_ads', connected: false },
  ]);
});

test('the hosted service asks the analytics service by tenant', async () => {
  setOwnerAnalytics(null);
  Object.assign(config.analyticsCloud, { url: server.address, serviceToken: server.adminToken });
  const owner = { owner_email: ownerEmail };
  await client.from('analytics_cloud_tenants').insert({ ...owner, tenant_id: 'row/1' });
  await client
    .from('analytics_cloud_apps')
    .insert({ ...owner, app_id: measured?.appleId ?? '', analytics_app_id: 'cloud 1' });
  await expect(call('analytics_anomalies')).rejects.toThrow('Not found.');
  expect(server.requests.at(-1)).toBe('GET /v1/tenants/row%2F1/apps/cloud%201/anomalies?range=7d');
  Object.assign(config.analyticsCloud, { url: '', serviceToken: '' });
});

test.each<[Parameters<typeof queryString>[0], string]>([
  [{ a: '', b: null, c: undefined, d: [''] }, ''],
  [{ a: 'x y', b: ['1', '', '2'] }, '?a=x+y&b=1&b=2'],
  [{ a: 'x'.repeat(500) }, `?a=${'x'.repeat(300)}`],
])('a query of %j', (params, query) => {
  expect(queryString(params)).toBe(query);
});
