import { expect, test } from 'vitest';
import {
  formatBytes,
  formatCompact,
  formatCurrencyAmount,
  formatDate,
  formatDateLong,
  formatDay,
  formatNumber,
  formatPercent,
  formatPeriod,
  formatRelativeTime,
  formatShortUsd,
  formatUsd,
} from './formatters.ts';

test.each([
  [0, '0 B'],
  [1023, '1,023 B'],
  [1024, '1 KB'],
  [2.25 * 1024 ** 2, '2.3 MB'],
  [5 * 1024 ** 4, '5,120 GB'],
])('%d bytes are %s', (bytes, text) => {
  expect(formatBytes(bytes)).toBe(text);
});

test.each([
  [1234.5, 'usd', '$1,235'],
  [99.999, 'USD', '$100.00'],
  [100, 'USD', '$100'],
  [-250.4, 'USD', '-$250'],
  [-0.5, 'EUR', '-€0.50'],
  [3.5, 'xy', '3.50 XY'],
  [Number.NaN, 'USD', '—'],
  [null, 'USD', '—'],
])('%s in %s is %s', (value, currency, text) => {
  expect(formatCurrencyAmount(value, currency)).toBe(text);
});

test.each([
  [0, '$0.00'],
  [0.0042, '$0.0042'],
  [12.5, '$12.50'],
  [1234.5, '$1,235'],
  [12_345, '$12.3K'],
  [1_250_000, '$1.3M'],
  [-4.5, '-$4.50'],
  [-12_345, '-$12.3K'],
  [Number.NaN, '—'],
])('a tile writes %s dollars as %s', (amount, text) => {
  expect(formatShortUsd(amount)).toBe(text);
});

test('large amounts can be shortened', () => {
  expect(formatCurrencyAmount(1_234_567, 'USD', { compact: true })).toBe('$1M');
});

test('what is missing or unreadable is a dash', () => {
  expect(formatUsd(undefined)).toBe('—');
  expect(formatCompact(Number.POSITIVE_INFINITY)).toBe('—');
  expect(formatDate('no time')).toBe('—');
  expect([null, '', 'no time'].map((time) => formatDateLong(time))).toEqual(['—', '—', '—']);
  expect([null, '', 'no time'].map((time) => formatRelativeTime(time))).toEqual(['—', '—', '—']);
});

test('decimals stand there as needed, or as asked for', () => {
  expect([1234, 4.5, 4.567].map((value) => formatNumber(value))).toEqual(['1,234', '4.5', '4.57']);
  expect([4, 4.56].map((value) => formatNumber(value, 1))).toEqual(['4.0', '4.6']);
  expect([0.12, 0.1234].map((share) => formatPercent(share))).toEqual(['12%', '12.3%']);
  expect(formatPercent(0.5, 1)).toBe('50.0%');
});

test('counts and days are short, and zero is a count', () => {
  expect([0, 950, 1234, 1_500_000].map(formatCompact)).toEqual(['0', '950', '1.2K', '1.5M']);
  expect(formatDateLong('2025-03-05T14:07:00')).toBe('Mar 5, 2025');
  expect(formatDate('2025-03-05T14:07:00')).toBe('Mar 5, 02:07 PM');
});

test('a calendar day is the same wherever the reader is', () => {
  const home = process.env.TZ;
  for (const zone of ['America/Los_Angeles', 'UTC', 'Pacific/Kiritimati']) {
    process.env.TZ = zone;
    expect(formatDay('2025-03-05')).toBe('Mar 5');
    expect(formatDay(new Date(2025, 2, 5, 0, 30))).toBe('Mar 5');
  }
  if (home === undefined) delete process.env.TZ;
  else process.env.TZ = home;
});

test('a period names its year only when it is another one', () => {
  const year = new Date().getFullYear();
  expect(formatPeriod(`${year}-12-04`, `${year}-12-30`)).toMatch(/^Dec 4\s–\s30$/);
  expect(formatPeriod('2020-12-30', '2021-01-02')).toMatch(/^Dec 30, 2020\s–\sJan 2, 2021$/);
});

test.each([
  [59, 'just now'],
  [60, '1m ago'],
  [3 * 3600 + 5, '3h ago'],
  [13.9 * 86_400, '13d ago'],
  [61 * 86_400, '2mo ago'],
  [400 * 86_400, '1y ago'],
  [-61 * 86_400, 'in 2mo'],
  [-6.9 * 86_400, 'in 7d'],
])('%d seconds ago is "%s"', (seconds, told) => {
  const now = Date.parse('2026-05-10T12:00:00Z');
  expect(formatRelativeTime(now - seconds * 1000, now)).toBe(told);
});
