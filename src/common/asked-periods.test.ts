import { expect, test } from 'vitest';
import { readAskedPeriods } from './asked-periods.ts';
import type { PeriodQuery } from './periods.ts';

const days = (from: string, to = from) => ({ from, to });
const december = days('2025-12-01', '2025-12-31');
const november = days('2025-11-01', '2025-11-30');

/** Asked on a Tuesday. */
const now = new Date('2026-01-20');

test.each<[string, ...PeriodQuery[]]>([
  ['downloads of all time', { days: Infinity }],
  ['not just 1 month', { days: Infinity }],
  ['Tüm zamanlar', { days: Infinity }],
  ['last 2 weeks, or the last 5 days', { days: 14 }, { days: 5 }],
  ['past 3 months', { days: 90 }],
  ['last 1000 days'],
  ['yesterday', days('2026-01-19')],
  ['the day before yesterday', days('2026-01-18')],
  ['Geçen hafta kaç indirme', { days: 7 }],
  ['revenue last month', december],
  ['What did I earn in November?', november],
  ['What did I earn in Nov?', november],
  ['Downloads on 2026-01-05', days('2026-01-05')],
  ['revenue on December 24th', days('2025-12-24')],
  ['revenue on the 24th of December', days('2025-12-24')],
  ['Installs on Monday?', days('2026-01-19')],
  ['February 2024', days('2024-02-01', '2024-02-29')],
  ['November last year', november],
  ['May I see my downloads?'],
  ['revenue in 2025', days('2025-01-01', '2025-12-31')],
  // Spans
  ['revenue since December 15', { from: '2025-12-15' }],
  ['Downloads since November', { from: '2025-11-01' }],
  ['downloads since Monday', { from: '2026-01-19' }],
  ['Kasımdan beri indirme', { from: '2025-11-01' }],
  ['from December 15 on', { from: '2025-12-15' }],
  ['from December 15 to today', { from: '2025-12-15' }],
  ['after December', { from: '2026-01-01' }],
  ['from December 15 to December 20', days('2025-12-15', '2025-12-20')],
  ['between December 15 and 20', days('2025-12-15', '2025-12-20')],
  ['December 15–20', days('2025-12-15', '2025-12-20')],
  ['15-20 December', days('2025-12-15', '2025-12-20')],
  ['2025-12-15 to 2025-12-20', days('2025-12-15', '2025-12-20')],
  ['2025-12-15 – 2025-12-20', days('2025-12-15', '2025-12-20')],
  ['15 Aralık ile 20 Aralık arasında', days('2025-12-15', '2025-12-20')],
  ['from November to December 2024', days('2024-11-01', '2024-12-31')],
  ['December 15 to January 10', days('2025-12-15', '2026-01-10')],
  ['Friday to Monday', days('2026-01-16', '2026-01-19')],
  ['before December 10', days('2025-11-10', '2025-12-09')],
  // Several
  ['November and December', november, december],
  ['Compare November with October', november, days('2025-10-01', '2025-10-31')],
  ['this month compared to last month', days('2026-01-01', '2026-01-31'), december],
  ['more last week than the week before?', { days: 7 }, { days: 7, ago: 7 }],
  ['this week and last week', { days: 7 }, { days: 7, ago: 7 }],
  ['Bu hafta geçen haftadan iyi mi?', { days: 7 }, { days: 7, ago: 7 }],
  ['the last 30 days against the previous month', { days: 30 }, { days: 30, ago: 30 }],
  ['in December and the month before', december, november],
  ['the month before last', november],
])('"%s" asks for %j, %j', (prompt, ...periods) => {
  expect(readAskedPeriods(prompt, { now }).periods).toEqual(periods);
});

test.each<[string, PeriodQuery, PeriodQuery]>([
  ['And the month before?', december, november],
  ['And the week before?', { days: 7 }, { days: 7, ago: 7 }],
  ['And the week before?', { days: 7, ago: 7 }, { days: 7, ago: 14 }],
  ['And the day before?', days('2026-01-01'), days('2025-12-31')],
  ['And the year before?', december, days('2024-01-01', '2024-12-31')],
])('"%s" after %j asks for %j', (prompt, before, period) => {
  expect(readAskedPeriods(prompt, { now, earlier: [before] }).periods).toEqual([period]);
});

test('words of time that are not understood are left', () => {
  const restOf = (prompt: string) => readAskedPeriods(prompt, { now }).rest.trim();
  expect(restOf('since last week')).toBe('since');
  expect(restOf('before December 10')).toBe('before');
  expect(restOf('the first week of December')).toMatch(/^the first week of$/);
});
