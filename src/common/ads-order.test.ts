import { expect, test } from 'vitest';
import { type AdsOrderKey, adsPage, inAdsOrder } from './ads-order.ts';
import type { AdsIntelligencePayload, AdsPerformanceRow } from './ads-payloads.ts';

const rows = [
  { name: 'unknown', spend: 90, revenue: null, roas: null, currency: 'USD' },
  { name: 'poor', spend: 50, revenue: 5, roas: 0.1, currency: 'USD' },
  { name: 'yen', spend: 9000, revenue: 18_000, roas: 2, currency: 'JPY' },
  { name: 'rich', spend: 10, revenue: 40, roas: 4, currency: 'USD' },
] as AdsPerformanceRow[];

test.each<[AdsOrderKey, boolean, string]>([
  ['spend', true, 'unknown poor rich yen'],
  ['revenue', true, 'rich poor yen unknown'],
  ['revenue', false, 'poor rich yen unknown'],
  ['roas', true, 'rich yen poor unknown'],
  ['roas', false, 'poor yen rich unknown'],
])('by %s, descending: %s', (key, isDescending, expected) => {
  const names = inAdsOrder(rows, { key, isDescending }, 'USD').map(({ name }) => name);
  expect(names.join(' ')).toBe(expected);
});

test('a page holds the next rows of those that the search leaves, and tells their number and sums', () => {
  const payload = { rows, currency: 'USD' } as AdsIntelligencePayload;
  const { rows: shown, ...page } = adsPage(payload, { search: ' N', offset: 1, limit: 1 });
  expect(shown.map(({ name }) => name)).toEqual(['yen']);
  expect(page).toMatchObject({ rowCount: 2, totals: { spend: 90 } });
});
