import { expect, test } from 'vitest';
import { addDays } from '#common/days.ts';
import { holtWintersForecast } from './daily-series-models.ts';
import { forecastOf } from './metric-forecasts.ts';

const pointsOf = (values: number[]) =>
  values.map((value, index) => ({ date: addDays('2026-03-02', index), value }));
const days = (count: number, value: (day: number) => number) =>
  pointsOf(Array.from({ length: count }, (_, day) => value(day)));
const forecast = (values: ReturnType<typeof days>, isMoney = false) =>
  forecastOf({ metricPath: 'asc.downloads', label: 'Downloads', isMoney, values });

test('a week that repeats itself goes on, on its own weekdays', () => {
  const week = [100, 110, 120, 130, 160, 240, 260];
  const series = days(63, (day) => week[day % 7] ?? 0);
  const { points = [], isConfident } = holtWintersForecast(series, 14, { isWeekly: true }) ?? {};
  expect(isConfident).toBe(true);
  expect(points[0]?.date).toBe('2026-05-04');
  for (const [index, { value }] of points.entries()) {
    expect(Math.abs(value - (week[index % 7] ?? 0))).toBeLessThan(15);
  }
});

test('the farther the day, the wider the band, but nobody sells less than nothing', () => {
  const series = days(20, (day) => 1000 + (day % 2 ? 60 : -60));
  const { points = [] } = holtWintersForecast(series, 14, { isWeekly: false }) ?? {};
  const width = (day: number) => (points[day]?.hi80 ?? 0) - (points[day]?.value ?? 0);
  expect(width(2) / width(0)).toBeCloseTo(Math.sqrt(3), 2);
  const falling = days(40, (day) => 83 - day * 2);
  const end = holtWintersForecast(falling, 14, { isWeekly: false })?.points.at(-1);
  expect(end).toMatchObject({ lo80: 0 });
});

test('in words', () => {
  expect(forecast(days(30, () => 1234))).toEqual({
    metricPath: 'asc.downloads',
    label: 'Downloads',
    horizonDays: 14,
    expected:
      'Downloads expected to stay roughly flat until Apr 14: about 1,234 a day, between 1,234 and 1,234.',
    ifNothingChanges: 'If nothing changes: about 1,234 a day by Apr 14.',
    confidence: 'high',
  });
  expect(
    forecast(
      days(30, (day) => 100 * 1.04 ** day),
      true,
    )?.expected,
  ).toMatch(/^Downloads expected to grow modestly until .*: about \$\d+\.\d\d a day, between \$\d/);
  const stopped = forecast(days(40, (day) => (day > 32 ? 0 : 50)));
  expect(stopped?.expected).toMatch(/remain near zero/);
});

const usual = [1000, 950, 970, 1000, 1100, 1300, 1250];
test.each([
  ['a week that brought half', (age: number) => (age < 7 ? 0.5 : 1), [400, 600], /medium|low/],
  ['a doubled week', (age: number) => (age < 7 ? 2 : 1), [1950, 2400], /medium|low/],
  ['a peak ten days ago', (age: number) => (age > 7 && age < 12 ? 3 : 1), [950, 1200], /.*/],
  ['a day that could not be read', (age: number) => (age === 3 ? null : 1), [1050, 1110], /high/],
] as const)('after %s the next days are like the last', (_, factor, [least, most], confidence) => {
  const series = pointsOf(Array.from({ length: 90 }, (__, day) => usual[day % 7] ?? 0));
  const values = series.map(({ date, value }, day) => {
    const times = factor(89 - day);
    return { date, value: times && value * times };
  });
  const found = forecastOf({ metricPath: 'a', label: 'Downloads', isMoney: false, values });
  const perDay = Number(/about ([\d,]+)/.exec(found?.expected ?? '')?.[1]?.replace(',', ''));
  expect(perDay).toBeGreaterThan(least);
  expect(perDay).toBeLessThan(most);
  expect(found?.confidence).toMatch(confidence);
});

test.each([
  ['13 days', days(13, () => 100)],
  ['no pattern', days(40, (day) => (day % 3 === 0 ? 400 : 20))],
  ['nothing at all', days(40, () => 0)],
  ['no days', []],
])('%s allow no forecast', (_, series) => {
  expect(forecast(series)).toBeNull();
});
