/** Failures of the video studio: a code, a sentence for the user and the status of the reply. */

import { DISK_FULL, tellsOfFullDisk } from '#common/error-message.ts';

/** Raised wherever a request of the studio is refused. */
export class MediaJobError extends Error {
  override readonly name = 'MediaJobError';
  readonly code: string;
  readonly status: number;

  constructor(message: string, code: string, status = 400) {
    super(message);
    this.code = code;
    this.status = status;
  }
}

/** What the local engine answers with when a request fails. */
export class LocalUgcError extends Error {
  override readonly name = 'LocalUgcError';
  readonly code: string;
  readonly status: number;

  constructor(message: string, code: string, status: number) {
    super(message);
    this.code = code;
    this.status = status;
  }
}

export const badRequest = (message: string, code = 'INVALID_REQUEST') =>
  new LocalUgcError(message, code, 400);

export const notFound = (message: string, code: string) => new LocalUgcError(message, code, 404);

/** The next start makes a missing table anew, and sets a damaged database aside. */
const UNREADABLE =
  "The studio's data on this computer couldn't be read or saved. Try again, and restart Orvanta if that doesn't help.";

export function asLocalError(error: unknown): LocalUgcError {
  if (error instanceof LocalUgcError) return error;
  const { code, status, message } = Object(error) as Record<string, unknown>;
  const said = typeof message === 'string' ? message : String(error);
  const sentence = tellsOfFullDisk(said)
    ? DISK_FULL
    : code === 'ERR_SQLITE_ERROR'
      ? UNREADABLE
      : said;
  return typeof code === 'string' && typeof status === 'number'
    ? new LocalUgcError(sentence || 'Request failed', code, status)
    : new LocalUgcError(sentence, 'LOCAL_ERROR', 500);
}
