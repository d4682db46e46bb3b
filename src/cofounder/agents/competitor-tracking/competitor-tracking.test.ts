import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { cache } from '#server/cache.ts';
import { testDatabase } from '#server/database/test-database.ts';
import {
  type AppStoreLookupService,
  startAppStoreLookup,
} from '../../../../demo/app-store-lookup.ts';
import {
  type AppleAdRepository,
  startAppleAdRepository,
} from '../../../../demo/apple-ad-repository.ts';
import { createCompany } from '../../../../demo/company.ts';
import { type CompetitorAppleAds, diffAppleAds } from './apple-ads.ts';
import { diffSnapshots } from './listing-changes.ts';
import type { SnapshotFields } from './store-listing.ts';
import { trackDueCompetitors, trackOneCompetitor } from './tracking.ts';

const { client, clear } = await testDatabase('hosted');
const company = createCompany({ days: 2 });
const userId = '00000000-0000-4000-8000-000000000001';
let store: AppStoreLookupService;
let adRepository: AppleAdRepository;

beforeAll(async () => {
  store = await startAppStoreLookup(company);
  vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'competitors-')));
  adRepository = await startAppleAdRepository(company);
  const variables = { ...store.variables, ...adRepository.variables };
  for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
});
beforeEach(async () => {
  cache.clear();
  store.recover();
  adRepository.recover();
  await clear();
});
afterAll(() => Promise.all([store.close(), adRepository.close()]));

async function watch(storeId: string): Promise<string> {
  await client
    .from('user_apps')
    .upsert(
      { user_id: userId, app_id: 7, store_app_id: '7', platform: 'ios' },
      { onConflict: 'user_id,app_id' },
    );
  const { data: app } = await client.from('user_apps').select('id').single();
  const row = { user_id: userId, user_app_id: app.id, competitor_app_id: Number(storeId) };
  return (await client.from('user_app_competitors').insert(row).select('id').single()).data.id;
}

const rival = () => {
  const found = store.listings.find(({ name }) => name === 'Harbor Tides');
  if (!found) throw new Error('The store has no such app.');
  return found;
};

test('the first look brings the releases and the ads, and each change then one event', async () => {
  const id = await watch(rival().id);
  const first = await trackOneCompetitor(id, 'US');
  expect(first).toMatchObject({ ok: true, eventsCreated: rival().versions.length + 1 });
  const { data: named } = await client.from('user_app_competitors').select().single();
  expect(named).toMatchObject({
    competitor_name: 'Harbor Tides',
    competitor_developer: 'Harbor Works',
  });

  const before = rival().subtitle;
  rival().subtitle = 'Every tide on earth';
  expect(await trackOneCompetitor(id, 'us')).toMatchObject({ eventsCreated: 1 });
  expect(await trackOneCompetitor(id, 'us')).toMatchObject({ eventsCreated: 0 });
  const { data: changes } = await client
    .from('competitor_timeline_events')
    .select('field, before_value, after_value, summary')
    .eq('kind', 'metadata_update');
  expect(changes).toEqual([
    {
      field: 'subtitle',
      before_value: before,
      after_value: 'Every tide on earth',
      summary: `Subtitle updated: "${before}" → "Every tide on earth"`,
    },
  ]);
  // One row a day, whatever was read.
  const { data: snapshots } = await client.from('competitor_track_snapshots').select('subtitle');
  expect(snapshots).toEqual([{ subtitle: 'Every tide on earth' }]);
  rival().subtitle = before;
});

test('a page that cannot be read whole is no change, and its releases come later', async () => {
  const id = await watch(rival().id);
  store.fail({ on: '/pages/', status: 200, body: '<html></html>' });
  adRepository.fail({ status: 400 });
  expect(await trackOneCompetitor(id)).toMatchObject({ ok: true, eventsCreated: 0 });
  adRepository.fail({ status: 400 });
  expect(await trackOneCompetitor(id)).toMatchObject({ eventsCreated: rival().versions.length });

  store.gone.add(rival().id);
  const error = 'Failed to fetch competitor listing from App Store';
  expect(await trackOneCompetitor(id)).toEqual({ ok: false, eventsCreated: 0, error });
  const { data: state } = await client.from('competitor_track_state').select().single();
  expect(state).toMatchObject({ last_error: error, version_history_backfilled: true });
  store.gone.clear();
});

test('only what is due is tracked before a briefing', async () => {
  await client.from('app_store_apps').select('app_id');
  const [known, added] = [await watch(rival().id), await watch(store.listings[5]?.id ?? '')];
  await trackOneCompetitor(known, 'de');
  store.requests.length = 0;
  await client.from('asc_app_index').insert({ owner_email: 'maya@x.example', apple_app_id: '7' });
  await client
    .from('asc_daily_metrics')
    .insert({ user_id: userId, app_apple_id: '7', metric_date: '2020-01-01' });
  await trackDueCompetitors('maya@x.example', '7');
  const { data: states } = await client
    .from('competitor_track_state')
    .select('user_app_competitor_id, country')
    .order('country');
  expect(states).toEqual([
    { user_app_competitor_id: known, country: 'de' },
    { user_app_competitor_id: added, country: 'us' },
  ]);
  expect(store.requests.some((asked) => asked.includes(rival().id))).toBe(false);
});

const listing: SnapshotFields = {
  title: 'A',
  subtitle: 'Old',
  description: 'x'.repeat(1000),
  keywords: null,
  promotional_text: 'Sale',
  version: '1.0',
  rating: 4.2,
  review_count: 1,
  price_cents: 0,
  currency: 'USD',
  icon_url: null,
  developer: null,
};

test.each([
  [{ subtitle: ' ' }, []],
  [{ promotional_text: null }, ['medium promotional_text (empty)']],
  [{ rating: 4.25 }, []],
  [{ rating: 4.5 }, ['medium rating 4.5']],
  [{ rating: 4.6 }, ['high rating 4.6']],
  [{ description: 'x'.repeat(1300) }, []],
  [{ description: 'x'.repeat(1301) }, ['low description 1301 chars']],
  [{ price_cents: 99 }, ['medium price_cents 99']],
  [{ version: '1.1', title: 'B' }, ['high version "1.1"']],
])('a listing with %o', (change, expected) => {
  const reading = { listId: 'w', country: 'us', at: '2026-01-01T00:00:00Z' };
  const events = diffSnapshots(listing, { ...listing, ...change }, reading);
  expect(
    events.map(
      ({ significance, field, summary }) => `${significance} ${field} ${summary?.split('→ ')[1]}`,
    ),
  ).toEqual(expected);
});

test('a competitor’s App Store ads are told once, and not lost when Apple is silent', async () => {
  const { id: storeId, ads } = adRepository.largest;
  const id = await watch(storeId);
  const known = async () => {
    const { data } = await client.from('competitor_track_snapshots').select('apple_ads').single();
    return data?.apple_ads;
  };
  await trackOneCompetitor(id);
  expect(await known()).toMatchObject({ isAdvertising: true, totalAds: ads });
  cache.clear();
  adRepository.fail({ status: 400 });
  expect(await trackOneCompetitor(id)).toMatchObject({ ok: true, eventsCreated: 0 });
  expect(await known()).toMatchObject({ totalAds: ads });
  const { data: events } = await client
    .from('competitor_timeline_events')
    .select('title')
    .eq('kind', 'apple_ads');
  expect(events).toEqual([{ title: 'Running Apple Ads' }]);
});

const running = (totalAds: number, codes: string): CompetitorAppleAds => ({
  isAdvertising: totalAds > 0,
  totalAds,
  countries: codes.split('').map((code) => ({ code, adCount: 1 })),
  placements: {},
  formats: {},
  firstImpressionDate: null,
  lastImpressionDate: null,
  capturedAt: '',
});

test.each([
  [null, running(0, ''), []],
  [null, running(4, 'FD'), ['A is running 4 Apple Ads across 2 EU storefronts']],
  [running(0, ''), running(4, 'F'), ['A started running Apple Ads (4 ads, 1 EU storefronts)']],
  [running(4, 'F'), running(0, ''), ['A stopped running Apple Ads (was 4 ads)']],
  [running(4, 'F'), running(6, 'F'), []],
  [running(9, 'FD'), running(6, 'F'), ['A reduced Apple Ads — -3 ads (now 6)']],
  [running(4, 'F'), running(4, 'IF'), ['A expanded Apple Ads — new storefronts: I']],
])('App Store ads %#', (before, after, expected) => {
  const reading = { listId: 'w', country: 'us', at: '2026-01-01T00:00:00Z' };
  expect(diffAppleAds(before, after, 'A', reading).map(({ summary }) => summary)).toEqual(expected);
});
