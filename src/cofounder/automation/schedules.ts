/** Whether an owner's schedules are due, on the clocks of their own time zone. */

import { next } from '#common/cron.ts';
import { localClock, localDay } from '#common/time-zones.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '#common/times.ts';

export type Schedules = { crons: readonly string[]; timeZone: string };

export type CatchUpWindow = {
  /** How far back a missed schedule counts. */
  windowHours: number;
  /** How long after its minute at the earliest. */
  minLagMinutes: number;
};

/** So long after a full hour its schedules still fire: whoever asks doesn't ask every minute. */
const GRACE_MINUTES = 5;

const CATCH_UP: CatchUpWindow = { windowHours: 6, minLagMinutes: 15 };

const DAYS_AHEAD = 8;

/** No day is longer, also where the clocks are put back. */
const LONGEST_DAY_MS = 25 * HOUR_MS;

const startOfMinute = (now: Date): number => Math.floor(now.getTime() / MINUTE_MS) * MINUTE_MS;

const isOnTheHour = (cron: string): boolean => /^\s*0\s/.test(cron);

export function shouldCronRunNow({ crons, timeZone }: Schedules, now: Date): boolean {
  const minute = startOfMinute(now);
  const late = localClock(now, timeZone).getUTCMinutes();
  const firesAt = (time: number) => (cron: string) =>
    next(cron, timeZone, new Date(time - 1))?.getTime() === time;
  return (
    crons.some(firesAt(minute)) ||
    (late <= GRACE_MINUTES && crons.filter(isOnTheHour).some(firesAt(minute - late * MINUTE_MS)))
  );
}

/** On the owner's day, past and to come. */
function* firingsToday({ crons, timeZone }: Schedules, now: Date): Generator<number> {
  const today = localDay(now, timeZone);
  for (const cron of crons) {
    let time = next(cron, timeZone, new Date(now.getTime() - LONGEST_DAY_MS));
    for (; time && localDay(time, timeZone) <= today; time = next(cron, timeZone, time)) {
      if (localDay(time, timeZone) === today) yield time.getTime();
    }
  }
}

/** Earlier today; what was missed yesterday stays missed. */
export const missedScheduleToday = (
  schedules: Schedules,
  now: Date,
  window: CatchUpWindow = CATCH_UP,
): boolean => lastMissedToday(schedules, now, window) !== null;

/** When the newest of them was due. */
export function lastMissedToday(
  schedules: Schedules,
  now: Date,
  { windowHours, minLagMinutes }: CatchUpWindow = CATCH_UP,
): Date | null {
  const minute = startOfMinute(now);
  const missed = firingsToday(schedules, now).filter(
    (time) => time >= minute - windowHours * HOUR_MS && time <= minute - minLagMinutes * MINUTE_MS,
  );
  const last = Math.max(...missed);
  return Number.isFinite(last) ? new Date(last) : null;
}

export const cronFiresToday = (schedules: Schedules, now: Date): boolean =>
  !firingsToday(schedules, now).next().done;

/** What the owner's clocks will show then, such as "2026-06-01T08:00"; null when nothing fires soon. */
export function nextCronOccurrence(
  { crons, timeZone }: Schedules,
  now: Date,
  { skipToday = false } = {},
): string | null {
  const today = localDay(now, timeZone);
  const firstOf = (cron: string) => {
    let time = next(cron, timeZone, now);
    while (skipToday && time && localDay(time, timeZone) === today) {
      time = next(cron, timeZone, time);
    }
    return time?.getTime() ?? Number.POSITIVE_INFINITY;
  };
  const first = Math.min(...crons.map(firstOf));
  if (first > now.getTime() + DAYS_AHEAD * DAY_MS) return null;
  return localClock(new Date(first), timeZone).toISOString().slice(0, 16);
}
