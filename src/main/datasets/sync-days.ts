/** The days that a sync covers. */

import { daysBetween, isoDaysAgo } from '#common/days.ts';

const MAX_DAYS = 365;

type SyncDays = { days: number; from: string; to: string; dates: string[] };

/** Ends yesterday: the stores have no reports of today. */
export function syncDays(asked: number | undefined, otherwise: number): SyncDays {
  const days = clampDays(asked, otherwise);
  const from = isoDaysAgo(days);
  const to = isoDaysAgo(1);
  return { days, from, to, dates: daysBetween(from, to) };
}

export function clampDays(asked: number | undefined, otherwise: number): number {
  return Math.min(Math.max(Math.trunc(asked ?? otherwise) || 1, 1), MAX_DAYS);
}
