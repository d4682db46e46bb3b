import { asSchema, type ToolSet } from 'ai';
import { beforeEach, expect, test } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { mapPreferences } from '../preferences/preference-fields.ts';
import { buildAscReadTools } from './ask-tools-asc-read.ts';
import { buildReadTools } from './ask-tools-core-read.ts';

const { db, client, clear } = await testDatabase();

const userId = '00000000-0000-4000-8000-000000000001';
const ownerEmail = 'ida@example.com';

beforeEach(async () => {
  await clear();
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, ownerEmail]);
});

const prefs = mapPreferences({ enabled_integrations: ['slack'] });
const context = { ownerEmail, appId: '7', country: 'us', prefs };
const tools: ToolSet = { ...buildReadTools(context), ...buildAscReadTools(context) };

/** As a model calls it: the input passes the tool's schema first. */
async function call(name: string, given: object = {}) {
  const tool = tools[name];
  const input = await asSchema(tool?.inputSchema).validate?.(given);
  if (!input?.success) throw new Error(`${name} refuses ${JSON.stringify(given)}`);
  return tool?.execute?.(input.value, { toolCallId: '1', messages: [], context: undefined });
}

const ofApp = <Figures extends object>(days: number, more: Figures) => ({
  user_id: userId,
  app_apple_id: '7',
  metric_date: isoDaysAgo(days),
  ...more,
});

const visits = (days: number, seen: number, opened: number, source = 'App Store search') =>
  ofApp(days, { source, impressions_unique: seen, page_views_unique: opened });

test('downloads and traffic keep the days that one report lacks apart from zero', async () => {
  await client
    .from('asc_daily_metrics')
    .insert([
      ofApp(1, { downloads: 40 }),
      ofApp(2, { downloads: 0 }),
      ofApp(3, { downloads: 30 }),
      { ...ofApp(1, { downloads: 999 }), app_apple_id: '8' },
    ]);
  await client
    .from('asc_analytics_source_metrics')
    .insert([
      visits(3, 1000, 90),
      visits(4, 500, 10),
      visits(20, 500, 10),
      visits(3, 5, 30, 'Web'),
    ]);
  await client.from('missing_days').insert([
    { user_id: userId, source_table: 'asc_daily_metrics', app_id: '', metric_date: isoDaysAgo(5) },
    { user_id: userId, source_table: 'asc_daily_metrics', app_id: '8', metric_date: isoDaysAgo(6) },
  ]);
  const none = { downloads: null, impressions: null, pageViews: null };
  const [newest, visited] = [isoDaysAgo(1), isoDaysAgo(3)];
  expect(await call('get_daily_downloads', { days: 3 })).toEqual({
    appId: '7',
    sources: expect.objectContaining({ downloads: expect.stringContaining('Sales reports') }),
    totals: {
      downloads: { value: 70, from: visited, to: newest, changePct: null },
      impressions: { value: 1500, from: isoDaysAgo(5), to: visited, changePct: null },
      pageViews: { value: 100, from: isoDaysAgo(5), to: visited, changePct: null },
      conversionPct: 25,
    },
    series: [
      { ...none, date: newest, downloads: 40 },
      { ...none, date: isoDaysAgo(2), downloads: 0 },
      { date: visited, downloads: 30, impressions: 1000, pageViews: 90 },
      { date: isoDaysAgo(4), downloads: null, impressions: 500, pageViews: 10 },
      { date: isoDaysAgo(5), downloads: null, impressions: 0, pageViews: 0 },
    ],
    note: expect.stringMatching(
      new RegExp(
        `^Sales data runs to ${newest}, Analytics to ${visited}; a day that one of them lacks is null, not zero. Downloads and proceeds of [A-Z][a-z]+ \\d+ could not be read`,
      ),
    ),
  });
  const window = { from: isoDaysAgo(4), to: isoDaysAgo(2) };
  expect(await call('get_daily_downloads', window)).toMatchObject({
    totals: { downloads: { ...window, from: visited, value: 30, covers: '2 of 3 days' } },
  });
  expect(await call('get_daily_downloads', { appId: '9' })).toMatchObject({
    totals: { ...none, conversionPct: null },
    series: [],
    note: expect.stringMatching(/^No Sales reports .+ No Analytics reports /),
  });
  await expect(call('get_daily_downloads', { from: 'May' })).rejects.toThrow('refuses');
});

test('one question tells how all apps did, however many', async () => {
  const apps = Array.from({ length: 70 }, (_, place) => String(100 + place));
  await client
    .from('user_apps')
    .insert(apps.map((id) => ({ user_id: userId, app_id: Number(id), app_name: `App ${id}` })));
  const sold = (app_apple_id: string, place: number) =>
    [1, 2].map((age) => ({
      ...ofApp(age, { downloads: age === 1 ? 10 + place : 20, revenue: 1.5 }),
      app_apple_id,
    }));
  await client.from('asc_daily_metrics').insert(apps.flatMap(sold));
  const yesterday = { from: isoDaysAgo(1), to: isoDaysAgo(1) };
  const smallest = { downloads: 10, downloadsChangePct: -50, proceedsUsd: 1.5 };
  expect(await call('get_daily_downloads', { appId: 'all', days: 1 })).toMatchObject({
    totals: {
      downloads: { ...yesterday, value: 70 * 10 + (69 * 70) / 2 },
      proceedsUsd: { ...yesterday, value: 105, changePct: 0 },
    },
    apps: { length: 70, 69: { appName: 'App 100', ...smallest } },
  });
  expect(await call('list_apps')).toMatchObject({ apps: { length: 70 } });
});

test('subscriptions add up, and nothing is made of no rows', async () => {
  const day = { trial_starts: 3, trial_conversions: 1, canceled_subscriptions: 5 };
  await client
    .from('asc_subscription_metrics_daily')
    .insert([
      ofApp(31, { ...day, paying_subscribers: 12 }),
      ofApp(2, { ...day, mrr_usd: 100, new_subscriptions: 2 }),
      ofApp(1, { ...day, mrr_usd: 110.5, paying_subscribers: 20, churn_rate: 0.01 }),
    ]);
  expect(await call('get_subscription_metrics')).toMatchObject({
    latest: { date: isoDaysAgo(1), mrrUsd: 110.5, payingSubscribers: 20 },
    totals: { newSubscriptions: 2, netSubs: 8, churnPctPerMonth: 26, trialConversionPct: 33.33 },
    series: [
      { mrrUsd: 110.5, churnPctOfDay: 1 },
      { mrrUsd: 100, new: 2, canceled: 5 },
    ],
  });
  const nothing = await call('get_subscription_metrics', { appId: '9', days: 5 });
  expect(nothing).toEqual({
    appId: '9',
    note: expect.stringMatching(/^No subscription metrics in this window/),
    series: [],
  });
});

test('totals cover every country, not only those of the list', async () => {
  const rows = [
    { country: 'US', downloads: 5, revenue: 1.006 },
    { country: 'DE', downloads: 9, revenue: 2.5 },
    { country: 'JP', downloads: 1, revenue: 50 },
  ];
  await client.from('asc_country_metrics').insert(rows.map((row) => ofApp(1, row)));
  await client.from('asc_daily_metrics').insert([ofApp(1, {}), ofApp(9, {})]);
  expect(await call('get_country_breakdown', { topN: 2 })).toEqual({
    appId: '7',
    covers: '9 of 30 days',
    from: isoDaysAgo(9),
    to: isoDaysAgo(1),
    totals: { downloads: 15, proceedsUsd: 53.51 },
    countries: [
      { country: 'DE', downloads: 9, proceedsUsd: 2.5 },
      { country: 'US', downloads: 5, proceedsUsd: 1.01 },
    ],
    note: 'The totals cover all 3 countries, the list the first 2.',
  });
  const before = { from: isoDaysAgo(60), to: isoDaysAgo(50) };
  const unsynced = await call('get_country_breakdown', before);
  expect(unsynced).toMatchObject({ ...before, covers: '0 of 11 days', countries: [] });
  expect(unsynced).not.toHaveProperty('totals');
});

test('connections, actions and saved sources are the owner’s own', async () => {
  const owned = { owner_email: ownerEmail };
  await client.from('cofounder_integrations').insert([
    { ...owned, provider: 'slack', enabled: true, oauth_external_id: 'T1' },
    { ...owned, provider: 'linear', enabled: false, oauth_account_label: 'Row' },
    { owner_email: 'max@example.com', provider: 'github', enabled: true },
  ]);
  expect(await call('list_integrations')).toMatchObject({
    enabledInPreferences: ['slack'],
    connected: [{ provider: 'slack', account: 'T1', lastError: null }],
    disconnected: [{ provider: 'linear', account: 'Row' }],
    notConfigured: ['github', 'notion', 'telegram'],
  });

  const action = { ...owned, app_id: '7', action_type: 'linear_issue', payload: {} };
  await client.from('cofounder_actions').insert([
    { ...action, fingerprint: 'a', status: 'applied', run_output: `${'x'.repeat(8000)} PR: 7` },
    { ...action, fingerprint: 'b', status: 'proposed' },
    { ...action, fingerprint: 'c', status: 'proposed', app_id: '8' },
  ]);
  const actions = { status: 'applied' };
  expect(await call('list_recent_actions')).toMatchObject({
    actions: [{}, {}],
    otherApps: expect.stringMatching(/^1 proposal for other apps waits/),
  });
  expect(await call('list_recent_actions', actions)).toMatchObject({
    actions: [{ ...actions, run_output: expect.stringMatching(/^x{594} PR: 7$/) }],
  });

  const source = { ...owned, kind: 'url', status: 'ingested' };
  await client.from('cofounder_knowledge_sources').insert([
    { ...source, content_hash: '1', title: 'Pricing, 50% off (2025)', audit: { verdict: 'ok' } },
    { ...source, content_hash: '2', summary: 'On pricing', app_id: '7' },
    { ...source, content_hash: '3', title: 'Pricing', status: 'pending' },
  ]);
  const found = async (query: string) => call('search_knowledge', { query });
  expect(await found(' PRICING ')).toMatchObject({ count: 2 });
  expect(await found('50% off (')).toMatchObject({
    sources: [{ auditVerdict: 'ok', scope: 'global' }],
  });
  expect(await found(' ')).toMatchObject({ count: 2 });
});

test('without an account there are reasons instead of figures', async () => {
  await clear();
  expect(await call('list_apps')).toEqual({ error: 'Web Supabase not configured', apps: [] });
  expect(await call('get_daily_downloads')).toEqual({
    error: expect.stringMatching(/^The owner's account isn't known here/),
  });
});
