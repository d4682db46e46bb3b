import { expect, test } from 'vitest';
import { addDays } from './days.ts';
import {
  commonDays,
  dailyFigureOf,
  dailyRows,
  figureOf,
  type Period,
  periodOf,
  rateOf,
} from './periods.ts';

const first = '2026-03-01';
const day = (place: number) => addDays(first, place);

/** From the first day on; null could not be read, a hole had nothing. */
const readingOf = (values: (number | null | undefined)[]) => ({
  known: { from: first, to: day(values.length - 1) },
  days: new Map(
    values.flatMap((value, place) => (value === undefined ? [] : [[day(place), value]])),
  ),
});

type Case = {
  name: string;
  values: (number | null | undefined)[];
  period?: Period;
  from: number;
  to: number;
  value: number | null;
  days?: number;
  asked?: number;
  change?: number | null;
};

test.each<Case>([
  {
    name: 'against the days before',
    values: [9, 2, 2, 3, 3],
    from: 3,
    to: 4,
    value: 6,
    change: 50,
  },
  {
    name: 'a day without a row',
    values: [4, 4, 2, undefined],
    from: 2,
    to: 3,
    value: 2,
    change: -75,
  },
  {
    name: 'a newest day that was not read',
    values: [1, 1, 2, 2, null],
    from: 2,
    to: 3,
    value: 4,
    change: 100,
  },
  { name: 'a gap', values: [4, 4, null, 4], from: 2, to: 3, value: 4, days: 1 },
  { name: 'a gap before', values: [4, null, 4, 4], from: 2, to: 3, value: 8 },
  { name: 'too short a past', values: [4, 4, 4], from: 1, to: 2, value: 8 },
  { name: 'fewer days than asked', values: [4], from: 0, to: 0, value: 4, days: 1 },
  { name: 'nothing before', values: [0, 0, 4, 4], from: 2, to: 3, value: 8 },
  {
    name: 'a month that is not over',
    values: [1, 1, 1, 1],
    period: { from: day(2), to: day(9) },
    from: 2,
    to: 3,
    value: 2,
    days: 2,
    asked: 8,
  },
])('$name', ({ values, period = 2, from, to, value, days = 2, asked = 2, change = null }) => {
  const figure = figureOf(readingOf(values), period);
  expect(figure).toEqual({
    from: day(from),
    to: day(to),
    value,
    days,
    asked,
    change: figure?.change,
  });
  if (change === null) expect(figure?.change).toBeNull();
  else expect(figure?.change).toBeCloseTo(change);
});

test('what nobody has told of is no figure', () => {
  expect(figureOf({ known: null, days: new Map() }, 7)).toBeNull();
  expect(figureOf(readingOf([null, null]), 7)).toBeNull();
  expect(figureOf(readingOf([1]), { from: day(1), to: day(2) })).toBeNull();
});

test('several sources share the newest days of those that are not far behind', () => {
  const spend = { from: day(0), to: day(30) };
  const revenue = { from: day(9), to: day(28) };
  expect(
    commonDays({ spend, revenue, stopped: { from: first, to: day(26) }, unread: null }),
  ).toEqual({
    known: { from: day(9), to: day(28) },
    leftOut: ['stopped', 'unread'],
  });
  expect(commonDays({ spend, stopped: { from: first, to: day(4) } }, day(3))).toEqual({
    known: { from: spend.from, to: day(3) },
    leftOut: [],
  });
  expect(commonDays({ unread: null })).toEqual({ known: null, leftOut: ['unread'] });
});

test('figures with days of their own share their rows', () => {
  const downloads = dailyFigureOf(readingOf([4, null, 3]), 3);
  const views = dailyFigureOf(readingOf([7, undefined]), 2);
  expect(dailyRows({ downloads, views, mrr: null })).toEqual([
    { date: day(0), downloads: 4, views: 7, mrr: null },
    { date: day(1), downloads: null, views: 0, mrr: null },
    { date: day(2), downloads: 3, views: null, mrr: null },
  ]);
});

test('a rate covers the days that both know, without those that one lacks', () => {
  const part = readingOf([9, 1, null, 1]);
  expect(rateOf(part, readingOf([1, 4, 9]), 2)).toBe(1 / 4);
  expect(rateOf(part, { known: null, days: new Map() }, 2)).toBeNull();
});

test.each([
  [{}, 30],
  [{ days: 7.9 }, 7],
  [{ days: Number.NaN }, 30],
  [{ from: '2026-01-01' }, { from: '2026-01-01' }],
  [
    { days: 2, to: '2026-01-05' },
    { from: '2026-01-04', to: '2026-01-05' },
  ],
])('%j asks for %j', (query, period) => {
  expect(periodOf(query)).toEqual(period);
});
