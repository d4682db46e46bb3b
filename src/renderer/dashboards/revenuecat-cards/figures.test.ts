import { expect, test } from 'vitest';
import type { RevenueCatTransaction } from '#bridge/revenue.ts';
import {
  countryRows,
  epochRelative,
  fmtUsd,
  maskCustomerId,
  productRows,
  storeRows,
  transactionTypeKey,
} from './figures.ts';

test.each([
  [12.5, '$12.50'],
  [12.004, '$12'],
  [99.999, '$100'],
  [150.75, '$151'],
  [9999.99, '$10,000'],
  [10_000, '$10K'],
  [-4.5, '-$4.50'],
  [-12_345, '-$12.3K'],
  [-0.001, '$0'],
  [Number.NaN, '—'],
])('%d dollars read "%s"', (amount, words) => {
  expect(fmtUsd(amount)).toBe(words);
});

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
const now = 1_700_000_000_000;

test.each([
  [null, '—'],
  [0, '—'],
  [now - 11 * HOUR, 'today'],
  [now - 13 * HOUR, '1d ago'],
  [now + HOUR, 'soon'],
  [now + 45 * DAY, 'in 2mo'],
  [now - 400 * DAY, '1y ago'],
  [(now - 3 * DAY) / 1000, '3d ago'],
])('%d is "%s"', (time, words) => {
  expect(epochRelative(time, now)).toBe(words);
});

test.each([
  [{ store: 'Promotional', type: 'renewal', status: 'active' }, 'granted'],
  [{ store: 'app_store', type: 'trial', status: 'expired' }, 'trial_ended'],
  [{ store: 'app_store', type: 'trial', status: null }, 'trial'],
  [{ store: null, type: 'new', status: 'Trialing' }, 'trial'],
  [{ store: null, type: 'refund', status: 'active' }, 'refund'],
])('%o is shown as %s', (transaction, key) => {
  expect(transactionTypeKey(transaction)).toBe(key);
});

test('a customer can be told apart, not recognised', () => {
  const ids = ['$RCAnonymousID:0f3a9b7c5d21', 'maya@lantern.example', 'maya'];
  expect(ids.map(maskCustomerId)).toEqual(['0f3a…5d21', 'maya…mple', 'ma…']);
});

test('what was paid adds up by store, product and country, largest first', () => {
  const sold = (periodRevenue: number, facts: Partial<RevenueCatTransaction>) =>
    ({
      store: null,
      productId: null,
      productName: null,
      country: null,
      ...facts,
      periodRevenue,
    }) as RevenueCatTransaction;
  const transactions = [
    sold(4, { store: 'app_store', productId: 'pro', productName: 'Pro', country: 'de' }),
    sold(6, { store: 'play_store', productId: 'pro', productName: 'Pro (Android)' }),
    sold(5, { store: 'app_store', country: 'DE' }),
    sold(0, { store: 'promotional', productId: 'gift', country: 'US' }),
    sold(1, {}),
  ];
  const read = (rows: { key: string; label: string; display: string }[]) =>
    rows.map(({ key, label, display }) => `${key} ${label} ${display}`);
  expect(read(storeRows(transactions))).toEqual([
    'app_store App Store $9',
    'play_store Google Play $6',
    'other Other $1',
  ]);
  expect(read(productRows(transactions))).toEqual(['pro Pro $10', 'unknown Unknown $6']);
  expect(read(countryRows(transactions))).toEqual(['DE Germany $9', 'XX Unknown $7']);
});
