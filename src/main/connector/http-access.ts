/**
 * Who may call the connector. Any page in the user's browser can reach a loopback port, so the host, the
 * origin and the token of a paired program all count.
 */

import type { MiddlewareHandler } from 'hono';
import { ALLOWED_ORIGINS, allowedHosts } from '#main/databases/connector-store.ts';
import { error, type ServerEnv } from '#server/http.ts';
import { isValidToken } from './pairing.ts';

/** What answers without a token: whether the connector is there, and how to get one. */
const PUBLIC_PATHS = new Set(['/health', '/v1/pair']);

/** A foreign name that leads to this machine would make a page elsewhere count as ours. */
export const hostGuard: MiddlewareHandler<ServerEnv> = async (c, next) =>
  allowedHosts().includes(c.req.header('host') ?? '')
    ? next()
    : error(c, 'BAD_HOST', 'Invalid Host header.', 421);

export const corsAndPrivateNetwork: MiddlewareHandler<ServerEnv> = async (c, next) => {
  const origin = c.req.header('origin');
  if (origin && ALLOWED_ORIGINS.includes(origin)) {
    c.header('Access-Control-Allow-Origin', origin);
    c.header('Vary', 'Origin');
    c.header('Access-Control-Allow-Methods', 'GET,POST,OPTIONS');
    c.header('Access-Control-Allow-Headers', 'Authorization,Content-Type');
    c.header('Access-Control-Max-Age', '600');
    c.header('Access-Control-Allow-Private-Network', 'true');
  }
  return c.req.method === 'OPTIONS' ? c.body(null, 204) : next();
};

export const requireToken: MiddlewareHandler<ServerEnv> = async (c, next) => {
  const token = /^Bearer (.*)$/.exec(c.req.header('authorization') ?? '')?.[1]?.trim();
  return PUBLIC_PATHS.has(c.req.path) || isValidToken(token)
    ? next()
    : error(c, 'PAIRING_REQUIRED', 'Pair the connector and send a bearer token.', 401);
};
