/** The apps that a request names, wherever it names them. */

import { matchedRoutes } from 'hono/route';
import type { LooseRecord } from '#common/loose-values.ts';
import type { ServerContext } from '../http.ts';

const APP_ID_KEYS = [
  'appId',
  'app_id',
  'storeAppId',
  'store_app_id',
  'userAppId',
  'user_app_id',
  'packageName',
] as const;

export function appIdsInRequest(c: ServerContext): string[] {
  const body = c.get('body');
  return [routeParameters(c), c.req.queries(), Array.isArray(body) ? {} : body].flatMap(appIdsIn);
}

export function appIdsIn(values: LooseRecord = {}): string[] {
  return APP_ID_KEYS.flatMap((key) => identifiersIn(values[key]));
}

function identifiersIn(value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap(identifiersIn);
  if (typeof value === 'string') return value.trim() ? [value.trim()] : [];
  return typeof value === 'number' && Number.isFinite(value) ? [String(value)] : [];
}

/** Of every route that matches: the authentication runs before the handler's own is current. */
function routeParameters(c: ServerContext): LooseRecord {
  const segments = c.req.path.split('/');
  const parameters: LooseRecord = {};
  for (const { path } of matchedRoutes(c)) {
    for (const [index, part] of path.split('/').entries()) {
      const name = /^:(\w+)/.exec(part)?.[1];
      const value = segments[index];
      if (name && value) parameters[name] = decodeSegment(value);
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
