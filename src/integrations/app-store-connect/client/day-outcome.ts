/** What became of a day that a sync asked Apple for. */

import { isoDaysAgo } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import { AppStoreConnectError } from './error.ts';

export type AscDayOutcome = { date: string } & (
  | { status: 'ok' | 'empty' }
  /** Apple hasn't published the report yet, or withholds it for a moment. */
  | { status: 'pending' }
  | { status: 'error'; error: unknown }
);

/** A report that is missing for so long isn't late: there was nothing to tell. */
const RECENT_PENDING_DAYS = 2;

const NOT_YET = /not available yet|report is not available|available by 5 am/i;

const NO_REPORT = /404|no sales|no data|not found|there are no reports/i;

const isMissingReport = (error: unknown): boolean =>
  error instanceof AppStoreConnectError &&
  (error.statusCode === 404 || NO_REPORT.test(error.message));

export function outcomeOfFailure(date: string, error: unknown): AscDayOutcome {
  if (NOT_YET.test(errorMessage(error))) return { date, status: 'pending' };
  if (!isMissingReport(error)) return { date, status: 'error', error };
  return { date, status: date >= isoDaysAgo(RECENT_PENDING_DAYS) ? 'pending' : 'empty' };
}
