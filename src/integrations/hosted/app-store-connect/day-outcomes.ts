/** What became of each day that a sync asked Apple for, and what follows from that for the whole. */

import { errorMessage } from '#common/error-message.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { isPassingFailure } from '#common/service-error.ts';
import { sanitizeUserFacingError } from '#common/user-facing-error.ts';
import {
  type AscDayOutcome,
  outcomeOfFailure,
} from '../../app-store-connect/client/day-outcome.ts';
import { isAscVendorNumberError } from '../../app-store-connect/client/sync-errors.ts';

/** A vendor without subscriptions has no such reports. */
export function outcomeOfSubscriptionFailure(date: string, error: unknown): AscDayOutcome {
  if (isAscVendorNumberError(errorMessage(error))) return { date, status: 'empty' };
  return outcomeOfFailure(date, error);
}

export const isSettled = ({ status }: AscDayOutcome) => status === 'ok' || status === 'empty';

/** The newest day before the first one that has to be asked for again. */
export function settledThrough(
  sales: readonly AscDayOutcome[],
  subscriptions: readonly AscDayOutcome[],
): string | null {
  const open = [...sales, ...subscriptions].filter((outcome) => !isSettled(outcome));
  const firstOpen = open.map(({ date }) => date).sort()[0] ?? '9999';
  return sales.findLast(({ date }) => date < firstOpen)?.date ?? null;
}

export type AscSyncTrouble = {
  message: string;
  /** Of the worst failure: one that won't pass counts more than many that will. */
  kind?: unknown;
  /** No day's sales came at all. */
  isTotal: boolean;
};

const FAILURES_NAMED = 3;
const MAX_REASON = 160;

/** Null when no day has failed. */
export function troubleOf(
  sales: readonly AscDayOutcome[],
  subscriptions: readonly AscDayOutcome[],
): AscSyncTrouble | null {
  const failures = [...sales, ...subscriptions].filter((outcome) => outcome.status === 'error');
  const [first] = failures;
  if (!first) return null;
  const worst = failures.find(({ error }) => !isPassingFailure(error)) ?? first;
  const isTotal = sales.every(({ status }) => status === 'error');
  const reasonOf = ({ error }: typeof first) =>
    sanitizeUserFacingError(errorMessage(error), MAX_REASON);
  const reasons = new Set(failures.map(reasonOf));
  const [reason = ''] = reasons;
  const days = new Set(failures.map(({ date }) => date)).size;
  const named = failures
    .slice(0, FAILURES_NAMED)
    .map((failure) => `${failure.date}: ${reasonOf(failure)}`);
  let message = `${days} day(s) failed. ${named.join(' | ')}`;
  if (reasons.size === 1 && isTotal) message = `Sales sync failed for all ${days} days: ${reason}`;
  if (reasons.size === 1 && isAscVendorNumberError(reason)) message = reason;
  return { message, kind: fieldsOf(worst.error).kind, isTotal };
}
