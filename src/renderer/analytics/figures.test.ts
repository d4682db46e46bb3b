import { expect, test } from 'vitest';
import { acquisitionParts } from './acquisition.tsx';
import { barWidths } from './bar-row-table.tsx';
import { conversionOf, stepLabel } from './funnel-shapes.ts';
import { rowLabel } from './labels.ts';

test.each([
  ['source', null, 'Unattributed', true],
  ['campaign', '', 'No campaign', true],
  ['city', undefined, 'Unknown', true],
  ['source', 'apple_search_ads', 'Apple Search Ads', false],
  ['source', 'newsletter', 'newsletter', false],
  ['country', 'DE', 'Germany (DE)', false],
  ['keyword', '77', 'Keyword 77', false],
  ['device', 'iPhone17,1', 'iPhone 16 Pro', false],
  ['device', 'Pixel 8', 'Pixel 8', false],
] as const)('%s %s is "%s"', (dimension, key, text, muted) => {
  expect(rowLabel(dimension, key)).toEqual({ text, muted });
});

test.each([
  [
    [0.2, 0.5],
    [20, 50],
  ],
  [
    [0, 0],
    [1, 1],
  ],
  [
    [4, 2, 0],
    [100, 50, 1],
  ],
])('bars of %j', (values, widths) => {
  expect(barWidths(values)).toEqual(widths);
});

test('what is offered depends on the source and the store', () => {
  const labels = (...of: Parameters<typeof acquisitionParts>) =>
    acquisitionParts(...of).map(({ label }) => label);
  expect(labels(false, 'google')).toEqual(['Smart links', 'LTV']);
  expect(labels(true, 'apple')).toEqual([
    ...['Smart links', 'LTV & ROAS', 'Ad signals', 'Organic', 'SKAdNetwork'],
  ]);
});

const steps = (...users: number[]) =>
  users.map((count, place) => ({ step: `${place}`, users: count, ofFirst: 0, ofPrevious: 0 }));

test.each([
  [{ steps: steps(200, 50) }, 0.25],
  [{ steps: steps(7) }, 1],
  [{ steps: steps(0, 0) }, null],
  [{ steps: [] }, null],
  [{ steps: steps(200, 50), conversionPct: 12 }, 0.12],
])('a funnel of %j converts %s', (report, conversion) => {
  expect(conversionOf(report)).toBe(conversion);
});

test('a step is an event or a screen', () => {
  expect(stepLabel('screen:Paywall')).toEqual({ text: 'Paywall', isScreen: true });
  expect(stepLabel('quiz_done')).toEqual({ text: 'quiz_done', isScreen: false });
});
