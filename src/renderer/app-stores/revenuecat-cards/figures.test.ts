import { expect, test } from 'vitest';
import type { RevenueCatTransaction } from '#bridge/revenue.ts';
import {
  epochRelative,
  maskCustomerId,
  productRows,
  storeRows,
  transactionTypeKey,
} from './figures.ts';

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
const now = 1_700_000_000_000;

test.each([
  [null, '—'],
  [0, '—'],
  [now - 23 * HOUR, 'today'],
  [now + HOUR, 'soon'],
  [now + 45 * DAY, 'in 1mo'],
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

test('what was paid is shared out by store, product and country, largest first', () => {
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
    'app_store App Store 56%',
    'play_store Google Play 38%',
    'other Other 6%',
  ]);
  expect(read(productRows(transactions))).toEqual(['pro Pro 63%', 'unknown Unknown 38%']);
});
