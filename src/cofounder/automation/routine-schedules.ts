/** When routines run: again and again on the clocks of the owner's time zone, or once. */

import type { Routine } from '#common/api/routines.ts';
import { next, parseCron } from '#common/cron.ts';
import { isTimeZone, localClock } from '#common/time-zones.ts';
import { DAY_MS, MINUTE_MS } from '#common/times.ts';

export type RoutineSchedule =
  | { kind: 'cron'; cron: string; timezone: string }
  | { kind: 'once'; runAt: string; timezone: string };

/** Its message is for whoever wrote the routine: the owner or the agent. */
export class RoutineValidationError extends Error {
  override readonly name = 'RoutineValidationError';
  /** How the API answers it. */
  readonly status = 400;
  readonly code = 'INVALID_PARAM';
}

export const MIN_ROUTINE_INTERVAL_MINUTES = 60;

const MAX_ONCE_AHEAD_DAYS = 180;

/** Enough to see how often a schedule comes at its busiest. */
const COMPARED_GAPS = 6;

const fieldsOf = (cron: string) => cron.trim().split(/\s+/);

/** Null for what never happens again. */
function minCronIntervalMinutes(cron: string, timezone: string, from: Date): number | null {
  let shortest: number | null = null;
  let previous = next(cron, timezone, from);
  for (let gap = 0; previous && gap < COMPARED_GAPS; gap += 1) {
    const following = next(cron, timezone, previous);
    if (!following) break;
    const minutes = (following.getTime() - previous.getTime()) / MINUTE_MS;
    shortest = Math.min(shortest ?? minutes, minutes);
    previous = following;
  }
  return shortest;
}

/**
 * What `YYYY-MM-DDTHH:mm` on the clocks there means; null for what lies in the past or what the clocks
 * never show. A text that names its offset needs no time zone and may lie anywhere.
 */
export function localDateTimeToUtc(text: string, timezone: string, now: Date): Date | null {
  const written = text.trim();
  if (/(?:z|[+-]\d{2}:?\d{2})$/i.test(written)) {
    const time = new Date(written);
    return Number.isNaN(time.getTime()) ? null : time;
  }
  const [, day = '', time = ''] = /^(\d{4}-\d{2}-\d{2})[T ](\d{2}:\d{2})/.exec(written) ?? [];
  const [, monthNumber, dayNumber] = day.split('-');
  const [hour, minute] = time.split(':');
  const cron = `${minute} ${hour} ${dayNumber} ${monthNumber} *`;
  const found = next(cron, timezone, new Date(now.getTime() - MINUTE_MS));
  return found && formatLocalDateTime(found, timezone) === `${day} ${time}` ? found : null;
}

/** The first run. */
export function validateRoutineSchedule(schedule: RoutineSchedule, now: Date): Date {
  const { timezone } = schedule;
  if (!isTimeZone(timezone)) {
    throw new RoutineValidationError(
      `Unknown timezone "${timezone}". Use an IANA name like Europe/Berlin.`,
    );
  }
  return schedule.kind === 'once'
    ? validTime(schedule.runAt, now)
    : firstOccurrence(schedule.cron, timezone, now);
}

function validTime(runAt: string, now: Date): Date {
  const time = new Date(runAt);
  const aheadMs = time.getTime() - now.getTime();
  if (Number.isNaN(aheadMs)) throw new RoutineValidationError('runAt must be an ISO date-time.');
  if (aheadMs <= MINUTE_MS) throw new RoutineValidationError('runAt must be in the future.');
  if (aheadMs > MAX_ONCE_AHEAD_DAYS * DAY_MS) {
    throw new RoutineValidationError(`runAt can be at most ${MAX_ONCE_AHEAD_DAYS} days ahead.`);
  }
  return time;
}

function firstOccurrence(cron: string, timezone: string, now: Date): Date {
  if (!parseCron(cron)) {
    throw new RoutineValidationError(
      `"${cron}" is not a valid 5-field cron (minute hour day-of-month month day-of-week), e.g. "0 9 * * 1" for Mondays at 09:00.`,
    );
  }
  const first = next(cron, timezone, now);
  if (!first) throw new RoutineValidationError(`"${cron}" never fires.`);
  const interval = minCronIntervalMinutes(cron, timezone, now);
  if (interval !== null && interval < MIN_ROUTINE_INTERVAL_MINUTES) {
    throw new RoutineValidationError('Routines can run at most once an hour.');
  }
  return first;
}

type Scheduled = Pick<Routine, 'scheduleKind' | 'scheduleCron' | 'runAt' | 'timezone'>;

/** Null when nothing is left to run. */
export function computeNextRunAt(routine: Scheduled, after: Date): Date | null {
  const { scheduleKind, scheduleCron, runAt, timezone } = routine;
  if (scheduleKind === 'once') return runAt && new Date(runAt) > after ? new Date(runAt) : null;
  return scheduleCron ? next(scheduleCron, timezone, after) : null;
}

const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];

const DAY_GROUPS: Readonly<Record<string, string>> = { '1,2,3,4,5': 'Weekdays', '0,6': 'Weekends' };

const twoDigits = (value: number) => String(value).padStart(2, '0');

const onlyOne = (values: ReadonlySet<number>) => (values.size === 1 ? ([...values][0] ?? 0) : null);

/** In words where there are any, else as it is. */
export function describeCron(text: string): string {
  const cron = parseCron(text);
  const [, hours = '', days, months, weekdays] = fieldsOf(text);
  const minute = cron && onlyOne(cron.minute);
  if (!cron || minute === null || months !== '*') return text;
  if (days === '*' && weekdays === '*') {
    if (hours === '*') return minute === 0 ? 'Every hour' : `Every hour at :${twoDigits(minute)}`;
    const step = /^\*\/(\d+)$/.exec(hours)?.[1];
    if (step) return `Every ${step} hours`;
  }
  const hour = onlyOne(cron.hour);
  if (hour === null) return text;
  const time = `${twoDigits(hour)}:${twoDigits(minute)}`;
  if (days === '*' && weekdays === '*') return `Every day at ${time}`;
  if (days === '*') {
    const named = [...cron.weekday].sort((a, b) => a - b);
    const each = named.map((weekday) => `${WEEKDAYS[weekday]}s`).join(', ');
    return `${DAY_GROUPS[named.join()] ?? each} at ${time}`;
  }
  const day = onlyOne(cron.day);
  return weekdays === '*' && day !== null ? `Day ${day} of every month at ${time}` : text;
}

export function describeRoutineSchedule(routine: Scheduled): string {
  const { scheduleKind, scheduleCron, runAt, timezone } = routine;
  if (scheduleKind === 'cron') return `${describeCron(scheduleCron ?? '')} (${timezone})`;
  return runAt ? `once, ${runAt.slice(0, 16).replace('T', ' ')} UTC` : 'once';
}

/** As `YYYY-MM-DD HH:mm`. */
export function formatLocalDateTime(time: Date | string, timezone: string): string {
  return localClock(new Date(time), timezone).toISOString().slice(0, 16).replace('T', ' ');
}
