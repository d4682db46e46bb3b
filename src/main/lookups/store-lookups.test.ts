import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { type AppStoreLookupService, startAppStoreLookup } from '../../../demo/app-store-lookup.ts';
import { createCompany } from '../../../demo/company.ts';
import { createLocalFirstWebApi } from './local-first-web-api.ts';

const company = createCompany({ days: 400 });
const appId = company.apps[0]?.appleId ?? '';
let store: AppStoreLookupService;

beforeAll(async () => {
  vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'store-lookups-')));
  store = await startAppStoreLookup(company);
  for (const [name, value] of Object.entries(store.variables)) vi.stubEnv(name, value);
});
afterEach(() => store.recover());
afterAll(() => store.close());

const hosted = vi.fn(async (path: string) => ({
  ok: true,
  status: 200,
  data: { rankings: [], apps: [], asked: path },
}));
const api = createLocalFirstWebApi(hosted);

test.each([
  [`/apps/${appId}?country=de`, { title: 'Tidewatch', developer: 'Lantern Row' }],
  [`/orvanta/apps/${appId}/reviews?country=us`, { page: 1, hasMore: true }],
  [`/apps/com.example/country-rankings`, { asked: '/apps/com.example/country-rankings' }],
  [`/apps/${appId}/similar`, { asked: `/apps/${appId}/similar` }],
  ['/apps/999', { asked: '/apps/999' }],
])('%s', async (path, data) => {
  expect(await api.fetchLocalFirstWebApi(path)).toMatchObject({ ok: true, data });
});

test('a search finds apps; one that the store refuses goes to the hosted service', async () => {
  const search = { q: 'tide', country: 'us', platform: 'apple' };
  const found = await api.searchAppsLocalFirst(search);
  expect(found.find((hit) => hit.storeAppId === appId)?.category).toEqual(expect.any(String));
  expect(found.map(({ storeAppId }) => storeAppId)).toContain(appId);
  expect(await api.searchAppsLocalFirst({ ...search, q: 'xyzzy' })).toEqual([]);
  hosted.mockClear();
  store.fail({ on: '/search', status: 503, times: 6 });
  await api.searchAppsLocalFirst(search);
  expect(hosted).toHaveBeenCalledWith('/apps/search?q=tide&country=us&platform=apple');
  // Where the hosted service can't either, the store's own trouble is told.
  hosted.mockResolvedValueOnce({
    ok: false,
    status: 501,
    data: { rankings: [], apps: [], asked: '' },
  });
  await expect(api.searchAppsLocalFirst(search)).rejects.toThrow('The App Store has a problem');
});

test('the last page of reviews ends the list', async () => {
  const first = await api.getAppReviewsLocalFirst({ appId });
  expect(first.reviews[0]).toMatchObject({
    rating: expect.any(Number),
    author: expect.any(String),
  });
  expect(await api.getAppReviewsLocalFirst({ appId, page: 10 })).toMatchObject({ hasMore: false });
  expect((await api.getAppReviewsLocalFirst({ appId: '1/../2' })).reviews).toEqual([]);
});

test('reviews that can’t be read are not shown as none', async () => {
  store.fail({ on: '/customerreviews/', status: 503, times: 6 });
  await expect(api.getAppReviewsLocalFirst({ appId })).rejects.toThrow('has a problem of its own');
  const path = `/orvanta/apps/${appId}/reviews`;
  expect(await api.fetchLocalFirstWebApi(path)).toMatchObject({ data: { asked: path } });
});

test('two questions about the same chart share one scan', async () => {
  const before = store.requests.length;
  const [{ rankings, unreadCountries }, again] = await Promise.all([
    api.getCountryRankingsLocalFirst({ appId }),
    api.getCountryRankingsLocalFirst({ appId }),
  ]);
  expect(rankings.length).toBeGreaterThan(10);
  expect({ rankings, unreadCountries }).toEqual(again);
  expect(rankings.map((row) => row.rank)).toEqual(
    rankings.map((row) => row.rank).sort((a, b) => a - b),
  );
  const charts = store.requests.slice(before).filter((request) => request.includes('/charts/'));
  expect(new Set(charts).size).toBeGreaterThan(charts.length - 2);
});

test('a country whose chart can’t be read is named, not left out', async () => {
  store.fail({ on: '/charts/de/', status: 503, times: 100 });
  store.fail({ on: '/de/', status: 503, times: 100 });
  const { unreadCountries } = await api.getCountryRankingsLocalFirst({ appId, chart: 'top-paid' });
  expect(unreadCountries).toEqual(['Germany']);
});

test('where nobody can answer the store’s own trouble is told', async () => {
  store.fail({ on: '/customerreviews/', status: 503, times: 6 });
  hosted.mockResolvedValueOnce({ ok: false, status: 501, data: {} as never });
  const reply = await api.fetchLocalFirstWebApi(`/orvanta/apps/${appId}/reviews`);
  expect(reply).toMatchObject({
    ok: false,
    data: { error: { message: expect.stringContaining('App Store') } },
  });
});
