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

/**
 * Whether another try may help. Whoever asks again for something wrong or missing gets the same refusal,
 * only later, and what doesn't start on this machine would be waited for in vain each time.
 */
export function mayPass(error: unknown): boolean {
  if (!(error instanceof ApiError)) return true;
  return error.status >= 500 && error.status !== NOT_IMPLEMENTED && !isWorkerDown(error);
}
