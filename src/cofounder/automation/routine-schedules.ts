/** When routines run: again and again on the clocks of the owner's time zone, or once. */

import type { Routine } from '#common/api/routines.ts';
import { type Cron, parseCron } from '#common/cron.ts';
import { isTimeZone, localClock } from '#common/time-zones.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '#common/times.ts';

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

/** Time zones differ by whole quarters of an hour. */
const BLOCK_MINUTES = 15;
const BLOCK_MS = BLOCK_MINUTES * MINUTE_MS;

const HORIZON_DAYS = 400;
const MAX_ONCE_AHEAD_DAYS = 180;
const LOCAL_TIME_AHEAD_DAYS = 370;

/** Enough to see how often a schedule comes at its busiest. */
const COMPARED_GAPS = 6;

const fieldsOf = (cron: string) => cron.trim().split(/\s+/);

/** With days of both kinds named, either will do; the first of the month and every Monday. */
function firesOn(cron: Cron, hasEitherDay: boolean, clock: Date): boolean {
  const isDay = cron.day.has(clock.getUTCDate());
  const isWeekday = cron.weekday.has(clock.getUTCDay());
  const isItsDay = hasEitherDay ? isDay || isWeekday : isDay && isWeekday;
  return isItsDay && cron.month.has(clock.getUTCMonth() + 1);
}

/**
 * The first one after that moment. It walks through real time: what the clocks skip in spring doesn't
 * happen that day, and what they show twice in autumn happens twice.
 */
function nextCronOccurrence(
  text: string,
  timezone: string,
  after: Date,
  horizonDays = HORIZON_DAYS,
): Date | null {
  const cron = parseCron(text);
  if (!cron || !isTimeZone(timezone)) return null;
  const [, , days = '', , weekdays = ''] = fieldsOf(text);
  const hasEitherDay = !days.startsWith('*') && !weekdays.startsWith('*');
  const minutes = [...cron.minute].sort((a, b) => a - b);
  const horizon = after.getTime() + horizonDays * DAY_MS;
  let block = Math.floor(after.getTime() / BLOCK_MS) * BLOCK_MS;
  while (block <= horizon) {
    const clock = localClock(new Date(block), timezone);
    const [hour, start] = [clock.getUTCHours(), clock.getUTCMinutes()];
    if (!firesOn(cron, hasEitherDay, clock)) {
      // Most of the day at once, but not past its end, also when the clocks are put forward.
      block += Math.max((21 - hour) * HOUR_MS, BLOCK_MS);
      continue;
    }
    const at = minutes
      .filter((minute) => minute >= start && minute < start + BLOCK_MINUTES)
      .map((minute) => block + (minute - start) * MINUTE_MS)
      .find((time) => time > after.getTime());
    if (at !== undefined && cron.hour.has(hour)) return new Date(at);
    block += BLOCK_MS;
  }
  return null;
}

/** Null for what happens only once within the horizon. */
function minCronIntervalMinutes(cron: string, timezone: string, from: Date): number | null {
  let shortest: number | null = null;
  let previous = nextCronOccurrence(cron, timezone, from);
  for (let gap = 0; previous && gap < COMPARED_GAPS; gap += 1) {
    const next = nextCronOccurrence(cron, timezone, previous);
    if (!next) break;
    const minutes = (next.getTime() - previous.getTime()) / MINUTE_MS;
    shortest = Math.min(shortest ?? minutes, minutes);
    previous = next;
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
  const found = /^(\d{4})-(\d{2})-(\d{2})[T ](\d{2}):(\d{2})/.exec(written);
  if (!found) return null;
  const [, year, month, day, hour, minute] = found;
  const cron = `${minute} ${hour} ${day} ${month} *`;
  const justBefore = new Date(now.getTime() - MINUTE_MS);
  const time = nextCronOccurrence(cron, timezone, justBefore, LOCAL_TIME_AHEAD_DAYS);
  return time && localClock(time, timezone).getUTCFullYear() === Number(year) ? time : null;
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
  const first = nextCronOccurrence(cron, timezone, now);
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
  return scheduleCron ? nextCronOccurrence(scheduleCron, timezone, after) : null;
}

const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];

const DAY_GROUPS: Readonly<Record<string, string>> = { '1,2,3,4,5': 'Weekdays', '0,6': 'Weekends' };

const twoDigits = (value: number) => String(value).padStart(2, '0');

const onlyOne = (values: ReadonlySet<number>) => (values.size === 1 ? ([...values][0] ?? 0) : null);

/** In words where there are any, else as it is. */
function describeCron(text: string): string {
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
