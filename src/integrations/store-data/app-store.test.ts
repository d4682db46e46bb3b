import { mkdtempSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { cache } from '#server/cache.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { type AppStoreLookupService, startAppStoreLookup } from '../../../demo/app-store-lookup.ts';
import { createCompany } from '../../../demo/company.ts';
import {
  getKeywordSuggestions,
  getOrFetchApp,
  getSimilarApps,
  getTopAppsInCategory,
} from './app-store.ts';
import {
  iapsFromItunesApp,
  languageCodesFromApp,
  lookupApp,
  lookupApps,
  searchAppStore,
} from './app-store-lookup.ts';
import { parseIAPPrice, readStorePage, scrapeAppAttributes } from './app-store-page.ts';

const { clear } = await testDatabase('hosted');
const company = createCompany({ days: 2 });
const [own] = company.apps;
if (!own) throw new Error('The company has no app.');
let store: AppStoreLookupService;

beforeAll(async () => {
  store = await startAppStoreLookup(company);
  vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'app-store-')));
  for (const [name, value] of Object.entries(store.variables)) vi.stubEnv(name, value);
});
beforeEach(async () => {
  cache.clear();
  store.requests.length = 0;
  await clear();
});
afterEach(() => {
  store.recover();
  store.gone.clear();
});
afterAll(() => store.close());

test('records come in one request for a hundred ids, and a missing app is asked for again', async () => {
  const ids = store.listings.slice(0, 120).map(({ id }) => id);
  const found = await lookupApps(ids, 'DE');
  expect(found.map(({ trackId }) => String(trackId)).sort()).toEqual(ids.toSorted());
  expect(store.requests).toHaveLength(2);

  expect(await lookupApp('7')).toBeNull();
  expect(await lookupApp('7')).toBeNull();
  expect(await lookupApp(own.appleId, 'US')).toMatchObject({ trackName: own.name });
  expect(await lookupApp(own.appleId, 'us')).toMatchObject({ trackName: own.name });
  expect(store.requests).toHaveLength(5);
});

test.each(['us', 'de', 'jp', 'ch', 'eg'])('the product page in %s', async (country) => {
  const page = await readStorePage(own.appleId, country);
  expect(page).toMatchObject({
    subtitle: own.subtitle,
    versionHistory: [
      { version: own.version, releaseNotes: /two bugs/ },
      {},
      {},
      { releaseNotes: '' },
    ],
    screenshots: { iphone: { length: 4 }, ipad: { length: 2 } },
  });
  expect(page?.versionHistory[0]?.releaseDate).toMatch(/^\d{4}-\d\d-\d\dT08:16:46/);
  expect(page?.inAppPurchases.map(({ name }) => name)).toEqual(
    own.products.map(({ name }) => name),
  );
  expect(
    page?.inAppPurchases.every(({ formattedPrice }) => parseIAPPrice(formattedPrice) > 0),
  ).toBe(true);
  expect(page?.screenshots.iphone[0]).toMatch(/1290x2796bb\.jpg$/);
});

test('a page that has changed, or is another app’s, gives nothing', async () => {
  const nothing = { subtitle: null, promotionalText: null, versionHistory: [] };
  store.fail({ on: '/pages/', status: 200, body: '<html><h1>Tidewatch</h1></html>' });
  expect(await scrapeAppAttributes(own.appleId)).toEqual(nothing);
  store.gone.add(own.appleId);
  expect(await scrapeAppAttributes(own.appleId)).toEqual(nothing);
});

test('a listing joins record and page, and the stored one answers when the store does not', async () => {
  const brief = await getOrFetchApp(own.appleId, 'us', 'iphone', { skipHtml: true });
  expect(brief?.metadata).not.toHaveProperty('subtitle');
  const listing = await getOrFetchApp(own.appleId);
  expect(listing).toMatchObject({ title: own.name, metadata: { subtitle: own.subtitle } });

  const [changed] = store.listings;
  if (changed) changed.subtitle = 'Every tide, anywhere';
  expect((await getOrFetchApp(own.appleId))?.metadata.subtitle).toBe(own.subtitle);
  const fresh = await getOrFetchApp(own.appleId, 'us', 'iphone', { force: true });
  expect(fresh?.metadata.subtitle).toBe('Every tide, anywhere');

  cache.clear();
  store.gone.add(own.appleId);
  expect(await getOrFetchApp(own.appleId)).toEqual(fresh);
  expect(await getOrFetchApp('7')).toBeNull();
});

test('suggestions are those that a public client reads too', async () => {
  const mine = await getKeywordSuggestions(' Tide');
  const url = `${store.address}/WebObjects/MZSearchHints.woa/wa/hints?term=tide`;
  // The library brings no types.
  const { suggest } = createRequire(import.meta.url)('app-store-scraper');
  const theirs: { term: string }[] = await suggest({ term: 'tide', requestOptions: { url } });
  expect(mine.map(({ term }) => term)).toEqual(theirs.map(({ term }) => term));
  expect(mine[0]).toEqual({ term: 'tide chart', suggestRank: 1 });
  await expect(getKeywordSuggestions('tide', 'xx')).rejects.toThrow('no storefront');
});

test('similar apps are by others, best known first', async () => {
  const similar = await getSimilarApps(own.appleId, 'us', 4, own.category, own.name, company.name);
  expect(similar.map(({ title }) => title)).toEqual([
    'Harbor Tides',
    'Swell Almanac',
    'Gust & Gale',
    'Moonwater',
  ]);
  store.fail({ status: 404, times: 9 });
  expect(await getSimilarApps('7')).toEqual([]);
});

test('a category has its charted apps first, then the best known', async () => {
  const { apps } = await getTopAppsInCategory('6001', 'us', 'top-free', 40);
  expect(apps).toHaveLength(40);
  expect(apps.map(({ rank }) => rank)).toEqual(apps.map((_, place) => place + 1));
  const genres = apps.map(({ appId }) => store.listings.find(({ id }) => id === appId)?.genre.name);
  expect(new Set(genres)).toEqual(new Set(['Weather']));
  expect(await getTopAppsInCategory('1')).toEqual({ apps: [] });
});

test('a search keeps the store’s order', async () => {
  const { results, resultCount } = await searchAppStore('notes', 'US', 500);
  expect(resultCount).toBe(results.length);
  expect(results.length).toBeGreaterThan(50);
  expect(results.slice(0, 20).map(({ trackName }) => trackName)).toContain('Lantern Notes');
});

test.each([
  ['$4.99', 4.99],
  ['4,99 €', 4.99],
  ['1.990,00 ₽', 1990],
  ['¥1,200', 1200],
  ['1 990,00 Kč', 1990],
  ['CHF 1’234.50', 1234.5],
  ['₩5500', 5500],
  ['KWD 0.999', 0.999],
  ['٤٫٩٩ ر.س', 4.99],
  ['Free', Number.NaN],
])('%s costs %d', (text, price) => {
  expect(parseIAPPrice(text)).toBe(price);
});

test('languages and purchases of a record, where it has them', () => {
  const record = { trackId: 1, trackName: 'A' };
  const languages = { languageCodesISO2A: [''], languageCodesISO2: ['EN', ''] };
  expect(languageCodesFromApp({ ...record, ...languages })).toEqual(['EN']);
  expect(languageCodesFromApp(null)).toEqual([]);
  const inAppPurchases = [
    { name: 'Pro', price: 3 },
    { name: 'Odd', price: '3' },
  ];
  expect(iapsFromItunesApp({ ...record, inAppPurchases })).toEqual([{ name: 'Pro', price: 3 }]);
});
