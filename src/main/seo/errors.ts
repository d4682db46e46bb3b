/** What a request can be refused with, and how failures are told. */

import { errorMessage } from '#common/error-message.ts';

export class LocalSeoError extends Error {
  readonly code: string;
  readonly status: number;

  constructor(code: string, message: string, status: number) {
    super(message);
    this.name = 'LocalSeoError';
    this.code = code;
    this.status = status;
  }
}

export const notFound = (message = 'That does not exist here.') =>
  new LocalSeoError('NOT_FOUND', message, 404);

export const badRequest = (message: string) => new LocalSeoError('BAD_REQUEST', message, 400);

const SQLITE_FULL = 13;

/** What the database says of itself is for the log. Null for other failures. */
function storeFailure(error: unknown): string | null {
  const { code, errcode } = Object(error) as { code?: unknown; errcode?: unknown };
  if (code !== 'ERR_SQLITE_ERROR') return null;
  return errcode === SQLITE_FULL
    ? 'The disk is full. Make room on it, then try again.'
    : "The SEO data on this computer couldn't be read or saved. Try again, and restart Orvanta if that doesn't help.";
}

/** Why something failed, as its owner reads it. */
export const reasonOf = (error: unknown): string => storeFailure(error) ?? errorMessage(error);
