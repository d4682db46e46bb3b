import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import type { StoreAccount, StoreConnection } from '#common/store-accounts.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { setOrvantaApiTransport } from '#server/web-api.ts';
import { startAppStoreConnect } from '../../../demo/app-store-connect.ts';
import { createCompany, reviewsOf } from '../../../demo/company.ts';
import { startWebApi, type WebApiService } from '../../../demo/web-api.ts';
import { getAiVisibility } from './ai-visibility.ts';
import { getAscAnalytics, getAscMetrics } from './asc-figures.ts';
import { getKeywordMovers } from './keyword-movers.ts';
import { getCompetitors, getRecentReviews } from './reviews-and-competitors.ts';

const { client, clear } = await testDatabase();
const company = createCompany({ apps: 1, days: 60 });
const [made] = company.apps;
const ownerEmail = company.ownerEmail;
const userId = '00000000-0000-4000-8000-000000000001';
const appId = made?.appleId ?? '';
const packageName = made?.packageName ?? '';
/** Apps of Google Play have digits of their own too. */
const playId = '4711';
const apple = { ownerEmail, appId, country: 'us' };
const google = { ...apple, appId: playId };

let service: WebApiService;
beforeAll(async () => {
  service = await startWebApi(company);
  setOrvantaApiTransport({ baseUrl: service.address, headers: service.headers });
});
afterAll(() => service.close());

beforeEach(async () => {
  await clear();
  service.recover();
  service.requests.length = 0;
  await client.from('asc_app_index').insert({ owner_email: ownerEmail, apple_app_id: appId });
  await client
    .from('asc_daily_metrics')
    .insert({ user_id: userId, app_apple_id: appId, metric_date: '2020-01-01' });
  await client.from('user_apps').insert([
    { user_id: userId, app_id: Number(appId), store_app_id: appId, platform: 'ios' },
    { user_id: userId, app_id: Number(playId), store_app_id: packageName, platform: 'android' },
  ]);
});

test.each([
  ['30d', 30],
  ['abc', 7],
  ['0d', 7],
])('movers of "%s" are those of %i days', async (period, days) => {
  const movers = await getKeywordMovers(apple, period);
  expect(movers).toMatchObject({ period: `${days}d`, summary: { newEntries: 1, droppedOut: 0 } });
  expect(movers?.summary.gainers).toBe(movers?.topGainers.length);
  for (const { rankBefore, rankAfter, delta } of movers?.topGainers ?? []) {
    expect(delta).toBe((rankBefore ?? 0) - rankAfter);
  }
  expect(movers?.newEntries[0]).toMatchObject({ rankBefore: null, delta: 0 });
});

test('movers are those of the App Store', async () => {
  expect(await getKeywordMovers(google)).toBeNull();
});

test('reviews that nobody could read are not none', async () => {
  const since = new Date(`${isoDaysAgo(60)}T00:00:00Z`);
  const reviews = (await getRecentReviews(apple, since)) ?? [];
  expect(reviews.length).toBeGreaterThan(0);
  expect(reviews.every(({ date }) => date && date >= isoDaysAgo(60))).toBe(true);
  service.fail({ status: 500, times: 3 });
  expect(await getRecentReviews(apple, since)).toBeNull();

  expect(await getRecentReviews(google, since)).toBeNull();
  const day = { owner_email: ownerEmail, package_name: packageName };
  await client.from('google_play_daily_metrics').insert({ ...day, metric_date: isoDaysAgo(3) });
  expect(await getRecentReviews(google, since)).toEqual([]);
  await client.from('google_play_reviews').insert([
    { ...day, review_id: 'a', star_rating: 2, review_last_modified_at: isoDaysAgo(2) },
    { ...day, review_id: 'b', star_rating: 5, review_last_modified_at: isoDaysAgo(90) },
  ]);
  expect(await getRecentReviews(google, since)).toMatchObject([{ rating: 2, content: null }]);
});

test('the owner’s own account has the reviews of every country', async () => {
  const store = await startAppStoreConnect(company);
  for (const [name, value] of Object.entries(store.variables)) vi.stubEnv(name, value);
  setStoreAccountSource({
    storeAccounts: async () => [{ ...store.credentials, syncs: [] } as unknown as StoreAccount],
    storeConnections: async () => [{ provider: 'app_store_connect' } as StoreConnection],
  });
  const since = new Date(`${isoDaysAgo(20)}T00:00:00Z`);
  const written = made ? reviewsOf(company, made, 'apple') : [];
  const recent = written.filter(({ day }) => day >= isoDaysAgo(20));
  expect(await getRecentReviews(apple, since)).toHaveLength(recent.length);
  expect(service.requests).toEqual([]);
  setStoreAccountSource(null);
  await store.close();
});

test('competitors and assistants', async () => {
  expect(await getCompetitors(ownerEmail, appId)).toEqual([
    { appId: '990001', name: 'Harbour Glass', developer: 'Glass & Co', icon: null },
    { appId: '990101', name: 'App 990101', developer: 'Unknown', icon: null },
  ]);
  service.fail({ on: 'model=claude', status: 404, times: 3 });
  const scanned = { models: ['chatgpt', 'claude', 'gemini'], lastScanAt: null };
  const snapshots = await getAiVisibility(apple, scanned);
  expect(snapshots.map(({ modelSlug }) => modelSlug)).toEqual(['chatgpt', 'gemini']);
  expect(snapshots[0]).toMatchObject({
    intentCoveragePct: 62.5,
    lastScanAt: '2026-01-05T04:00:00Z',
    topIntents: [{ visibilityPct: 70 }, { visibilityPct: 60 }, { visibilityPct: 50 }],
    bottomIntents: [{ visibilityPct: 10 }, { visibilityPct: 20 }, { visibilityPct: 30 }],
  });
});

test('a window of sales ends at the newest day that there is', async () => {
  const day = (age: number, downloads: number, revenue: number | null = null) => ({
    user_id: userId,
    app_apple_id: appId,
    metric_date: isoDaysAgo(age),
    downloads,
    revenue,
    subscriptions: age,
  });
  const others = { ...day(10, 900), user_id: '00000000-0000-4000-8000-000000000002' };
  await client
    .from('asc_daily_metrics')
    .insert([day(10, 50, 1.1), day(16, 100, 2.2), day(17, 60), day(39, 40), day(40, 7), others]);
  expect(await getAscMetrics({ userId, appId })).toEqual({
    freshThrough: isoDaysAgo(10),
    downloads7d: 150,
    downloads30d: 250,
    revenue7d: 3.3,
    revenue30d: 3.3,
    subscriptionsActive: 10,
    deltaDownloadsPct: 425,
    deltaRevenuePct: 0,
  });
  expect(await getAscMetrics({ userId, appId: '1' })).toBeNull();
});

test('visits and where they come from', async () => {
  const key = { user_id: userId, app_apple_id: appId, metric_date: isoDaysAgo(1) };
  expect(await getAscAnalytics({ userId, appId })).toBeNull();
  await client
    .from('asc_analytics_daily_metrics')
    .insert({ ...key, impressions_unique: 2000, page_views_unique: 150 });
  await client.from('asc_analytics_source_metrics').insert([
    { ...key, source: 'browse', impressions_unique: 500 },
    { ...key, source: 'search', impressions_unique: 1500 },
  ]);
  expect(await getAscAnalytics({ userId, appId })).toEqual({
    impressions7d: 2000,
    pageViews7d: 150,
    conversionRate7d: 7.5,
    topSources: [
      { source: 'search', impressions: 1500 },
      { source: 'browse', impressions: 500 },
    ],
  });
});
