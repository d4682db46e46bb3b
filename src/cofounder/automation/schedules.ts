/** When an owner's schedules fire, on the clocks of their own time zone. */

import { type Cron, parseCron } from '#common/cron.ts';
import { localClock } from '#common/time-zones.ts';
import { MINUTE_MS } from '#common/times.ts';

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

const parsed = ({ crons }: Schedules): Cron[] => crons.flatMap((cron) => parseCron(cron) ?? []);

/** `clock` shows the owner's time in its UTC parts. Both kinds of days must fit. */
const firesOn = (cron: Cron, clock: Date): boolean =>
  cron.month.has(clock.getUTCMonth() + 1) &&
  cron.day.has(clock.getUTCDate()) &&
  cron.weekday.has(clock.getUTCDay());

const firesAt = (cron: Cron, clock: Date): boolean =>
  cron.minute.has(clock.getUTCMinutes()) &&
  cron.hour.has(clock.getUTCHours()) &&
  firesOn(cron, clock);

const isOnTheHour = ({ minute }: Cron): boolean => minute.size === 1 && minute.has(0);

export function shouldCronRunNow(schedules: Schedules, now: Date): boolean {
  const clock = localClock(now, schedules.timeZone);
  const late = clock.getUTCMinutes();
  const hour = new Date(clock.getTime() - late * MINUTE_MS);
  return parsed(schedules).some(
    (cron) =>
      firesAt(cron, clock) || (late <= GRACE_MINUTES && isOnTheHour(cron) && firesAt(cron, hour)),
  );
}

/** Earlier today; what was missed yesterday stays missed. */
export function missedScheduleToday(
  schedules: Schedules,
  now: Date,
  { windowHours, minLagMinutes }: CatchUpWindow = CATCH_UP,
): boolean {
  const clock = localClock(now, schedules.timeZone);
  const crons = parsed(schedules);
  for (let minutes = minLagMinutes; minutes <= windowHours * 60; minutes += 1) {
    const earlier = new Date(clock.getTime() - minutes * MINUTE_MS);
    if (earlier.getUTCDate() !== clock.getUTCDate()) return false;
    if (crons.some((cron) => firesAt(cron, earlier))) return true;
  }
  return false;
}

export function cronFiresToday(schedules: Schedules, now: Date): boolean {
  const clock = localClock(now, schedules.timeZone);
  return parsed(schedules).some((cron) => firesOn(cron, clock));
}

/** What the owner's clocks will show then, such as "2026-06-01T08:00"; null when nothing fires soon. */
export function nextCronOccurrence(
  schedules: Schedules,
  now: Date,
  { skipToday = false } = {},
): string | null {
  const clock = localClock(now, schedules.timeZone);
  const crons = parsed(schedules);
  for (let minutes = 1; minutes <= DAYS_AHEAD * 1440; minutes += 1) {
    const later = new Date(clock.getTime() + minutes * MINUTE_MS);
    if (skipToday && later.getUTCDate() === clock.getUTCDate()) continue;
    if (crons.some((cron) => firesAt(cron, later))) return later.toISOString().slice(0, 16);
  }
  return null;
}
