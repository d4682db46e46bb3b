import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import googlePlayScraper from 'google-play-scraper';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { cache } from '#server/cache.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { createCompany } from '../../../demo/company.ts';
import {
  type GooglePlayStoreService,
  startGooglePlayStore,
  VISIT,
} from '../../../demo/google-play-store.ts';
import {
  getKeywordSuggestions,
  getOrFetchApp,
  getSimilarApps,
  getTopAppsInCategory,
  searchGooglePlay,
} from './google-play.ts';

const { clear } = await testDatabase('hosted');
const company = createCompany({ days: 2 });
const own = company.apps.find(({ packageName }) => packageName);
const packageName = own?.packageName ?? '';
let store: GooglePlayStoreService;

beforeAll(async () => {
  store = await startGooglePlayStore(company);
  vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'google-play-')));
  for (const [name, value] of Object.entries(store.variables)) vi.stubEnv(name, value);
});
beforeEach(async () => {
  cache.clear();
  store.requests.length = 0;
  store.questions.length = 0;
  await clear();
});
afterEach(() => store.recover());
afterAll(() => store.close());

type Listed = { appId: string; title: string; developer: string };
type PublicClient = {
  app: (query: object) => Promise<Listed & Record<string, unknown> & { description: string }>;
  search: (query: object) => Promise<Listed[]>;
  suggest: (query: object) => Promise<string[]>;
  list: (query: object) => Promise<Listed[]>;
};

/** Its types leave out that a request can be changed. */
const publicClient = googlePlayScraper as unknown as PublicClient;

/** The public client knows the real store's address alone, and keeps cookies for that one. */
const requestOptions = {
  hooks: {
    beforeRequest: [
      (options: { url: URL; headers: Record<string, string> }) => {
        options.url = new URL(options.url.pathname + options.url.search, store.address);
        options.headers.cookie = VISIT;
      },
    ],
  },
};

test('a listing is that which a public client reads, and the last one stands in for the store', async () => {
  const mine = await getOrFetchApp(packageName, 'de');
  const theirs = await publicClient.app({ appId: packageName, country: 'DE', requestOptions });
  expect(mine).toMatchObject({ appId: packageName, title: own?.name, developer: company.name });
  expect(mine?.metadata).toEqual({
    title: theirs.title,
    summary: theirs.summary,
    description: theirs.description.replaceAll('\r\n', '\n'),
    version: theirs.version,
    rating: theirs.score,
    ratings: theirs.ratings,
    reviews: theirs.reviews,
    price: theirs.price,
    free: theirs.free,
    currency: theirs.currency,
    recentChanges: theirs.recentChanges,
    genre: theirs.genre,
    genreId: theirs.genreId,
    updated: theirs.updated,
    screenshots: theirs.screenshots,
    icon: theirs.icon,
    developer: theirs.developer,
  });
  expect(mine?.metadata).toMatchObject({ currency: 'EUR', free: true });

  store.fail({ status: 503, times: 9 });
  expect((await getOrFetchApp(packageName, 'DE'))?.title).toBe(own?.name);
  expect(await getOrFetchApp(packageName, 'DE', 'en', { force: true })).toEqual(mine);
  store.recover();
  store.fail({ status: 200, body: '<script>AF_initDataCallback({key: 1});</script>', times: 1 });
  expect(await getOrFetchApp(packageName, 'DE', 'en', { force: true })).toEqual(mine);
  expect(await getOrFetchApp('com.nobody.here')).toBeNull();
});

test.each(['notes', 'My Pal'])('the results for "%s" keep their order', async (term) => {
  const mine = await searchGooglePlay(term, 'us', 200);
  const theirs = await publicClient.search({ term, num: 200, requestOptions });
  expect(mine.map(({ appId }) => appId)).toEqual(theirs.map(({ appId }) => appId));
  expect(mine[0]).toMatchObject({ title: theirs[0]?.title, developer: theirs[0]?.developer });
  expect(new Set(mine.map(({ appId }) => appId)).size).toBe(mine.length);
  expect(mine.length).toBeGreaterThan(30);
  expect(await searchGooglePlay(term, 'us', 5)).toEqual(mine.slice(0, 5));
});

test('a search that cannot be had is no search without results', async () => {
  expect(await searchGooglePlay('xyzzy')).toEqual([]);
  store.fail({ status: 200, body: '<html>Welcome to a new Google Play', times: 1 });
  await expect(searchGooglePlay('notes')).rejects.toThrow('without data');
  store.fail({ status: 429, times: 9 });
  await expect(searchGooglePlay('notes')).rejects.toMatchObject({ kind: 'rate_limit' });
});

test('similar apps are others, best known first', async () => {
  const similar = await getSimilarApps(packageName, 'US', 4);
  expect(similar.map(({ title }) => title)).toEqual([
    'Harbor Tides',
    'Swell Almanac',
    'Gust & Gale',
    'Moonwater',
  ]);
  expect(Object.keys(similar[0] ?? {}).sort()).toEqual([
    'appId',
    'developer',
    'icon',
    'rating',
    'reviewsCount',
    'title',
  ]);
  expect(await getSimilarApps('com.nobody.here')).toEqual([]);
});

test('suggestions and charts are those that a public client reads', async () => {
  const suggestions = await getKeywordSuggestions(' Tide');
  const terms = await publicClient.suggest({ term: 'tide', requestOptions });
  expect(suggestions.map(({ term }) => term)).toEqual(terms);
  expect(suggestions[0]).toEqual({ term: 'tide chart', suggestRank: 1 });

  store.questions.length = 0;
  const { apps } = await getTopAppsInCategory('WEATHER', 'us', 'top-free', 20);
  const chart = await publicClient.list({ category: 'WEATHER', num: 20, requestOptions });
  expect(apps.map(({ appId }) => appId)).toEqual(chart.slice(0, 20).map(({ appId }) => appId));
  const [mine, theirs] = store.questions;
  expect(JSON.parse(mine ?? '')).toEqual(JSON.parse(theirs ?? ''));
  store.fail({ status: 503, times: 9 });
  expect(await getTopAppsInCategory('WEATHER', 'us', 'top-paid')).toEqual({ apps: [] });
});
