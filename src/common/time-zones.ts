/** Days and names of the time zones that owners live in. */

import { addDays, type DayWindow } from './days.ts';

export function isTimeZone(name: string): boolean {
  try {
    new Intl.DateTimeFormat('en-US', { timeZone: name });
    return true;
  } catch {
    return false;
  }
}

/** The time zone's name, or "UTC" for one that nobody knows: not every stored time zone is one. */
export function knownTimeZone(timeZone: string | null | undefined): string {
  const name = timeZone?.trim() || 'UTC';
  return isTimeZone(name) ? name : 'UTC';
}

/** The day there, `YYYY-MM-DD`. */
export function localDay(time: Date, timeZone: string | null | undefined): string {
  // Sweden writes its dates in this form.
  return time.toLocaleDateString('sv-SE', { timeZone: knownTimeZone(timeZone) });
}

/** The last complete ones there: ad networks count the days of the account. */
export function lastDaysIn(timeZone: string | null | undefined, days: number): DayWindow {
  const today = localDay(new Date(), timeZone);
  return { from: addDays(today, -days), to: addDays(today, -1) };
}

/** Each takes long to make, and whoever looks for a day asks it thousands of times. */
const clocks = new Map<string, Intl.DateTimeFormat>();

function clockOf(timeZone: string): Intl.DateTimeFormat {
  const known = clocks.get(timeZone);
  if (known) return known;
  const name = knownTimeZone(timeZone);
  const clock = new Intl.DateTimeFormat('sv-SE', {
    timeZone: name,
    dateStyle: 'short',
    timeStyle: 'short',
  });
  clocks.set(name, clock);
  return clock;
}

/** What the clocks there show: a time whose parts in UTC are theirs, to the minute. */
export function localClock(time: Date, timeZone: string | null | undefined): Date {
  const shown = clockOf(timeZone?.trim() || 'UTC').format(time);
  return new Date(`${shown.replace(' ', 'T')}:00Z`);
}

/** Where this computer is. */
export const ownTimeZone = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC';

/** All that one can choose from; "UTC" isn't among the system's own. */
export const timeZoneNames = (): string[] => ['UTC', ...Intl.supportedValuesOf('timeZone')];
