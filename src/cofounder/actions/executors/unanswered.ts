/** Some services can't be asked later whether a request reached them. */

import { ServiceError } from '#common/service-error.ts';
import type { ActionExecutionResult } from '../executor-interface.ts';

/** For one request that makes something; longer than any of them should take. */
export const WRITE_TIMEOUT_MS = 30_000;

export const refusal = (
  error: string,
  errorKind?: 'config' | 'transient' | 'product',
): ActionExecutionResult & { success: false } => ({ success: false, error, errorKind });

/** What was refused is thrown on; what got no answer comes with a warning. */
export function unanswered(name: string, error: unknown): ActionExecutionResult {
  const kind = error instanceof ServiceError ? error.kind : 'unreachable';
  if (kind !== 'timeout' && (kind !== 'unreachable' || wasNeverSent(error))) throw error;
  return refusal(
    `${name}: no answer came. It may have arrived all the same, so look there before you approve it again.`,
    'transient',
  );
}

/** No connection came about. Its own error lies some causes deep. */
function wasNeverSent(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const { code } = error as NodeJS.ErrnoException;
  return (
    /^(?:ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH)$/.test(String(code)) ||
    wasNeverSent(error.cause)
  );
}
