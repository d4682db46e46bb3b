import { expect, test } from 'vitest';
import {
  parseNumber,
  pickCurrency,
  pickDateString,
  pickNumber,
  pickString,
} from './loose-values.ts';

test.each([
  [12.5, 12.5],
  [Number.NaN, null],
  ['$ 1,234.50', 1234.5],
  ['12 %', 12],
  ['', 0],
  ['abc', null],
  [{ amount: '20', currency: 'EUR' }, 20],
  [{ amount: null, value: { total: '7' } }, 7],
  [[5], null],
  [undefined, null],
])('%j reads as %j', (value, number) => {
  expect(parseNumber(value)).toBe(number);
});

test('records earlier in the list outrank keys earlier in the list', () => {
  const sources = [null, { STATUS: ' paused ' }, { campaignStatus: 'ENABLED' }];
  expect(pickString(sources, ['campaignStatus', 'status'])).toBe('paused');
});

test('lists and blanks are passed over, nested records are read by their name', () => {
  expect(pickString([{ a: ['x'], b: ' ', c: { displayName: { id: 7 } } }], ['a', 'b', 'c'])).toBe(
    '7',
  );
  expect(pickString([{ a: [] }], ['a'])).toBeUndefined();
});

test('money gives its amount and its currency, times give their day', () => {
  const row = {
    localSpend: { amount: '1,234.50', currency: 'EUR' },
    start: '2026-03-04T08:00:00Z',
  };
  expect(pickNumber([row], ['localspend'])).toBe(1234.5);
  expect(pickCurrency([{ spend: 3 }, row], ['localSpend', 'spend'])).toBe('EUR');
  expect(pickDateString([row], ['start'])).toBe('2026-03-04');
  expect(pickNumber([row], ['taps'])).toBe(0);
});
