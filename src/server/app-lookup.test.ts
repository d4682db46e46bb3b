import { beforeEach, expect, test } from 'vitest';
import type { RowChanges } from '#common/database.ts';
import {
  getCofounderEligibleAppIds,
  getTrackedAppsForUser,
  isAppEligibleForCofounderRun,
  loadCofounderAppDeliveryPrefs,
  resolveAppListing,
} from './app-eligibility.ts';
import {
  canonicalizeAppIds,
  expandGithubAppReposForProductGroups,
  getOtherPlatformSiblingListing,
  getProductGroupSiblingAppIds,
  getTrackedKeywordsForApp,
  getUserApp,
  loadOwnerAppListings,
  loadOwnerAppListingsStrict,
  resolveCanonicalAppId,
  resolveGooglePlayPackageName,
} from './app-lookup.ts';
import { testDatabase } from './database/test-database.ts';
import { resolveWebUserIdByEmail } from './web-user.ts';

const { db, client, clear } = await testDatabase();

const userId = '11111111-1111-4111-8111-111111111111';
const owner = ' Maya_L@lanternrow.example ';
const stranger = '22222222-2222-4222-8222-222222222222';

/** Tides is in both stores, Notes in one, Orchard isn't live. */
const apps = [
  { app_id: 101, platform: 'ios', store_app_id: '101', product_group_id: 'tides' },
  { app_id: 102, platform: 'android', store_app_id: ' com.a.tides ', product_group_id: 'tides' },
  { app_id: 201, platform: 'ios', store_app_id: null, product_group_id: null },
  {
    app_id: 301,
    platform: 'ios',
    store_app_id: '301',
    product_group_id: 'orchard',
    is_live: false,
  },
].map((app, index) => ({
  user_id: userId,
  app_name: `App ${app.app_id}`,
  is_live: true,
  cofounder_enabled: true,
  revenuecat_app_ids: [' rc ', ''],
  created_at: `2026-01-0${index + 1}T00:00:00Z`,
  ...app,
}));

beforeEach(async () => {
  await clear();
  await db.query(`insert into auth.users (id, email) values ($1, $2), ($3, $4)`, [
    userId,
    'maya_l@lanternrow.example',
    stranger,
    'mayaxl@lanternrow.example',
  ]);
  await client.from('user_apps').insert(apps);
});

const change = async (appId: number, columns: RowChanges<'user_apps'>) => {
  await client.from('user_apps').update(columns).eq('app_id', appId);
};

test('an owner is found by the address alone', async () => {
  expect(await resolveWebUserIdByEmail(owner)).toBe(userId);
  expect(await resolveWebUserIdByEmail('nobody@a.test')).toBeNull();
  await client.from('asc_app_index').insert({ owner_email: 'old@a.test', apple_app_id: '101' });
  const day = (metric_date: string, user_id: string) => ({
    app_apple_id: '101',
    metric_date,
    user_id,
    updated_at: `${metric_date}T00:00:00Z`,
  });
  await client
    .from('asc_daily_metrics')
    .insert([day('2026-01-02', stranger), day('2026-01-01', userId)]);
  expect(await resolveWebUserIdByEmail('OLD@a.test')).toBe(stranger);
  expect(await resolveWebUserIdByEmail('o_d@a.test')).toBeNull();
});

test('listings come in the order in which they were added', async () => {
  const listings = await loadOwnerAppListingsStrict(owner);
  expect(listings.map((listing) => listing.appId)).toEqual(['101', '102', '201', '301']);
  expect(listings[1]).toEqual({
    appId: '102',
    productGroupId: 'tides',
    platform: 'android',
    storeAppId: 'com.a.tides',
    appName: 'App 102',
    bundleId: null,
    revenuecatAppIds: ['rc'],
    superwallAppIds: [],
  });
  await expect(loadOwnerAppListingsStrict('nobody@a.test')).rejects.toThrow(
    'web user not resolved',
  );
  expect(await loadOwnerAppListings('nobody@a.test')).toEqual([]);
});

test('every id of a product leads to the same one', async () => {
  expect(await resolveCanonicalAppId(owner, '102')).toBe('101');
  expect(await resolveCanonicalAppId(owner, '999')).toBe('999');
  expect(await canonicalizeAppIds(owner, ['102', '201', '101'])).toEqual(['101', '201']);
  expect(await getProductGroupSiblingAppIds(owner, '102')).toEqual(['101', '102']);
  expect(await getProductGroupSiblingAppIds(owner, 'com.a.tides')).toEqual(['com.a.tides']);
  expect(await getProductGroupSiblingAppIds(owner, '')).toEqual([]);
  expect((await getOtherPlatformSiblingListing(owner, '101', 'apple'))?.appId).toBe('102');
  expect(await getOtherPlatformSiblingListing(owner, '201', 'apple')).toBeNull();
  expect(await resolveGooglePlayPackageName(owner, '101')).toBe('com.a.tides');
  expect(await resolveGooglePlayPackageName(owner, '201', 'com.a.other')).toBe('com.a.other');
  expect(await resolveGooglePlayPackageName(owner, '201', 'com.a.tides')).toBeNull();
  const repos = {
    '101': { owner: ' a ', repo: 'b', installationId: 7 },
    '201': { owner: 'a', repo: ' ' },
  };
  const binding = { owner: 'a', repo: 'b', installationId: '7' };
  const bound = { '101': binding, '102': binding };
  expect(await expandGithubAppReposForProductGroups(owner, {}, repos)).toEqual(bound);
  const change = async (changed: object) =>
    expandGithubAppReposForProductGroups(owner, bound, { '101': changed });
  const other = { owner: 'a', repo: 'c' };
  expect(await change(other)).toEqual({ '101': other, '102': other });
  expect(await change({ owner: '', repo: '' })).toEqual({});
});

test('an app is known by its own id and by the store’s', async () => {
  const tides = { appId: '102', storeAppId: 'com.a.tides', platform: 'android', name: 'App 102' };
  expect(await getUserApp(userId, ' 102 ')).toEqual(tides);
  expect((await getUserApp(userId, 'com.a.tides'))?.appId).toBe('102');
  expect(await getUserApp(stranger, '102')).toBeNull();
  const listing = { platform: 'google', storeAppId: 'com.a.tides', appName: 'App 102' };
  expect(await resolveAppListing(owner, '102')).toEqual(listing);
  expect(await resolveAppListing(owner, 'com.a.tides')).toEqual(listing);
  expect((await resolveAppListing(owner, '201')).storeAppId).toBe('201');
  expect(await resolveAppListing('nobody@a.test', '102')).toEqual({
    platform: 'apple',
    storeAppId: '102',
    appName: null,
  });
});

test('tracked keywords are the active ones of that app', async () => {
  const { data } = await client.from('user_apps').select('id, app_id').in('app_id', [101, 102]);
  const rowId = (appId: number) => data?.find((row) => row.app_id === appId)?.id;
  const keyword = (text: string, appId: number, more = {}) => ({
    user_id: userId,
    user_app_id: rowId(appId),
    keyword: text,
    country: 'us',
    is_active: true,
    ...more,
  });
  await client
    .from('user_tracked_keywords')
    .insert([
      keyword('tides', 101, { country: ' DE ' }),
      keyword('surf', 101, { is_active: false }),
      keyword('waves', 102),
    ]);
  expect(await getTrackedKeywordsForApp(userId, '101')).toEqual([
    { keyword: 'tides', country: 'de' },
  ]);
  expect(await getTrackedKeywordsForApp(userId, 'com.a.tides')).toEqual([]);
});

test('the co-founder works on live products that are switched on', async () => {
  const tracked = (liveOnly: boolean) => getTrackedAppsForUser(owner, { liveOnly });
  expect(await tracked(false)).toEqual(['101', '102', '201', '301']);
  expect(await tracked(true)).toEqual(['101', '201']);
  // One switched-on build is enough, and the App Store's still stands for the product.
  await change(101, { cofounder_enabled: false, cofounder_individual_email: true });
  await change(201, { cofounder_enabled: false });
  expect(await tracked(true)).toEqual(['101']);
  expect(await loadCofounderAppDeliveryPrefs(owner)).toEqual({
    individualEmail: new Set(['101']),
    individualTelegram: new Set(),
  });
  expect(await getCofounderEligibleAppIds(owner)).toEqual(new Set(['101', '102']));
  const eligible = (appId: string) => isAppEligibleForCofounderRun(owner, appId);
  expect(await Promise.all([' 102 ', '201', '301', ' '].map(eligible))).toEqual([
    true,
    false,
    false,
    false,
  ]);
  expect(await getTrackedAppsForUser('nobody@a.test', { liveOnly: true })).toEqual([]);
});
