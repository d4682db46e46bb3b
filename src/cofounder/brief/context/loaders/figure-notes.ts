/** What the model must know of a store's figures before it judges them. */

import { capitalized } from '#common/capitalized.ts';
import type { BriefAlert } from '#common/daily-report-schemas.ts';
import { isoDay } from '#common/days.ts';
import { DAY_MS } from '#common/times.ts';
import { isFault } from './sync-trouble.ts';

/** The stores publish a day within three. */
const STALE_AFTER_DAYS = 4;

/** A sync that fails is to blame as soon as a day may be missing. */
const FAULT_AFTER_DAYS = 2;

const DAY_IN_WORDS = { month: 'long', day: 'numeric', timeZone: 'UTC' } as const;

const NO_NEWER_DAYS = 'the sync has not added newer days';

/** What was news when the figures stopped says nothing of today. */
export const haveStopped = (newestDay: string): boolean =>
  staleSince(newestDay, new Date()) !== null;

/** Null while the newest day is as new as it can be. */
function staleSince(
  freshThrough: string | null,
  now: Date,
  afterDays = STALE_AFTER_DAYS,
): { day: string; age: number } | null {
  const day = freshThrough?.slice(0, 10) ?? '';
  const today = Date.parse(isoDay(now));
  const age = Math.round((today - Date.parse(day)) / DAY_MS);
  // False for what is no date, too.
  return age >= afterDays ? { day, age } : null;
}

export function staleDataGapReason(
  freshThrough: string | null,
  now: Date,
  cause = NO_NEWER_DAYS,
): string | null {
  const stale = staleSince(freshThrough, now);
  if (!stale) return null;
  const { day, age } = stale;
  return `STALE — newest data is ${day} (${age} days old); ${cause}. Every "7d"/"30d" figure in this block ends on ${day}, not today: write "through ${day}" once, never call the missing days a drop, and do not judge goal pace from it`;
}

/** The same for the owner, who reads it whatever the model writes. */
export function staleFiguresNote(
  sources: string,
  freshThrough: string | null,
  now: Date,
  cause?: string,
): BriefAlert | null {
  const stale = staleSince(freshThrough, now, isFault(cause) ? FAULT_AFTER_DAYS : undefined);
  if (!stale) return null;
  const day = new Date(stale.day).toLocaleDateString('en-US', DAY_IN_WORDS);
  // A service's own words may end with a full stop.
  const detail = `${capitalized(cause ?? NO_NEWER_DAYS).replace(/\.+$/, '')}.`;
  return { title: `The ${sources} figures end on ${day}`, detail };
}
