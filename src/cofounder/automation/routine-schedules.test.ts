import { expect, test } from 'vitest';
import {
  computeNextRunAt,
  describeRoutineSchedule,
  localDateTimeToUtc,
  validateRoutineSchedule,
} from './routine-schedules.ts';

const timezone = 'Europe/Berlin';
/** A Monday, 14:00 in Berlin. */
const now = new Date('2026-06-01T12:00:00Z');
const inMs = (ms: number) => new Date(now.getTime() + ms).toISOString();
const once = (runAt: string) => ({ kind: 'once', runAt, timezone }) as const;
const cron = (text: string, zone = timezone) =>
  ({ kind: 'cron', cron: text, timezone: zone }) as const;

const outcome = (schedule: Parameters<typeof validateRoutineSchedule>[0]) => {
  try {
    return validateRoutineSchedule(schedule, now).toISOString();
  } catch (error) {
    return (error as Error).message;
  }
};

const INVALID = /not a valid 5-field cron/;

test.each([
  [cron('0 * * * *'), '2026-06-01T13:00:00.000Z'],
  [cron('0 9 * * mon-FRI'), '2026-06-02T07:00:00.000Z'],
  [cron('0 9 * * 7'), '2026-06-07T07:00:00.000Z'],
  [cron('0 9 15 * 5'), '2026-06-05T07:00:00.000Z'],
  [cron('0 9 15 * 1-5'), '2026-06-02T07:00:00.000Z'],
  [cron('0 9 * * mon-sun'), '2026-06-02T07:00:00.000Z'],
  [cron('45 9 1 jan *', 'Asia/Kathmandu'), '2027-01-01T04:00:00.000Z'],
  [cron('*/15 9 * * *'), 'Routines can run at most once an hour.'],
  [cron('0 9 31 2 *'), '"0 9 31 2 *" never fires.'],
  [cron('0 9 * *'), INVALID],
  [cron('0 9 * * * *'), INVALID],
  [cron('60 9 * * *'), INVALID],
  [cron('0 5-1 * * *'), INVALID],
  [cron('*/0 9 * * *'), INVALID],
  [cron('0 9,, * * *'), INVALID],
  [cron('0 9 * * monday'), INVALID],
  [cron('0 9 * janjan *'), INVALID],
  [cron('0 9 * * *', 'Mars'), 'Unknown timezone "Mars". Use an IANA name like Europe/Berlin.'],
  [once('soon'), 'runAt must be an ISO date-time.'],
  [once(inMs(60_000)), 'runAt must be in the future.'],
  [once(inMs(61_000)), inMs(61_000)],
  [once(inMs(181 * 86_400_000)), 'runAt can be at most 180 days ahead.'],
])('%j: %s', (schedule, expected) => {
  expect(outcome(schedule)).toEqual(
    typeof expected === 'string' ? expected : expect.stringMatching(expected),
  );
});

test('a routine follows the clocks of its time zone when they change', () => {
  const nights = (from: string) => {
    const routine = {
      scheduleKind: 'cron',
      scheduleCron: '30 2 * * *',
      runAt: null,
      timezone,
    } as const;
    const first = computeNextRunAt(routine, new Date(from));
    return [first, first && computeNextRunAt(routine, first)].map((time) => time?.toISOString());
  };
  // At 2:00 on 29 March it is 3:00, and at 3:00 on 25 October it is 2:00 again: each night has its run.
  expect(nights('2026-03-28T00:00:00Z')).toEqual([
    '2026-03-28T01:30:00.000Z',
    '2026-03-29T01:00:00.000Z',
  ]);
  expect(nights('2026-10-24T12:00:00Z')).toEqual([
    '2026-10-25T00:30:00.000Z',
    '2026-10-26T01:30:00.000Z',
  ]);
});

test.each([
  ['2026-07-01T09:00', '2026-07-01T07:00:00.000Z'],
  [' 2027-01-05 09:00:59', '2027-01-05T08:00:00.000Z'],
  ['2026-06-01T14:00', '2026-06-01T12:00:00.000Z'],
  ['2026-06-01T13:58', null],
  ['2027-02-30T09:00', null],
  ['2027-03-28T02:30', null],
  ['2026-01-01T09:00z', '2026-01-01T09:00:00.000Z'],
  ['2026-07-01T09:00+0500', '2026-07-01T04:00:00.000Z'],
  ['tomorrow', null],
])('"%s" in Berlin is %s', (text, time) => {
  expect(localDateTimeToUtc(text, timezone, now)?.toISOString() ?? null).toBe(time);
});

test.each([
  ['0 * * * *', 'Every hour'],
  ['30 * * * *', 'Every hour at :30'],
  ['0 */3 * * *', 'Every 3 hours'],
  ['0 9 * * *', 'Every day at 09:00'],
  ['0 9 * * 1-5', 'Weekdays at 09:00'],
  ['0 9 * * 6,7', 'Weekends at 09:00'],
  ['0 9 * * thu,1', 'Mondays, Thursdays at 09:00'],
  ['0 9 15 * *', 'Day 15 of every month at 09:00'],
  ['0 9 * 1 *', '0 9 * 1 *'],
  ['0 9,18 * * *', '0 9,18 * * *'],
  ['0 9 15 * 1', '0 9 15 * 1'],
])('"%s" reads "%s"', (scheduleCron, words) => {
  const routine = { scheduleKind: 'cron', scheduleCron, runAt: null, timezone } as const;
  expect(describeRoutineSchedule(routine)).toBe(`${words} (${timezone})`);
});
