import { expect, test } from 'vitest';
import { addDays } from '#common/days.ts';
import {
  calcSumChange,
  fmtPct,
  fmtRev,
  formatSeenAt,
  salesToVisitors,
  storeDays,
  sumDelta,
} from './store-figures.ts';

const from = '2026-03-01';
const daily = (values: number[]) =>
  values.map((installs, place) => ({ metric_date: addDays(from, place), installs }));

test.each([
  { name: 'a steady week', values: [4, 4, 4, 4, 4, 4, 4, 4], days: 7, change: 0 },
  {
    name: 'a week whose newest days are not there yet',
    values: [4, 4, 4, 4, 4, 4],
    days: 7,
    change: 0,
  },
  {
    name: 'a doubling after the third day',
    values: [2, 2, 2, 4, 4, 4, 4, 4],
    days: 7,
    change: 100,
  },
  {
    name: 'a fall after the fourteenth day',
    values: [...Array(14).fill(8), ...Array(15).fill(6)],
    days: 28,
    change: -25,
  },
  { name: 'a first half of nothing', values: [0, 0, 0, 9, 9], days: 7, change: null },
  { name: 'no second half', values: [1, 2, 3], days: 7, change: null },
  { name: 'no day at all', values: [], days: 7, change: null },
])('$name changes by $change %', ({ values, days, change }) => {
  const window = { from, to: addDays(from, days) };
  const found = calcSumChange(daily(values), 'installs', window);
  if (change === null) expect(found).toBeNull();
  else expect(found).toBeCloseTo(change);
});

test('days without a row had nothing; visits that are not reported yet are not nought', () => {
  const day = (place: number, impressions: number, downloads: number) => ({
    metric_date: addDays(from, place),
    impressions,
    page_views: impressions / 10,
    downloads,
    proceeds: downloads * 2,
  });
  const series = [day(0, 100, 4), day(3, 100, 4), day(4, 0, 4), day(5, 0, 9)] as never;
  const days = storeDays(series);
  expect(days.map(({ impressions }) => impressions)).toEqual([100, 0, 0, 100, null, null]);
  expect(days.map(({ downloads }) => downloads)).toEqual([4, 0, 0, 4, 4, 9]);
  expect(calcSumChange(days, 'impressions', { from, to: addDays(from, 5) })).toBeCloseTo(0);
  const totals = { downloads: 21, proceeds: 42 } as never;
  expect(salesToVisitors({ series, totals })).toEqual({ downloads: 8, proceeds: 16 });
  expect(storeDays([])).toEqual([]);
});

test('changes become marks, and none is no mark', () => {
  expect([-12.5, 30, 0, null].map(sumDelta)).toEqual([
    { pct: 12.5, up: false },
    { pct: 30, up: true },
    null,
    null,
  ]);
});

test('amounts and shares are as short as their size allows', () => {
  expect([0, 0.0042, 0.5, 99.5, 1234.5, 12_345, 1_250_000].map(fmtRev)).toEqual([
    '$0.00',
    '$0.0042',
    '$0.50',
    '$99.50',
    '$1,235',
    '$12.3K',
    '$1.3M',
  ]);
  expect([fmtPct(0.04, 2), fmtPct(1), fmtPct(0.1234, 0)]).toEqual(['4.00%', '100.0%', '12%']);
});

test.each([
  [null, '—'],
  ['soon', 'soon'],
  ['2026-03-05T09:05:00', 'Today at 9:05 AM'],
  ['2026-03-04T23:59:00', 'Mar 4'],
])('a review of %s was seen "%s"', (time, words) => {
  expect(formatSeenAt(time, new Date('2026-03-05T18:00:00'))).toBe(words);
});
