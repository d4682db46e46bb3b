import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { discoverAppKeywords } from '#integrations/keywords/keyword-discovery.ts';
import { takeTurn } from '#integrations/store-data/request-turns.ts';
import { cache } from '#server/cache.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setOrvantaApiTransport } from '#server/web-api.ts';
import { searchListings } from '../../../demo/app-store-listings.ts';
import { type AppStoreLookupService, startAppStoreLookup } from '../../../demo/app-store-lookup.ts';
import { createCompany } from '../../../demo/company.ts';
import { startService } from '../../../demo/service.ts';
import { askForDiscovery } from '../../worker/keyword-discovery.ts';
import { measureFollowedKeywords } from '../daily-ranks.ts';
import { resumeDiscoveries } from './keyword-searches.ts';
import { signedInBy, webApi } from './web-api.ts';

const { client, clear } = await testDatabase('hosted');
const company = createCompany({ days: 2 });
const appId = company.apps[0]?.appleId ?? '';
const maya = '00000000-0000-4000-8000-000000000001';
const api = webApi(
  signedInBy(async (token) => (token === 'maya' ? { id: maya, email: 'maya@example.com' } : null)),
);
let store: AppStoreLookupService;
let rowId = '';

beforeAll(async () => {
  store = await startAppStoreLookup(company);
  vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'web-api-')));
  for (const [name, value] of Object.entries(store.variables)) vi.stubEnv(name, value);
});
beforeEach(async () => {
  cache.clear();
  store.recover();
  await clear();
  const app = { user_id: maya, app_id: Number(appId), store_app_id: appId, app_name: 'Tidewatch' };
  rowId = (await client.from('user_apps').insert(app).select('id').single()).data.id;
});
afterAll(() => store.close());

async function call(path: string, init: RequestInit = {}) {
  const headers = { Authorization: 'Bearer maya', ...init.headers };
  const response = await api.request(path, { ...init, headers });
  return { status: response.status, ...(await response.json()) };
}

test('a rank is measured once a day, and is the store’s own', async () => {
  const trends = `/orvanta/apps/${appId}/keywords/trends?keyword=Tide%20Chart&country=us`;
  const rank = searchListings(store.listings, 'tide chart').findIndex(({ id }) => id === appId) + 1;
  const first = await call(trends);
  expect(first.data).toMatchObject({ history: [{ rank }], rankChange7d: null, isChecking: false });
  const searches = () => store.requests.filter((asked) => asked.includes('/search')).length;
  const asked = searches();
  expect((await call(trends)).data.history).toHaveLength(1);
  const ranks = await call('/keywords/ranks?keyword=tide%20chart&country=us&platform=apple');
  expect(ranks.data.apps[rank - 1]).toMatchObject({ rank, appId });
  const rival = ranks.data.apps.find(({ title }: { title: string }) => title === 'Harbor Tides');
  await client.from('user_app_competitors').insert({
    user_id: maya,
    user_app_id: rowId,
    competitor_app_id: Number(rival.appId),
  });
  const { keywords } = (await call(`/orvanta/apps/${appId}/keywords?country=us`)).data;
  expect(keywords).toMatchObject([{ rank, competitorRanks: { [rival.appId]: rival.rank } }]);
  expect(searches()).toBe(asked);

  await client
    .from('app_store_keyword_ranks')
    .update({ scraped_at: new Date(Date.now() - 8 * 86_400_000).toISOString(), rank: rank + 4 })
    .eq('app_id', appId);
  expect((await call(trends)).data).toMatchObject({ rankChange7d: 4, history: { length: 2 } });

  // The old answer does when the store gives none.
  const day = new Date(Date.now() - 2 * 86_400_000).toISOString();
  await client.from('app_store_keyword_ranks').update({ scraped_at: day }).eq('rank', rank);
  store.fail({ on: '/search', status: 404, times: 9 });
  expect((await call(trends)).data.history).toHaveLength(2);
  const headers = { Authorization: 'Bearer maya' };
  const unknown = await api.request(trends.replace('Tide', 'Moon'), { headers });
  expect(unknown.status).toBe(502);
});

test('the keywords in the owner’s lists are measured without anybody asking, once a day', async () => {
  const followed = { user_id: maya, user_app_id: rowId };
  await client.from('user_tracked_keywords').insert([
    { ...followed, keyword: 'tide chart' },
    { ...followed, keyword: 'harbor', country: 'de' },
    { ...followed, keyword: 'moon', is_active: false },
  ]);
  const found = { user_app_id: rowId, country: 'us' };
  await client.from('app_keyword_rankings').insert([
    { ...found, keyword: 'surf', rank: 4, is_dismissed: false },
    { ...found, keyword: 'swell', rank: 2, is_dismissed: true },
  ]);
  const ranks = client.from('app_store_keyword_ranks').select('keyword, country');
  // One list that fails is left for the next round, and the other one is measured.
  store.fail({ on: '/search', status: 404, times: 1 });
  await measureFollowedKeywords();
  expect((await ranks).data).toHaveLength(1);
  await measureFollowedKeywords();
  await measureFollowedKeywords();
  expect((await ranks.order('keyword')).data).toEqual([
    { keyword: 'harbor', country: 'de' },
    { keyword: 'surf', country: 'us' },
    { keyword: 'tide chart', country: 'us' },
  ]);
});

test('several apps that follow the same terms need one search for each', async () => {
  const app = { user_id: maya, app_id: 7, store_app_id: '7', app_name: 'Moonwatch' };
  const other = (await client.from('user_apps').insert(app).select('id').single()).data.id;
  await client
    .from('user_tracked_keywords')
    .insert(
      [rowId, other].flatMap((id) =>
        ['tide chart', 'harbor'].map((keyword) => ({ user_id: maya, user_app_id: id, keyword })),
      ),
    );
  // Both watch the same one.
  const rival = { competitor_app_id: 99, competitor_store_app_id: '99', competitor_name: 'Ebb' };
  await client
    .from('user_app_competitors')
    .insert([rowId, other].map((id) => ({ user_id: maya, user_app_id: id, ...rival })));
  store.requests.length = 0;
  await measureFollowedKeywords();
  expect(store.requests.filter((path) => path.startsWith('GET /search'))).toHaveLength(2);
  const { data } = await client.from('app_store_keyword_ranks').select('keyword');
  expect(data).toHaveLength(6);
});

test('a search for keywords that a quit has cut off is taken up at the next start', async () => {
  const job = { app_id: appId, country: 'us', device: 'iphone', status: 'running' };
  await client.from('keyword_discovery_jobs').insert(job);
  // So that it ends at once.
  store.fail({ status: 404, times: 99 });
  await resumeDiscoveries();
  await vi.waitFor(async () => {
    const { data: found } = await client.from('keyword_discovery_jobs').select('status').single();
    expect(found.status).toBe('failed');
  });
});

test('an audit has only a few terms searched', async () => {
  const search = vi.spyOn(discoverAppKeywords, 'run').mockResolvedValue();
  const service = await startService(
    new Hono<{ Bindings: HttpBindings }>().route('/', api),
    () => ({}),
  );
  const headers = () => ({ Authorization: 'Bearer maya' });
  setOrvantaApiTransport({ baseUrl: service.address, headers, isLocal: true });
  await askForDiscovery('apple')({ appId, mode: 'lite' });
  expect(search.mock.lastCall?.[0]).toMatchObject({ appId, mode: 'lite' });
  setOrvantaApiTransport(null);
  search.mockRestore();
  await service.close();
});

test('a look at the own listing notes each release and each change once', async () => {
  const track = () => call(`/user-apps/${rowId}/track?country=us`, { method: 'POST' });
  expect((await track()).data.eventsCreated).toBe(4);
  expect((await track()).data.eventsCreated).toBe(0);
  const own = store.listings.find(({ id }) => id === appId);
  if (own) own.subtitle = 'All the tides';
  const twice = await Promise.all([track(), track()]);
  expect(twice.map(({ data }) => data.eventsCreated).sort()).toEqual([0, 1]);
  const { data: events } = await client
    .from('app_timeline_events')
    .select('title, body, after_value')
    .order('occurred_at', { ascending: false });
  expect(events[0]).toMatchObject({ title: 'Subtitle updated', after_value: 'All the tides' });
  expect(events[1]?.body).toContain('two bugs');
});

test('the refresh of a listing proves itself by the session’s cookie', async () => {
  const session = Buffer.from(JSON.stringify({ access_token: 'maya' })).toString('base64url');
  const [start, end] = [session.slice(0, 9), session.slice(9)];
  const Cookie = `sb-127-auth-token.1=${end}; sb-127-auth-token.0=base64-${start}`;
  const ask = (headers: Record<string, string>) =>
    api.request(`/user-apps/${rowId}/store-listing?country=de&refresh=1`, { headers });
  expect((await ask({})).status).toBe(401);
  const { listing } = await (await ask({ Cookie })).json();
  expect(listing).toMatchObject({ title: 'Tidewatch', languageCodes: ['EN', 'DE', 'FR'] });
  const { data: kept } = await client.from('app_store_listings').select('country, listing');
  expect(kept).toMatchObject([{ country: 'de', listing: { version: listing.version } }]);
});

test('an app that the store doesn’t show is told from a store that doesn’t answer', async () => {
  const look = () => call(`/user-apps/${rowId}/store-listing?country=fr`);
  store.gone.add(appId);
  expect(await look()).toMatchObject({ status: 404, error: { code: 'NOT_LISTED' } });
  store.gone.clear();
  store.fail({ on: '/lookup', status: 403, times: 9 });
  expect(await look()).toMatchObject({ status: 400, error: { code: 'STORE_HTTP_ERROR' } });
});

test('of a stranger’s app the store’s page is known, and no market', async () => {
  const [rival] = store.listings.filter(({ name }) => name === 'Harbor Tides');
  const found = await call(`/apps/${rival?.id}/intelligence?country=us`);
  expect(found).toMatchObject({
    app: {
      title: 'Harbor Tides',
      inAppPurchases: [{ priceFormatted: expect.any(String) }],
      url: expect.stringContaining(`/app/id${rival?.id}`),
    },
    similarApps: expect.arrayContaining([expect.objectContaining({ title: 'Moonwater' })]),
  });
  expect(found).not.toHaveProperty('market');
  expect((await call('/apps/7/intelligence')).status).toBe(404);
  const hits = await call('/apps/search?q=tide&country=us&platform=apple');
  expect(hits.apps).toHaveLength(25);
});

test('the keywords of a new app come at once while those of others are looked for', async () => {
  const other = company.apps[1]?.appleId ?? '';
  store.fail({ on: other, delayMs: 600_000, status: 404 });
  store.fail({ on: '/hints', status: 404, times: 99 });
  const own = store.listings.find(({ id }) => id === appId);
  if (own) Object.assign(own, { name: 'Tidewatch', subtitle: '' });
  const keywordsOf = (id: string) => `/orvanta/apps/${id}/keywords?country=us`;
  for (const id of [other, appId]) await call(`${keywordsOf(id)}&discover=1`);
  // What runs by itself has had its share of this minute.
  const { host } = new URL(store.address);
  while ((await takeTurn(`${host} searches`, { requests: 14, withinMs: 61_000 })) === 0);

  await call(`${keywordsOf(appId)}&discover=1&reason=initial`);
  const found = async () => (await call(keywordsOf(appId))).data;
  await expect.poll(found).toMatchObject({ keywords: [{ keyword: 'tidewatch' }] });

  store.recover();
  store.fail({ status: 404, times: 99 });
  await expect.poll(found).toMatchObject({ discovering: false });
});
