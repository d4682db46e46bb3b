import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { formatDateTime, formatRelativeTime } from './review-controls.tsx';

const MINUTE = 60;
const DAY = 24 * 60 * MINUTE;

beforeEach(() => void vi.useFakeTimers({ now: Date.parse('2026-06-01T12:00:00Z') }));
afterEach(() => void vi.useRealTimers());

test.each([
  [-2 * 60 * MINUTE, 'just now'],
  [59, 'just now'],
  [60, '1m ago'],
  [60 * MINUTE - 1, '59m ago'],
  [DAY - 1, '23h ago'],
  [30 * DAY - 1, '29d ago'],
  [30 * DAY, '1mo ago'],
  [359 * DAY, '11mo ago'],
  [360 * DAY, '1y ago'],
  [720 * DAY, '2y ago'],
])('%i seconds ago is "%s"', (seconds, text) => {
  expect(formatRelativeTime(new Date(Date.now() - seconds * 1000).toISOString())).toBe(text);
});

test.each([null, '', 'yesterday'])('%j is no time', (time) => {
  expect([formatRelativeTime(time), formatDateTime(time)]).toEqual(['—', '—']);
});
