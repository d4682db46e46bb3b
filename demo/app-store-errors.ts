/** How App Store Connect says no. */

import { randomUUID } from 'node:crypto';
import type { Context } from 'hono';

const ERRORS: Record<number, { code: string; title: string; detail: string }> = {
  400: {
    code: 'PARAMETER_ERROR.INVALID',
    title: 'A parameter has an invalid value',
    detail: 'A parameter has an invalid value.',
  },
  401: {
    code: 'NOT_AUTHORIZED',
    title: 'Authentication credentials are missing or invalid.',
    detail: 'Provide a properly configured and signed bearer token that has not expired.',
  },
  403: {
    code: 'FORBIDDEN_ERROR',
    title: 'This request is forbidden for security reasons',
    detail: 'The API key in use does not allow this request',
  },
  404: {
    code: 'NOT_FOUND',
    title: 'The specified resource does not exist',
    detail: 'There were no sales for the date specified.',
  },
  409: {
    code: 'STATE_ERROR',
    title: 'The request cannot be fulfilled because of the state of another resource.',
    detail: 'The resource already exists.',
  },
  429: {
    code: 'RATE_LIMIT_EXCEEDED',
    title: 'The request rate limit has been reached.',
    detail: 'Too many requests for this API. Wait and try again.',
  },
};

export function errorDocument(status: number, detail?: string) {
  const error = ERRORS[status] ?? {
    code: 'UNEXPECTED_ERROR',
    title: 'An unexpected error occurred.',
    detail: 'An unexpected error occurred on the server side.',
  };
  return {
    errors: [{ id: randomUUID(), status: String(status), ...error, ...(detail && { detail }) }],
  };
}

export function refuse(c: Context, status: 400 | 401 | 404 | 409 | 429, detail?: string): Response {
  return c.json(errorDocument(status, detail), status);
}
