import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { daysBetween, isoDaysAgo } from '#common/days.ts';
import type { StoreAccount } from '#common/store-accounts.ts';
import { testDatabase } from '#server/database/test-database.ts';
import type { OwnerAppListing } from '#server/product-groups.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { createCompany } from '../../../demo/company.ts';
import { type RevenueCatProject, startRevenueCat } from '../../../demo/revenuecat.ts';
import { findRevenueCatAppFilterName, resolveRevenueCatAppsForProduct } from './app-scope.ts';
import { checkAppleSearchAdsChartSegments, getAttributionSummary } from './attribution.ts';
import { parseRcChartDailyPoints, resolveSyncedChartName } from './charts.ts';
import type { RcApp } from './client.ts';
import { getAllRevenueCatCredentialsFull } from './credentials.ts';
import {
  getActiveSubscriptions,
  getTransactions,
  transactionsToActiveSubscribers,
} from './customers.ts';
import {
  loadRevenueCatChartSeriesFromCache,
  loadRevenueCatOverviewFromCache,
  loadRevenueCatRetentionFromCache,
} from './metrics-cache.ts';
import { getExperimentResults, listExperiments, listOfferings } from './offerings.ts';
import {
  formatIndicativePrice,
  formatIsoDuration,
  getPlanCatalog,
  inferDurationFromIdentifier,
} from './plan-catalog.ts';

const { client } = await testDatabase();
const company = createCompany({ days: 30 });
const LIMITED_MS = 1000;
// More customers than may be asked for in a minute, which lasts a second here.
const revenueCat = await startRevenueCat(company, 260, { limitedMs: LIMITED_MS });
const [project] = revenueCat.projects as [RevenueCatProject];
const { id: projectId, secretKey: key } = project;

beforeAll(() => {
  for (const [name, value] of Object.entries(revenueCat.variables)) vi.stubEnv(name, value);
});
afterEach(() => revenueCat.recover());
afterAll(async () => {
  vi.unstubAllEnvs();
  await revenueCat.close();
});

// What customers bought

test("a question waits at RevenueCat's limit in place of losing customers", async () => {
  const [all, subscribers] = await Promise.all([
    getTransactions(key, projectId, { limit: 1000 }),
    getActiveSubscriptions(key, projectId),
  ]);
  // Every tenth only tests the app, every fifth bought something for good.
  expect(all).toHaveLength(180 + 40);
  expect(new Set(all.map(({ productName }) => productName))).toContain('Tidewatch Lifetime');
  expect(all[0]?.purchasedAt).toBeGreaterThan(all.at(-1)?.purchasedAt ?? 0);
  expect(subscribers).toMatchObject({ sampledCustomers: 200, truncated: true });
  expect(subscribers.subscribers).toHaveLength(180);
  expect(subscribers.subscribers[0]?.email).toMatch(/^customer-.*@example\.com$/);
  expect(transactionsToActiveSubscribers(all)).toHaveLength(180);
});

test('a deleted customer has nothing; one that cannot be read fails the question', async () => {
  const read = () => getTransactions(key, projectId, { maxCustomers: 10, includeSandbox: true });
  revenueCat.fail({ on: 'customer-0-0003/purchases', status: 500, times: 3 });
  await expect(read()).rejects.toMatchObject({ kind: 'unavailable' });
  revenueCat.fail({ on: 'customer-0-0003/purchases', status: 404 });
  const ids = (await read()).map(({ customerId }) => customerId);
  expect(new Set(ids).size).toBe(9);
});

test('a key whose projects nobody has noted still has their names, each project once', async () => {
  const keys = [key, revenueCat.projects[1]?.secretKey, key];
  const unknown = { projectId: null, projectName: null, savedAt: null, syncs: [] };
  const accounts = keys.map((secretKey) => ({ ...unknown, secretKey }) as StoreAccount);
  setStoreAccountSource({ storeAccounts: async () => accounts, storeConnections: async () => [] });
  const projects = await getAllRevenueCatCredentialsFull('maya@lanternrow.example');
  const [first, second] = revenueCat.projects;
  expect(projects).toMatchObject([
    { projectId, projectName: first?.name },
    { projectId: second?.id, projectName: second?.name },
  ]);
  setStoreAccountSource(null);
});

test('who came by an ad, and by which levels revenue can be split', async () => {
  const summary = await getAttributionSummary(key, projectId, { maxCustomers: 40 });
  expect(summary).toMatchObject({
    sampleSize: 40,
    customersWithAttribution: 10,
    appleSearchAdsAttributed: 10,
    attributionEnabled: true,
  });
  const revenues = summary.rows.map(({ totalRevenue }) => totalRevenue);
  expect(revenues).toEqual(revenues.toSorted((one, other) => other - one));
  expect(await checkAppleSearchAdsChartSegments(key, projectId)).toMatchObject({
    keyword: true,
    campaign: true,
    adGroup: true,
  });
});

// What is sold

test('the catalogue lists each way to buy something once', async () => {
  const { plans, offeringCount } = await getPlanCatalog(key, projectId);
  expect(offeringCount).toBe(2);
  const shown = plans.map(({ plan, offering, duration, price, entitlement }) =>
    [plan, offering, duration, price, entitlement].join(' | '),
  );
  expect(shown).toEqual([
    'Tidewatch Monthly | default | Monthly | $4.99 | pro',
    'Tidewatch Yearly | default | Yearly | $29.99 | pro',
    'Tidewatch Monthly | spring | Monthly | $4.99 | pro',
    'Tidewatch Lifetime |  |  | $59.99 | pro',
  ]);
  expect(plans[0]).toMatchObject({ store: 'app_store', isCurrentOffering: true });
  expect((await getPlanCatalog(key, projectId, { appIds: ['another'] })).plans).toEqual([]);

  expect(await listOfferings(key, projectId)).toMatchObject([
    { lookupKey: 'default', isCurrent: true, packageCount: 2 },
    { lookupKey: 'spring', isCurrent: false, packageCount: 1 },
  ]);
  const [experiment] = await listExperiments(key, projectId);
  expect(await getExperimentResults(key, projectId, experiment?.id ?? '')).toMatchObject({
    status: 'running',
    leadingVariant: 'Spring',
    summary: 'Standard: $1,204.50 · Spring: $1,377.25',
  });
});

test.each([
  [formatIsoDuration('P3W'), '3 weeks'],
  [formatIsoDuration('P1Y2M'), '1 year 2 months'],
  [formatIsoDuration('PT12H'), 'PT12H'],
  [inferDurationFromIdentifier('pro_annual'), 'Yearly'],
  [inferDurationFromIdentifier('premiumweekly'), 'Weekly'],
  [inferDurationFromIdentifier('com.a.lifetime'), null],
  [formatIndicativePrice({ amount: 4.99 }), '$4.99'],
  [formatIndicativePrice({ amount_micros: 9_990_000, currency: 'EUR' }), '€9.99'],
  [formatIndicativePrice({ amount: '' }), null],
])('%s is %s', (written, expected) => {
  expect(written).toBe(expected);
});

// Which apps are a product

const rcApp = (name: string, ids: Partial<RcApp> = {}): RcApp => ({
  ...{ id: name, name, type: 'app_store', bundleId: null, packageName: null, storeAppId: null },
  ...ids,
});
const listing = (changes: Partial<OwnerAppListing>) =>
  ({ appId: '1', revenuecatAppIds: [], ...changes }) as OwnerAppListing;

test.each([
  ['Other', { bundleId: 'com.A.tides' }, { bundleId: 'com.a.Tides' }, true],
  ['Sleep', {}, { appName: 'Sleep Tracker: Rest' }, true],
  ['Pro', {}, { appName: 'Pro Camera' }, false],
  ['Music Flow', {}, { appName: 'Music Box' }, false],
  ['Zenit Notes', {}, { appName: 'Zenit-Journal' }, true],
  ['Music', {}, { appName: 'Music—Studio' }, true],
  ['Music—Studio', {}, { appName: 'Music' }, false],
  ['Sleep', {}, { appName: 'Sleep', revenuecatAppIds: ['attached'] }, false],
])('%s %o belongs to %o: %s', (name, ids, own, isFound) => {
  const found = resolveRevenueCatAppsForProduct([rcApp(name, ids)], [listing(own)]);
  expect(found).toHaveLength(isFound ? 1 : 0);
});

test('a name that begins like another app’s of the same maker isn’t taken for it', () => {
  const market = rcApp('Copper Market', { bundleId: 'com.a.market' });
  const [own, other] = ['com.a.timer', 'com.a.market'].map((bundleId) =>
    listing({ appId: bundleId, bundleId, appName: 'Copper Timer' }),
  ) as [OwnerAppListing, OwnerAppListing];
  expect(resolveRevenueCatAppsForProduct([market], [own], [other])).toEqual([]);
  expect(resolveRevenueCatAppsForProduct([market], [other], [own])).toEqual([market]);
  expect(resolveRevenueCatAppsForProduct([market], [own])).toEqual([market]);
});

test('a chart names the filter of its apps', () => {
  const country = { id: 'country', display_name: 'Country' };
  expect(findRevenueCatAppFilterName([country, { id: 'App', display_name: 'x' }])).toBe('App');
  expect(findRevenueCatAppFilterName([country, { id: 'f1', display_name: 'An App' }])).toBe('f1');
  expect(findRevenueCatAppFilterName([country])).toBeNull();
});

// Charts

const DAY = Date.UTC(2026, 0, 2) / 1000;
const CHURN = [{ unit: '#' }, { unit: '#' }, { unit: '%' }];

test.each([
  [
    'seconds and a further measure',
    {
      values: [
        { cohort: DAY, measure: 0, value: 3 },
        { cohort: DAY, measure: 1, value: 9 },
      ],
    },
    3,
  ],
  ['milliseconds', { values: [{ timestamp: DAY * 1000, value: '3' }] }, 3],
  ['a list', { values: [['2026-01-02', 3, 5]] }, 5],
  [
    'a list with named columns',
    { segments: [{ unit: '$' }, { unit: '#' }], values: [[DAY, 3, 5]] },
    3,
  ],
  [
    'a rate among counts',
    {
      measures: CHURN,
      values: [
        { cohort: DAY, measure: 0, value: 900 },
        { cohort: DAY, measure: 2, value: 0.4 },
      ],
    },
    0.004,
  ],
])('a chart with %s', (_, chart, value) => {
  expect(parseRcChartDailyPoints(chart)).toEqual([{ metricDate: '2026-01-02', value }]);
});

test.each([
  ['active_subscriptions', 'actives'],
  ['trial_conversion', 'trial_conversion'],
  ['trial_conversion_rate', null],
  ['ltv_per_customer', null],
])('the sync keeps %s as %s', (asked, kept) => {
  expect(resolveSyncedChartName(asked)).toBe(kept);
});

test('stored figures are those of one project', async () => {
  const owner = { owner_email: company.ownerEmail };
  const days = daysBetween(isoDaysAgo(39), isoDaysAgo(0));
  const charts = { actives: 10, churn: 0.004, trial_conversion: 0.38 };
  await client.from('revenuecat_chart_daily_metrics').insert(
    ['a', 'b'].flatMap((project_id) =>
      Object.entries(charts).flatMap(([chart_name, value]) =>
        days.map((metric_date, place) => ({
          ...{ ...owner, project_id, chart_name, metric_date },
          value: chart_name === 'actives' ? value * place : value,
        })),
      ),
    ),
  );
  await client.from('revenuecat_overview_snapshots').insert([
    { ...owner, project_id: 'a', metric_id: 'mrr', name: 'MRR', value: 10, unit: '$' },
    { ...owner, project_id: 'b', metric_id: 'mrr', name: 'MRR', value: 5, unit: '$' },
  ]);
  const of = (id: string | null) => ({ ownerEmail: company.ownerEmail, projectId: id });
  expect(await loadRevenueCatOverviewFromCache(of('a'))).toMatchObject([{ id: 'mrr', value: 10 }]);
  expect(await loadRevenueCatRetentionFromCache(of('b'))).toEqual({
    trialConversionPct: 38,
    churnRatePct: 0.4,
    churnDay: days.at(-1),
    avgChurnPct30d: 0.4,
    usualChurnPct: 0.4,
    monthlyChurnPct: 11.3,
    netSubscribers30d: 300,
    activeSubscriptions: 390,
  });
  const window = { startDate: days[1], endDate: days[2] };
  expect(await loadRevenueCatChartSeriesFromCache(of('a'), 'actives', window)).toEqual([
    { metricDate: days[1], value: 10 },
    { metricDate: days[2], value: 20 },
  ]);
  expect(await loadRevenueCatOverviewFromCache(of(null))).toBeNull();
  expect(await loadRevenueCatChartSeriesFromCache(of('c'), 'mrr')).toBeNull();
});
