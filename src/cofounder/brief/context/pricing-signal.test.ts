import { expect, test } from 'vitest';
import type { CatalogProduct } from './collected-records.ts';
import {
  formatPricingSignal,
  type OwnPricing,
  signalOf,
  withStorefrontPrices,
} from './pricing-signal.ts';
import { classifyIapName } from './product-names.ts';

const own = (price: number): OwnPricing => ({
  price,
  currency: 'USD',
  iaps: [],
  source: 'store_listing',
});
const watched = [4.99, 1.99, 9.99, 2.99, 0].map((price) => ({
  competitorId: String(price),
  name: `At ${price}`,
  price,
  iaps: [],
  currency: 'USD',
}));

test.each([
  [4.99, 50, 'near median'],
  [0.99, 0, '🔥 cheapest in cohort'],
  [12, 100, 'premium-priced'],
])('at %d the app is dearer than %d in a hundred', (price, percentile, position) => {
  const euros = {
    ...watched[0],
    competitorId: 'x',
    name: 'x',
    price: 1,
    iaps: [],
    currency: 'EUR',
  };
  const signal = signalOf(own(price), [...watched, euros], null);
  expect(signal).toMatchObject({ competitorMedian: 4.99, pricePercentile: percentile });
  const text = formatPricingSignal(signal);
  expect(text).toContain(`Position: P${percentile} (${position})`);
  expect(text).toContain('At 0: free / n/a');
});

test('a free app’s plans aren’t held against downloads, nor is any price against one other', () => {
  const iaps = [{ name: 'Pro', price: 4.99 }];
  for (const signal of [
    signalOf({ ...own(0), iaps }, watched, null),
    signalOf(own(4.99), watched.slice(0, 1), null),
  ]) {
    expect(signal).toMatchObject({ competitorMedian: null, pricePercentile: null });
  }
});

test('an app that earns isn’t called free where its prices aren’t shown', () => {
  const subscribers = { payingSubscribers: 12, mrrUsd: 90, arpuUsd: 7.5 };
  const signal = signalOf(own(0), [], subscribers);
  expect(signal.storefrontDataIncomplete).toBe(true);
  expect(formatPricingSignal(signal)).toContain('do not claim the app is free');
});

test('products take the price that the store page shows for their name, else for their period', () => {
  const plan = (name: string, period: string): CatalogProduct => ({
    name,
    period,
    productId: null,
    kind: 'auto_renewable',
    price: null,
    currency: 'USD',
    state: null,
  });
  const iaps = [
    { name: 'Pro Monthly', price: 4 },
    { name: 'All of it, 12 months', price: 30 },
  ];
  const products = [plan('pro-monthly', 'monthly'), plan('Gold', 'yearly'), plan('One', 'weekly')];
  const priced = withStorefrontPrices(products, { iaps, currency: 'EUR' });
  expect(priced.map(({ price, currency }) => [price, currency])).toEqual([
    [4, 'EUR'],
    [30, 'EUR'],
    [null, 'USD'],
  ]);
});

test.each([
  ['Lifetime Pro', 'non_consumable'],
  ['Pro (Annual)', 'auto_renewable'],
  ['100 coins', 'consumable'],
  ['Tide charts', 'unknown'],
])('%s is %s', (name, kind) => {
  expect(classifyIapName(name)).toBe(kind);
});
