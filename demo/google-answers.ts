/** How all of Google's interfaces write errors and pages. */

import type { HttpBindings } from '@hono/node-server';
import type { Context } from 'hono';

export type GoogleEnv = { Bindings: HttpBindings };

const STATUS_NAMES: Record<number, string> = {
  400: 'INVALID_ARGUMENT',
  401: 'UNAUTHENTICATED',
  403: 'PERMISSION_DENIED',
  404: 'NOT_FOUND',
  429: 'RESOURCE_EXHAUSTED',
  500: 'INTERNAL',
  503: 'UNAVAILABLE',
};

export function googleErrorBody(code: number, message = 'The request failed.') {
  return { error: { code, message, status: STATUS_NAMES[code] ?? 'UNKNOWN' } };
}

export function googleError(c: Context, status: 400 | 401 | 403 | 404, message: string): Response {
  return c.json(googleErrorBody(status, message), status);
}

/** Splits a list as Google does: the token says where the next page begins. */
export function page<Item>(
  items: readonly Item[],
  size: string | number | undefined,
  token: string | undefined,
): { items: Item[]; nextPageToken?: string } {
  const from = token ? Number(Buffer.from(token, 'base64url').toString()) : 0;
  const to = from + (Number(size) || 50);
  const found = items.slice(from, to);
  if (to >= items.length) return { items: found };
  return { items: found, nextPageToken: Buffer.from(String(to)).toString('base64url') };
}
