/** The apps that a request names, wherever it names them. */

import { matchedRoutes } from 'hono/route';
import type { ServerContext } from '../http.ts';

const APP_ID_KEYS = [
  'appId',
  'app_id',
  'storeAppId',
  'store_app_id',
  'userAppId',
  'user_app_id',
] as const;

export function appIdsInRequest(c: ServerContext): string[] {
  const parameters = routeParameters(c);
  const body = c.get('body');
  return APP_ID_KEYS.flatMap((key) =>
    [parameters.get(key), c.req.queries(key), Array.isArray(body) ? null : body?.[key]].flatMap(
      identifiersIn,
    ),
  );
}

function identifiersIn(value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap(identifiersIn);
  if (typeof value === 'string') return value.trim() ? [value.trim()] : [];
  return typeof value === 'number' && Number.isFinite(value) ? [String(value)] : [];
}

/** Of every route that matches: the authentication runs before the handler's own is current. */
function routeParameters(c: ServerContext): Map<string, string> {
  const segments = c.req.path.split('/');
  const parameters = new Map<string, string>();
  for (const { path } of matchedRoutes(c)) {
    for (const [index, part] of path.split('/').entries()) {
      const name = /^:(\w+)/.exec(part)?.[1];
      const value = segments[index];
      if (name && value) parameters.set(name, decodeSegment(value));
    }
  }
  return parameters;
}

function decodeSegment(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}
