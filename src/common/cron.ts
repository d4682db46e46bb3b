/** Schedules as texts of five fields: minute, hour, day of the month, month, day of the week. */

import { Cron, CronPattern } from 'croner';
import { knownTimeZone } from './time-zones.ts';

/** The values that each field allows; Sunday is 0. */
type CronFields = Readonly<
  Record<'minute' | 'hour' | 'day' | 'month' | 'weekday', ReadonlySet<number>>
>;

const FIVE_FIELDS = { mode: '5-part' } as const;

/** Null for a text that is no schedule, which then never fires. */
export function parseCron(text: string): CronFields | null {
  try {
    const { minute, hour, day, month, dayOfWeek } = new CronPattern(text, undefined, FIVE_FIELDS);
    return {
      minute: allowed(minute),
      hour: allowed(hour),
      day: allowed(day, 1),
      month: allowed(month, 1),
      weekday: allowed(dayOfWeek),
    };
  } catch {
    return null;
  }
}

const allowed = (marks: readonly number[], first = 0) =>
  new Set(marks.flatMap((mark, place) => (mark ? place + first : [])));

/**
 * When a schedule fires first after that moment, on the clocks of the time zone; null for never. With days
 * of both kinds named either will do. An hour that the clocks skip is made up for at its end, and one that
 * they show twice counts once.
 */
export function next(cron: string, zone: string, after: Date): Date | null {
  if (!parseCron(cron)) return null;
  return new Cron(cron, { ...FIVE_FIELDS, timezone: knownTimeZone(zone) }).nextRun(after);
}
