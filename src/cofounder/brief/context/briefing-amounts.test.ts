import { expect, test } from 'vitest';
import {
  findUnsupportedAmounts,
  findUnsupportedDownloads,
  isSupported,
  withoutInventedFigures,
} from './briefing-amounts.ts';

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
  expect(withoutInventedFigures(written, data)).toBe(left === true ? written : left);
});

const badWeek = `- App Store downloads 7d: 13,752 | 30d: 110,459 (-54.7% vs the 7 days before)
- Google Play downloads 7d: 14,957 | 30d: 98,660 (-37.9% vs the 7 days before)
Downloads of the product: 33,417 in 7 days, which all its stores know, -37.3% vs the 7 days before.
- Store page 7d: 245,509 impressions
- Revenue 7d: $37,581.07 (-40% vs the 7 days before)
Totals (30d): spend $116,024.36`;

test.each([
  ['Downloads 7d: **245,509** this week', ''],
  ['You had 80,000 new downloads in the last 7 days.', ''],
  ['• Revenue is flat. Installs reached 85,000 this week.', '• Revenue is flat.'],
  ['Revenue was $91,000 this week, with 13,752 downloads.', ''],
  ['Downloads 7d: **13,752** | 30d: 110,459 (-54.7% vs the 7 days before)'],
  ['25.3K Google Play installs would be a good week: this week had 15K installs.'],
  ['Downloads 7d rose 12% this week, by 1,900.'],
  ['Aim for 50,000 downloads a month.'],
  ['We lost about 16,600 downloads this week.'],
  ['The product lost 19,900 downloads this week.'],
  ['Both stores together had about 28,700 downloads this week.'],
  ['Revenue was $62,600 the week before and $37,581 now.'],
  ['Revenue was $62,600.'],
  ['At 1,965 downloads a day, last week brought half of the usual 4,300 downloads.'],
  ['Half of the 13,752 downloads last week, 6,876 downloads, came from search.'],
])('in a bad week: %s', (written, kept = written) => {
  expect(withoutInventedFigures(written, badWeek)).toBe(kept);
});

test('invented downloads are found for the revision, and what follows from the data is not', () => {
  const brief = 'You had 80,000 downloads this week.\nWe lost 16,600 downloads this week, $25,000.';
  expect(findUnsupportedDownloads(brief, badWeek)).toEqual([{ text: '80,000', value: 80_000 }]);
  expect(findUnsupportedAmounts(brief, badWeek)).toEqual([]);
});
