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
import { getAscFigures } from './asc-figures.ts';
import { getGooglePlayFigures } from './google-play-metrics.ts';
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
  const scanned = { models: ['chatgpt', 'claude', 'gemini'], lastScanAt: null } as const;
  const snapshots = await getAiVisibility(apple, scanned);
  expect(snapshots.map(({ modelSlug }) => modelSlug)).toEqual(['chatgpt', 'gemini']);
  expect(snapshots[0]).toMatchObject({
    intentCoveragePct: 62.5,
    lastScanAt: '2026-01-05T04:00:00Z',
    topIntents: [{ visibilityPct: 70 }, { visibilityPct: 60 }, { visibilityPct: 50 }],
    bottomIntents: [{ visibilityPct: 10 }, { visibilityPct: 20 }, { visibilityPct: 30 }],
  });
});

const daysOf = <Figures extends object>(ages: number[], figures: (age: number) => Figures) =>
  ages.map((age) => ({ metric_date: isoDaysAgo(age), ...figures(age) }));

const ages = (newest: number, count: number) =>
  Array.from({ length: count }, (_, at) => newest + at);

test('a week of sales ends at the newest day that there is, and is held against the one before', async () => {
  const sold = { user_id: userId, app_apple_id: appId };
  await client
    .from('asc_daily_metrics')
    .insert([
      ...daysOf(ages(10, 7), () => ({ ...sold, downloads: 9, revenue: 1.1, subscriptions: 4 })),
      ...daysOf(ages(17, 33), () => ({ ...sold, downloads: 20, revenue: 1.1 })),
      { ...sold, user_id: '00000000-0000-4000-8000-000000000002', metric_date: isoDaysAgo(2) },
    ]);
  const { metrics } = await getAscFigures({ userId, appId });
  const days = { from: isoDaysAgo(16), to: isoDaysAgo(10), days: 7, asked: 7 };
  expect(metrics).toMatchObject({
    freshThrough: isoDaysAgo(10),
    downloads7d: 63,
    downloads30d: 523,
    revenue7d: 7.7,
    revenue30d: 33,
    subscriptionsActive: 4,
    deltaDownloadsPct: -55,
    deltaRevenuePct: 0,
    downloadsWeek: days,
    revenueWeek: days,
  });
  expect((await getAscFigures({ userId, appId: '1' })).metrics).toBeNull();
});

test('Google Play: figures that have stopped are those of their last week, and no revenue is not none', async () => {
  const app = { ownerEmail, userId, packageName: 'com.a' };
  const of = { owner_email: ownerEmail, package_name: 'com.a' };
  await client
    .from('google_play_daily_metrics')
    .insert(daysOf(ages(20, 14), (age) => ({ ...of, installs: age < 27 ? 30 : 10 })));
  await client.from('google_play_store_performance_daily').insert(
    daysOf(ages(1, 3), () => ({
      ...of,
      store_listing_visitors: 10,
      store_listing_acquisitions: 4,
    })),
  );
  const { metrics, analytics } = await getGooglePlayFigures(app);
  expect(metrics).toMatchObject({
    freshThrough: isoDaysAgo(20),
    ...{ downloads7d: 210, deltaDownloadsPct: 200 },
    ...{ revenue7d: null, revenueTracked: false, revenuePerInstall7d: null },
  });
  expect(analytics).toMatchObject({ impressions7d: 30, conversionRate7d: 40 });

  // Another app's orders tell that this one had none.
  const order = { ...of, package_name: 'com.b', estimated_revenue: 5, subscription_revenue: 5 };
  await client.from('google_play_daily_metrics').insert(daysOf([22], () => order));
  expect((await getGooglePlayFigures(app)).metrics).toMatchObject({
    ...{ revenue7d: 0, revenueTracked: true, revenueUntrackedReason: null },
  });

  // Beside installs of this week, sales of an earlier one are none of it.
  await client
    .from('google_play_daily_metrics')
    .insert(daysOf(ages(3, 17), () => ({ ...of, installs: 10 })));
  const unknown = { revenue7d: null, revenue30d: null, revenueWeek: null, revenueTracked: false };
  expect((await getGooglePlayFigures(app)).metrics).toMatchObject({
    ...{ ...unknown, downloads7d: 70, salesEndedOn: null },
    revenueUntrackedReason: expect.stringContaining(`are of ${isoDaysAgo(22)}`),
  });
  await client.from('missing_days').insert({
    ...{ user_id: userId, app_id: '', metric_date: isoDaysAgo(9) },
    source_table: 'google_play_sales',
  });
  expect((await getGooglePlayFigures(app)).metrics).toMatchObject({
    ...{ ...unknown, salesEndedOn: isoDaysAgo(22) },
  });
});

test('visits and where they come from', async () => {
  const key = { user_id: userId, app_apple_id: appId, metric_date: isoDaysAgo(1) };
  expect((await getAscFigures({ userId, appId })).analytics).toBeNull();
  await client.from('asc_analytics_source_metrics').insert([
    { ...key, source: 'App Store browse', impressions_unique: 500, page_views_unique: 50 },
    { ...key, source: 'App Store search', impressions_unique: 1500, page_views_unique: 100 },
    { ...key, source: 'Web referrer', impressions_unique: 70 },
  ]);
  expect((await getAscFigures({ userId, appId })).analytics).toEqual({
    impressions7d: 2000,
    pageViews7d: 150,
    conversionRate7d: 7.5,
    topSources: [
      { source: 'App Store search', impressions: 1500 },
      { source: 'App Store browse', impressions: 500 },
      { source: 'Web referrer', impressions: 70 },
    ],
  });
});
