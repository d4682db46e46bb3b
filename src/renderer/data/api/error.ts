import { fieldsOf } from '#common/loose-values.ts';

/** A refusal in the API's own words. Any other error means that no answer came. */
export class ApiError extends Error {
  override readonly name = 'ApiError';
  readonly status: number;
  readonly code: string;
  readonly details: unknown;

  constructor(message: string, status: number, code = 'UNKNOWN', details?: unknown) {
    super(message);
    this.status = status;
    this.code = code;
    this.details = details;
  }
}

export const isRefusal = (error: unknown, code: string): error is ApiError =>
  error instanceof ApiError && error.code === code;

/** The co-founder is set to run on this machine, and doesn't start or was stopped. */
export const isWorkerDown = (error: unknown): boolean =>
  isRefusal(error, 'LOCAL_COFOUNDER_UNAVAILABLE');

const NOT_IMPLEMENTED = 501;

/** A database on this machine has waited its turn already, and what doesn't start there is waited for in vain. */
const TOLD_AT_ONCE: readonly unknown[] = [
  'LOCAL_ERROR',
  'LOCAL_COFOUNDER_UNAVAILABLE',
  // The owner's analytics server, which was waited for already.
  'UNREACHABLE',
  // So was the hosted service.
  'TIMEOUT',
];

/**
 * Whether another try may help. Whoever asks again for something wrong or missing gets the same refusal,
 * only later.
 */
export function mayPass(error: unknown): boolean {
  if (TOLD_AT_ONCE.includes(fieldsOf(error).code)) return false;
  return !(error instanceof ApiError) || (error.status >= 500 && error.status !== NOT_IMPLEMENTED);
}
