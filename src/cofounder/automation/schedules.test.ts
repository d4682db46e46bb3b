import { expect, test } from 'vitest';
import { parseCron } from '#common/cron.ts';
import { computeDailyDeliveryPlan } from './digests.ts';
import {
  cronFiresToday,
  missedScheduleToday,
  nextCronOccurrence,
  shouldCronRunNow,
} from './schedules.ts';

const TOKYO = 'Asia/Tokyo';
/** On the clocks of Tokyo; 1 June 2026 is a Monday. */
const at = (clock: string) => new Date(`2026-${clock}:00+09:00`);
const every = (...crons: string[]) => ({ crons, timeZone: TOKYO });

test.each([
  ['0 9 * * *', '06-01T09:00', true],
  ['0 9 * * *', '06-01T09:05', true],
  ['0 9 * * *', '06-01T09:06', false],
  ['0 9 * * *', '06-01T10:02', false],
  ['30 8 * * 1-5', '06-01T08:30', true],
  ['30 8 * * 1-5', '06-01T08:31', false],
  ['0 9 * * 1-5', '06-06T09:00', false],
  ['0 9 * * mon,WED', '06-03T09:00', true],
  ['0 9 * * 7', '06-07T09:00', true],
  ['0 9 1 * 1', '06-01T09:00', true],
  ['0 9 1 * 1', '06-08T09:00', true],
  ['0 9 15 * 1-5', '06-02T09:00', true],
  ['0 9 15 * 1-5', '06-06T09:00', false],
  ['0 9 1 jul 3', '07-01T09:00', true],
  ['0 8,18 * * *', '06-01T18:00', true],
  ['*/20 9-10 * * *', '06-01T10:40', true],
  ['0 9 * *', '06-01T09:00', false],
  ['0 9 * * * *', '06-01T09:00', false],
  ['0 9 * * 5-1', '06-05T09:00', false],
  ['0 24 * * *', '06-01T00:00', false],
])('"%s" fires at %s: %s', (cron, clock, fires) => {
  expect(shouldCronRunNow(every(cron), at(clock))).toBe(fires);
});

test('what was missed counts on its own day, within the window', () => {
  const window = { windowHours: 3, minLagMinutes: 10 };
  const isMissed = (cron: string, clock: string) =>
    missedScheduleToday(every(cron), at(clock), window);
  expect(isMissed('0 9 * * *', '06-01T09:09')).toBe(false);
  expect(isMissed('0 9 * * *', '06-01T09:10')).toBe(true);
  expect(isMissed('0 9 * * *', '06-01T12:00')).toBe(true);
  expect(isMissed('0 9 * * *', '06-01T12:01')).toBe(false);
  expect(isMissed('30 23 * * *', '06-02T00:10')).toBe(false);
});

test('the next one comes on the owner’s own clocks', () => {
  const next = (clock: string, options = {}) =>
    nextCronOccurrence(every('0 9 * * *'), at(clock), options);
  expect(next('06-01T08:59')).toBe('2026-06-01T09:00');
  expect(next('06-01T09:00')).toBe('2026-06-02T09:00');
  expect(next('06-01T07:00', { skipToday: true })).toBe('2026-06-02T09:00');
  expect(nextCronOccurrence(every('0 9 1 1 *'), at('06-01T09:00'))).toBeNull();
  expect(nextCronOccurrence({ crons: ['0 8 * * *'], timeZone: 'Mars' }, at('06-01T09:00'))).toBe(
    '2026-06-01T08:00',
  );
  // Still Sunday in UTC.
  expect(cronFiresToday(every('0 8 * * 1'), at('06-01T05:00'))).toBe(true);
});

test('a schedule is read into the values of its fields', () => {
  expect(parseCron(' 5,10  9 * * SUN ')).toMatchObject({
    minute: new Set([5, 10]),
    hour: new Set([9]),
    weekday: new Set([0]),
  });
});

test('a digest is for many apps', () => {
  const plan = computeDailyDeliveryPlan([...'abcdefg'], {
    individualEmail: new Set(['b']),
    individualTelegram: new Set(['a', 'b']),
  });
  expect(plan).toEqual({
    email: [...'acdefg'],
    telegram: [],
    slack: [...'abcdefg'],
    phone: [...'abcdefg'],
  });
});
