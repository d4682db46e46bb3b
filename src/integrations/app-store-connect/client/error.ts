/** The one error that everything in this client raises. */
export class AppStoreConnectError extends Error {
  readonly statusCode: number;
  readonly code: string;
  /** How long the service asks to wait before the next request. */
  readonly retryAfterMs?: number;

  constructor(statusCode: number, code: string, message: string, retryAfterMs?: number) {
    super(message);
    this.name = 'AppStoreConnectError';
    this.statusCode = statusCode;
    this.code = code;
    if (retryAfterMs !== undefined) this.retryAfterMs = retryAfterMs;
  }
}
