import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { startAppStoreConnect } from '../../../../demo/app-store-connect.ts';
import { startAppStoreLookup } from '../../../../demo/app-store-lookup.ts';
import { createCompany } from '../../../../demo/company.ts';
import { loadAscMonetizationCatalog } from './asc-monetization-catalog.ts';
import type { CatalogProduct, MonetizationModel, ProductKind } from './collected-records.ts';
import { buildCatalog, deriveMonetizationModel } from './monetization-catalog.ts';
import { formatMonetizationCatalog } from './monetization-catalog-text.ts';

const company = createCompany({ days: 3, countries: 2 });
const { appleId = '' } = company.apps[0] ?? {};
const service = await startAppStoreConnect(company);
const store = await startAppStoreLookup(company);
const addresses = { ...service.variables, ...store.variables };
for (const [name, address] of Object.entries(addresses)) vi.stubEnv(name, address);
afterAll(() => Promise.all([service.close(), store.close()]));
afterEach(() => {
  service.recover();
  connect(true);
});

function connect(isConnected: boolean) {
  const account = { ...service.credentials, savedAt: null, syncs: [] };
  setStoreAccountSource({
    storeAccounts: async () => (isConnected ? [account] : []),
    storeConnections: async () => [],
  });
}
connect(true);

const product = (kind: ProductKind, more: Partial<CatalogProduct> = {}): CatalogProduct => ({
  name: 'Pro',
  productId: null,
  kind,
  period: null,
  price: null,
  currency: 'USD',
  state: null,
  ...more,
});

test('the catalog is what the account lists, at the prices of today', async () => {
  const { catalog } = await loadAscMonetizationCatalog(company.ownerEmail, appleId, 'us');
  expect(catalog && formatMonetizationCatalog(catalog)).toEqual([
    'Monetization model (App Store Connect — authoritative): subscriptions and one-time in-app purchases.',
    'App download price: free.',
    'Products:',
    '  • Tidewatch Lifetime — non consumable — price unknown',
    '  • Tidewatch Monthly — auto-renewable · monthly — USD 4.99 · no intro offer',
    '  • Tidewatch Yearly — auto-renewable · yearly — USD 29.99 · FREE TRIAL 1 week',
    expect.stringContaining('A FREE TRIAL IS ALREADY CONFIGURED.'),
    expect.stringContaining('other plans have a trial: Tidewatch Monthly (USD 4.99). Adding'),
    expect.stringContaining('Do NOT describe this app as an "upfront"'),
  ]);
});

test('a trial that has ended is none, and a price that is announced not yet one', async () => {
  const [yearly] = service.resources
    .all('subscriptions')
    .filter(({ attributes }) => attributes.subscriptionPeriod === 'ONE_YEAR');
  if (!yearly) throw new Error('no yearly plan');
  const offers = service.resources.childrenOf(yearly, 'subscriptionIntroductoryOffers');
  for (const { attributes } of offers) attributes.endDate = '2024-01-31';
  const future = { startDate: '2999-01-01', territory: 'USA' };
  const price = service.resources.add('subscriptionPrices', future, yearly);
  service.resources.add('subscriptionPricePoints', { customerPrice: '99' }, price);
  const { catalog } = await loadAscMonetizationCatalog(company.ownerEmail, appleId, 'us');
  expect(catalog).toMatchObject({
    hasFreeTrial: false,
    products: { 2: { price: 29.99, introOffer: null } },
  });

  // One for each territory, behind as many that are over.
  const trial = { offerMode: 'FREE_TRIAL', duration: 'ONE_WEEK', numberOfPeriods: 1 };
  for (const endDate of [...Array(210).fill('2025-01-31'), null]) {
    service.resources.add('subscriptionIntroductoryOffers', { ...trial, endDate }, yearly);
  }
  const renewed = await loadAscMonetizationCatalog(company.ownerEmail, appleId, 'us');
  expect(renewed.catalog).toMatchObject({ hasFreeTrial: true });
});

test('what the account refuses is told apart', async () => {
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  const accessOf = async () =>
    (await loadAscMonetizationCatalog(company.ownerEmail, appleId, 'us')).ascAccess;
  service.fail({ status: 403, times: 2 });
  expect(await accessOf()).toBe('forbidden');
  connect(false);
  expect(await accessOf()).toBe('not_connected');
});

test.each<[number | null, CatalogProduct[], MonetizationModel]>([
  [2, [], 'paid_upfront'],
  [2, [product('unknown')], 'paid_plus_iap'],
  [0, [product('non_renewing_subscription')], 'free_subscription'],
  [0, [product('consumable'), product('auto_renewable', { state: 'REJECTED' })], 'free_iap'],
  [null, [product('non_consumable'), product('auto_renewable')], 'mixed'],
  [0, [product('unknown')], 'unknown'],
  [0, [], 'free_no_iap'],
  [null, [], 'unknown'],
])('a price of %s with %j is %s', (price, products, model) => {
  expect(deriveMonetizationModel(price, products)).toBe(model);
});

test('nobody claims anything about a trial that nobody could look up', () => {
  const catalog = buildCatalog(0, [product('auto_renewable')], 'itunes_cache', 'forbidden');
  const lines = formatMonetizationCatalog(catalog, { rcConnected: true });
  expect(lines[0]).toContain('(itunes_cache — inferred from product names)');
  expect(lines[3]).toBe('  • Pro — auto-renewable — price unknown · intro offer: unknown');
  expect(lines[4]).toMatch(
    /^Free-trial status unknown \(App Store Connect IS connected, .*RevenueCat is already connected/,
  );
  expect(buildCatalog(0, [], 'itunes_cache', 'forbidden').hasFreeTrial).toBe(false);
});
