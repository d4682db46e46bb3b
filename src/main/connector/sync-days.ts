/** The days that a sync covers, and what it says of those that failed. */

import { daysBetween, isoDaysAgo } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';

const MAX_DAYS = 365;
const ERRORS_SHOWN = 3;

export type SyncDays = { days: number; from: string; to: string; dates: string[] };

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

/** Gathers what went wrong with single days, apps or packages; the sync itself goes on. */
export class SyncErrors {
  readonly sample: string[] = [];
  readonly failed = new Set<string>();

  add(item: string, error: unknown): void {
    this.failed.add(item);
    if (this.sample.length < ERRORS_SHOWN) this.sample.push(`${item}: ${errorMessage(error)}`);
  }
}
