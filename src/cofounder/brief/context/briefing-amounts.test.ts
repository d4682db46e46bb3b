import { expect, test } from 'vitest';
import { findUnsupportedAmounts, isSupported, withoutFalseAmounts } from './briefing-amounts.ts';

test.each([
  { value: 1234, raw: '1,234', known: 1240, supported: true },
  { value: 12.3, raw: '12.3', known: 12.34, supported: true },
  { value: 12, raw: '12', known: 12.6, supported: false },
  { value: 12.34, raw: '12.34', known: 12.35, supported: false },
  { value: 1200, raw: '1.2K', known: 1234, supported: true },
  { value: 1200, raw: '1.2K', known: 1290, supported: false },
])('$raw for $known is supported: $supported', ({ value, raw, known, supported }) => {
  expect(isSupported(value, raw, [known])).toBe(supported);
});

test('amounts that no data backs are found once', () => {
  const context =
    'MRR $40.00 on 2026-07-10\n- Grow: currently 40, target 1,000\nRevenue 7d $12,345.67';
  const brief = 'MRR is $40, so $960 are missing. $12.3K came in. $77 here, $ 77 there, $0 left.';
  expect(findUnsupportedAmounts(brief, context)).toEqual([{ text: '$77', value: 77 }]);
});

test('an estimate is none of the data, wherever else it stands', () => {
  expect(findUnsupportedAmounts('It could bring $88 (est.).', '')).toEqual([]);
  expect(findUnsupportedAmounts('est. $88 a month; last month it was $88', '')).toHaveLength(1);
});

test.each([
  ['Revenue was $5,000. Good.', 'Good.'],
  ['MRR: **$5,000**'],
  ['• You spent $5k on ads', ''],
  ['That brought $5,000 in revenue.', ''],
  ['Revenue was $812.35 in a week.', true],
  ['Start a price test: $5.99 instead of $4.99.', true],
  ['I would move $5,000 of the Discovery budget to Brand.', true],
  ['$29.99 a year, that is $2.50 a month.', true],
  ['Raise the daily budget from $2,100 to $2,500.', true],
  ['At this pace MRR could be $5,000 by spring.', true],
  ['Revenue was $116.05 a day.', true],
])('%s', (written, left = '') => {
  const data = 'Revenue 7d: $812.35';
  expect(withoutFalseAmounts(written, data)).toBe(left === true ? written : left);
});
