import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { cache } from '#server/cache.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { searchListings } from '../../../demo/app-store-listings.ts';
import { createCompany } from '../../../demo/company.ts';
import {
  type GooglePlayStoreService,
  startGooglePlayStore,
} from '../../../demo/google-play-store.ts';
import { getKeywordsForApp } from './google-play-keywords.ts';
import { discoverGoogleKeywords } from './keyword-discovery.ts';
import { getKeywordMetricsBatch, readStoredSearch } from './keyword-metrics.ts';

const { client, clear } = await testDatabase('hosted');
const company = createCompany({ days: 2 });
const own = company.apps.find(({ packageName }) => packageName);
const appId = own?.packageName ?? '';
const userId = '00000000-0000-4000-8000-000000000001';
let store: GooglePlayStoreService;

beforeAll(async () => {
  store = await startGooglePlayStore(company);
  vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'keywords-')));
  for (const [name, value] of Object.entries(store.variables)) vi.stubEnv(name, value);
});
beforeEach(async () => {
  cache.clear();
  store.recover();
  await clear();
});
afterAll(() => store.close());

const rankOf = (term: string, id: string) =>
  searchListings(store.listings, term).findIndex((one) => one.id === id) + 1 || null;

test('the owner’s list fills with ranks that are the store’s own order', async () => {
  const app = { user_id: userId, app_id: 4711, store_app_id: appId, platform: 'android' };
  const { data: row } = await client.from('user_apps').insert(app).select('id').single();
  const rival = store.listings.find(({ name }) => name === 'Harbor Tides')?.id ?? '';
  await client.from('user_app_competitors').insert({
    user_id: userId,
    user_app_id: row.id,
    competitor_app_id: 1,
    competitor_store_app_id: rival,
    competitor_platform: 'android',
  });
  const progress: string[] = [];
  await discoverGoogleKeywords.run({ appId, country: 'us' }, (checked, total) =>
    progress.push(`${checked}/${total}`),
  );
  const { data: rankings } = await client.from('app_keyword_rankings').select().order('rank');
  expect(rankings.length).toBeGreaterThan(5);
  for (const { keyword, rank, country, user_app_id } of rankings) {
    expect({ keyword, rank }).toEqual({ keyword, rank: rankOf(keyword, appId) });
    expect([country, user_app_id]).toEqual(['us', row.id]);
  }
  expect(progress[0]).toMatch(/^0\/\d+$/);
  const { data: theirs } = await client
    .from('app_store_keyword_ranks')
    .select('keyword, rank')
    .eq('app_id', rival);
  expect(theirs.some(({ rank }) => rank !== null)).toBe(true);
  for (const { keyword, rank } of theirs) expect(rank).toBe(rankOf(keyword, rival));
  const { data: job } = await client.from('keyword_discovery_jobs').select('status').single();
  expect(job.status).toBe('completed');

  // What was hidden stays so, and the next day finds the terms again.
  const [first] = rankings;
  await client
    .from('app_keyword_rankings')
    .update({ is_dismissed: true })
    .eq('id', first?.id ?? '');
  await client
    .from('app_store_keyword_ranks')
    .update({ scraped_at: new Date(Date.now() - 2 * 86_400_000).toISOString() })
    .eq('platform', 'google');
  cache.clear();
  await discoverGoogleKeywords.run({ appId, country: 'us' });
  const hidden = client.from('app_keyword_rankings').select('keyword, rank_change_7d');
  expect((await hidden.eq('is_dismissed', true)).data).toEqual([
    { keyword: first?.keyword, rank_change_7d: 0 },
  ]);
  const ranked = await getKeywordsForApp(appId, 'US', { includeWeak: true });
  expect(ranked.map(({ rank }) => rank)).toEqual(rankings.map(({ rank }) => rank));
});

test('a store that cannot be asked ends the search with its reason', async () => {
  store.fail({ status: 404, times: 99 });
  await expect(discoverGoogleKeywords.run({ appId })).rejects.toThrow('no such app');
  const { data: job } = await client.from('keyword_discovery_jobs').select('status').single();
  expect(job.status).toBe('failed');
});

test('a term is searched once for its metrics, and one that fails is absent', async () => {
  const first = await getKeywordMetricsBatch([' Tide Chart', 'wind map'], 'us', 'google');
  expect([...first.keys()]).toEqual(['tide chart', 'wind map']);
  const asked = store.requests.length;
  cache.clear();
  const again = await getKeywordMetricsBatch(['tide chart'], 'US', 'google');
  expect(again.get('tide chart')).toMatchObject({
    ...first.get('tide chart'),
    updatedAt: expect.any(String),
  });
  expect(store.requests).toHaveLength(asked);
  expect((await readStoredSearch('google', 'tide chart', 'us'))?.apps.length).toBe(50);
  store.fail({ status: 404, times: 9 });
  expect((await getKeywordMetricsBatch(['surf'], 'us', 'google')).size).toBe(0);
});
