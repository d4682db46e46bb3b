/** The access token with which a request proves whose it is. */

import type { Context } from 'hono';
import { getCookie } from 'hono/cookie';
import { asRecord } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';

/** The refresh of a store listing carries the whole session, as the hosted web application keeps it. */
export function requestToken(c: Context): string {
  const token = /^Bearer (.+)$/.exec(c.req.header('authorization') ?? '')?.[1];
  return token ?? sessionToken(getCookie(c)) ?? '';
}

const PIECE = /-auth-token(?:\.(\d+))?$/;

function sessionToken(cookies: Record<string, string>): string | null {
  const pieces = Object.entries(cookies)
    .flatMap(([name, value]) => {
      const found = PIECE.exec(name);
      return found ? [{ place: Number(found[1] ?? 0), value }] : [];
    })
    .sort((one, other) => one.place - other.place);
  const session = pieces.map(({ value }) => value).join('');
  const text = Buffer.from(session.replace(/^base64-/, ''), 'base64url').toString();
  const token = asRecord(parseRecord(text))?.access_token;
  return typeof token === 'string' ? token : null;
}
