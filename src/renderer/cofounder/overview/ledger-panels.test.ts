import { expect, test } from 'vitest';
import type { UnitEconomics } from '#common/daily-report-schemas.ts';
import { economicsTiles, retentionTiles } from '../briefings/figures.tsx';
import { formatGoalMetricValue } from '../goal-metrics.ts';
import { formatDaysLeft } from './ledger-panels.tsx';

test.each([
  [-3, '3d overdue'],
  [0, 'Due today'],
  [1, '1 day left'],
  [90, '3 months left'],
])('%d days to a deadline: %s', (days, expected) => {
  expect(formatDaysLeft(days)).toBe(expected);
});

test.each([
  ['mrr', 12_345.6, '$12,346'],
  ['revenue', 9.5, '$9.50'],
  ['downloads', 1200, '1,200'],
  ['ltv_cac', 3.25, '3.25'],
  ['downloads', null, '—'],
] as const)('%s of %d: %s', (metric, value, expected) => {
  expect(formatGoalMetricValue(metric, value)).toBe(expected);
});

test('figures that nobody knows take no room, and bad ones are red', () => {
  const unknown = { cacUsd: null } as UnitEconomics;
  expect([economicsTiles(unknown), retentionTiles(null)]).toEqual([[], []]);
  const tones = [0.9, 2, 3].map(
    (ltvCacRatio) => economicsTiles({ ...unknown, ltvCacRatio })[0]?.tone,
  );
  expect(tones).toEqual(['destructive', undefined, 'success']);
});

test.each([
  [7719, true, 'Burn / mo $7,719'],
  [-7719, true, 'Net / mo +$7,719'],
  [-7719, false, undefined],
  [null, true, undefined],
])('a monthly burn of %s, costs told: %s', (monthlyBurnUsd, hasCosts, expected) => {
  const economics = { monthlyBurnUsd, inputs: { hasCosts } } as UnitEconomics;
  const [tile] = economicsTiles(economics);
  expect(tile && `${tile.label} ${tile.value}`).toBe(expected);
});
