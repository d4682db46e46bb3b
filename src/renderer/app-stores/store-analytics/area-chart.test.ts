import { expect, test } from 'vitest';
import { defaultTickLabel, labelledDays, periodWithYear } from './area-chart.tsx';

test.each([
  [0, []],
  [1, [0]],
  [6, [0, 1, 2, 3, 4, 5]],
  [30, [0, 5, 10, 15, 20, 25, 29]],
  [32, [0, 6, 12, 18, 24, 31]],
  [366, [0, 61, 122, 183, 244, 305, 365]],
])('of %d days some are labelled, none running into the last', (count, days) => {
  expect(labelledDays(count)).toEqual(days);
});

test('an axis of counts has no parts of one', () => {
  expect([0, 0.5, 1.5, 2, 962.3, 1283].map(defaultTickLabel)).toEqual([
    '0',
    '',
    '',
    '2',
    '962',
    '1.3K',
  ]);
});

test('a period says its years', () => {
  // The dash stands between thin spaces.
  const periodFrom = (from: string) =>
    periodWithYear({ from, to: '2026-03-05' }).replaceAll(/\s/g, ' ');
  expect(periodFrom('2026-02-05')).toBe('Feb 5 – Mar 5, 2026');
  expect(periodFrom('2025-03-05')).toBe('Mar 5, 2025 – Mar 5, 2026');
});
