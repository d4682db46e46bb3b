import { expect, test } from 'vitest';
import { addDays, daysBetween, isoDaysAgo } from './days.ts';

test('days cross months and leap days', () => {
  expect(addDays('2024-02-28', 2)).toBe('2024-03-01');
  expect(isoDaysAgo(1, Date.parse('2026-01-01T00:30:00Z'))).toBe('2025-12-31');
  expect(daysBetween('2025-12-30', '2026-01-02')).toHaveLength(4);
  expect(daysBetween('2026-01-02', '2026-01-01')).toEqual([]);
});
