import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { searchListings } from '../../../demo/app-store-listings.ts';
import { type AppStoreLookupService, startAppStoreLookup } from '../../../demo/app-store-lookup.ts';
import { createCompany } from '../../../demo/company.ts';
import {
  type GooglePlayStoreService,
  startGooglePlayStore,
} from '../../../demo/google-play-store.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'keyword-tracker-'));
vi.stubEnv('HOME', folder);
vi.stubEnv('ORVANTA_USER_DATA', folder);

const { getDb } = await import('#main/databases/connector-store.ts');
const tracker = await import('./keyword-tracker.ts');

const company = createCompany({ days: 2 });
const [app] = company.apps;
if (!app?.packageName) throw new Error('The company has no app in both stores.');
const apple = { platform: 'apple', appStoreId: app.appleId, appName: app.name };
const google = { platform: 'google', appStoreId: app.packageName };
let appStore: AppStoreLookupService;
let playStore: GooglePlayStoreService;

beforeAll(async () => {
  appStore = await startAppStoreLookup(company);
  playStore = await startGooglePlayStore(company);
  for (const [name, value] of Object.entries({ ...appStore.variables, ...playStore.variables })) {
    vi.stubEnv(name, value);
  }
});
beforeEach(() => {
  for (const { id } of tracker.getKeywordRankData().rows) tracker.removeTrackedKeyword(id);
});
afterEach(() => {
  appStore.recover();
  playStore.recover();
});
afterAll(() => Promise.all([appStore.close(), playStore.close()]));

const rows = () =>
  tracker.getKeywordRankData().rows.flatMap(({ id }) => tracker.getTrackedKeyword(id) ?? []);

test('a keyword is tracked once for an app, a store and a country', () => {
  tracker.addTrackedKeyword({ ...apple, keyword: ' Tide  Chart', country: 'US' });
  tracker.addTrackedKeyword({ ...apple, keyword: 'tide chart', appName: 'Other' });
  tracker.addTrackedKeyword({ ...apple, keyword: 'tide chart', country: 'de' });
  tracker.addTrackedKeyword({ platform: 'huawei', keyword: 'tide chart' });
  expect(
    rows().map(({ keyword, country, platform, appName }) => [keyword, country, platform, appName]),
  ).toEqual([
    ['tide chart', 'us', 'apple', null],
    ['tide chart', 'de', 'apple', app.name],
    ['tide chart', 'us', 'apple', app.name],
  ]);
  const found = (search: string) => tracker.getKeywordRankData({ search }).rowCount;
  expect(['CHART', app.name, 'moon'].map(found)).toEqual([3, 2, 0]);
  expect(() => tracker.addTrackedKeyword({ ...apple, keyword: ' – ' })).toThrow(
    'Keyword is required.',
  );
  expect(tracker.removeTrackedKeyword('nobody')).toBe(false);
});

test('each check tells the place in the store’s own order and the apps around it', async () => {
  expect(await tracker.refreshKeywordRanks()).toMatchObject({ refreshed: 0, total: 0 });
  tracker.addTrackedKeyword({ ...apple, keyword: 'tide chart' });
  tracker.addTrackedKeyword({ ...google, keyword: 'tide chart' });
  tracker.addTrackedKeyword({ platform: 'apple', keyword: 'tide chart' });
  tracker.addTrackedKeyword({ ...apple, keyword: 'plant care' });
  const done = { refreshed: 4, failed: 0, total: 4, failure: null };
  expect(await tracker.refreshKeywordRanks()).toEqual(done);

  const [plants, pool, play, tides] = rows();
  const order = searchListings(appStore.listings, 'tide chart').map(({ id }) => id);
  expect(tides).toMatchObject({
    currentRank: order.indexOf(app.appleId) + 1,
    previousRank: null,
    resultCount: Math.min(order.length, 200),
  });
  expect(tides?.rankedApps.map(({ storeAppId }) => storeAppId)).toEqual(order.slice(0, 50));
  expect(tides?.rankedApps[0]).toMatchObject({ rank: 1, reviews: expect.any(Number) });
  expect(play).toMatchObject({
    currentRank: expect.any(Number),
    rankedApps: { 0: { reviews: null } },
  });
  expect(pool).toMatchObject({ currentRank: null, resultCount: tides?.resultCount });
  expect(plants).toMatchObject({ currentRank: null, lastCheckedAt: tides?.lastCheckedAt });

  appStore.gone.add(app.appleId);
  await tracker.refreshTrackedKeyword(tides?.id ?? '');
  appStore.gone.clear();
  expect(rows()[3]).toMatchObject({ currentRank: null, previousRank: tides?.currentRank });
  expect(rows()[3]?.history.map(({ rank }) => rank)).toEqual([tides?.currentRank, null]);
  expect(rows()[2]?.history).toHaveLength(1);
});

test('one search tells of every app that is watched for it, and the list has any order', async () => {
  const apps = company.apps.map(({ appleId, name }) => ({ appStoreId: appleId, appName: name }));
  for (const keyword of ['notes', 'tide chart']) {
    for (const watched of apps) tracker.addTrackedKeyword({ ...apple, ...watched, keyword });
  }
  appStore.requests.length = 0;
  const total = 2 * apps.length;
  expect(await tracker.refreshKeywordRanks()).toMatchObject({ refreshed: total, total });
  expect(appStore.requests).toHaveLength(2);

  const ranks = (isDescending: boolean) =>
    tracker
      .getKeywordRankData({ sort: { key: 'rank', isDescending } })
      .rows.map(({ currentRank }) => currentRank);
  const found = ranks(false).filter((rank) => rank !== null);
  expect(found.length).toBeGreaterThan(1);
  expect(found).toEqual(found.toSorted((one, other) => one - other));
  const unknown = Array(total - found.length).fill(null);
  expect(ranks(false)).toEqual([...found, ...unknown]);
  expect(ranks(true)).toEqual([...found.toReversed(), ...unknown]);
});

test('what was checked stays when others fail, and a removed keyword leaves nothing', async () => {
  for (const keyword of ['notes', 'simple notes']) tracker.addTrackedKeyword({ ...apple, keyword });
  playStore.fail({ status: 503, times: 9 });
  tracker.addTrackedKeyword({ ...google, keyword: 'notes' });
  const refresh = tracker.refreshKeywordRanks();
  expect(tracker.getKeywordRankData().refresh).toEqual({ done: 0, total: 3 });
  tracker.removeTrackedKeyword(rows()[2]?.id ?? '');
  expect(await refresh).toMatchObject({
    refreshed: 2,
    failed: 1,
    failure: expect.stringContaining('Google Play'),
  });
  expect(rows().map(({ history }) => history.length)).toEqual([0, 1]);
  expect(tracker.getKeywordRankData().refresh).toBeNull();
  const [left] = getDb('keyword')
    .prepare('SELECT count(*) AS checks FROM local_keyword_rank_snapshots')
    .all();
  expect(left).toMatchObject({ checks: 1 });
});
