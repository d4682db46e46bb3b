import { expect, test } from 'vitest';
import { addDays } from '#common/days.ts';
import { calcSumChange, fmtPct, periodChange, storeDays, sumDelta } from './store-figures.ts';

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

const day = (place: number, impressions: number | null, downloads: number | null) => ({
  metric_date: addDays(from, place),
  impressions,
  page_views: impressions,
  downloads,
  proceeds: downloads,
  iap_count: 0,
  subscriptions: 0,
  trials: 0,
});

test('days without a row had nothing; what no report tells, or not yet, is not nought', () => {
  const series = [day(0, 100, 4), day(2, 100, null), day(3, 100, 4), day(4, 0, 4), day(5, 0, 9)];
  const days = storeDays(series);
  expect(days.map(({ impressions }) => impressions)).toEqual([100, 0, 100, 100, null, null]);
  expect(days.map(({ downloads }) => downloads)).toEqual([4, 0, null, 4, 4, 9]);
  expect(calcSumChange(days, 'impressions', { from, to: addDays(from, 5) })).toBeCloseTo(100);
  expect(storeDays([])).toEqual([]);
});

test.each([
  { name: 'as much', known: -9, before: [4, 4, 4, 4], now: [4, 4, 4], change: 0 },
  { name: 'half', known: 0, before: [8, 8, null, 8], now: [4, 4, null, 4], change: -50 },
  { name: 'a launch in the middle', known: -9, before: [null, null, 2, 2], now: [2, 2, 2, 2] },
  { name: 'a period that was never synced', known: 1, before: [4], now: [4], change: null },
  { name: 'nothing', known: 0, before: [0, 0], now: [4, 4], change: null },
])('$name against the period before', ({ known, before, now, change = 100 }) => {
  const period = (first: number, downloads: (number | null)[]) => ({
    from: addDays(from, first),
    series: downloads.map((count, place) => day(first + place, 0, count)),
    known_from: addDays(from, known),
  });
  const launched = period(0, before);
  if (change === 100) launched.series.splice(0, 2);
  const found = periodChange(period(4, now), launched, 'downloads');
  if (change === null) expect(found).toBeNull();
  else expect(found).toBeCloseTo(change);
});

test('changes become marks, and none is no mark', () => {
  expect([-12.5, 30, 0, null].map(sumDelta)).toEqual([
    { pct: 12.5, up: false },
    { pct: 30, up: true },
    null,
    null,
  ]);
});

test('shares have as many decimals as are asked for', () => {
  expect([fmtPct(0.04, 2), fmtPct(1), fmtPct(0.1234, 0)]).toEqual(['4.00%', '100.0%', '12%']);
});
