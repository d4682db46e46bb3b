/** Answers the studio's paths as the hosted service does, so that its screens can't tell the two apart. */

import type { UgcLocalReply, UgcLocalRequest } from '#bridge/ugc.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { createLogger } from '#node/logger.ts';
import { asLocalError, LocalUgcError } from '#ugc/errors.ts';
import { Reply, type UgcRequest, type UgcRoutes } from './route-table.ts';

const log = createLogger('studio');

type Handler = (request: UgcRequest) => unknown;
type CompiledRoute = { method: string; pattern: RegExp; handle: Handler };

/** Never fails: a refusal is a reply too. */
export async function answered(work: () => Promise<unknown>): Promise<UgcLocalReply> {
  try {
    const result = await work();
    if (!(result instanceof Reply)) return { status: 200, data: result };
    const { status, data, meta } = result;
    return { status, data, ...(meta && { meta }) };
  } catch (error) {
    const { status, code, message } = asLocalError(error);
    // No refusal, but a failure that nobody foresaw.
    if (code === 'LOCAL_ERROR') log.error('a request of the studio failed', error);
    return { status, error: { code, message } };
  }
}

export function createRouter(
  routes: UgcRoutes,
): (request: UgcLocalRequest) => Promise<UgcLocalReply> {
  const table = Object.entries(routes).map(([route, handle]) => compiled(route, handle as Handler));
  return (request) => answered(async () => handled(table, request));
}

function compiled(route: string, handle: Handler): CompiledRoute {
  const [method = '', path = ''] = route.split(/[ ?]/);
  return {
    method,
    pattern: new RegExp(`^${path.replace(/:(\w+)/g, '(?<$1>[^/]+)')}$`),
    handle,
  };
}

function handled(table: readonly CompiledRoute[], request: UgcLocalRequest): unknown {
  const method = request.method.toUpperCase();
  const [place = '', query] = request.path.split('?', 2);
  const path = place.replace(/^\/*(?:v1\/)?/, '');
  const known = table.filter(({ pattern }) => pattern.test(path));
  const route = known.find((one) => one.method === method);
  if (!route) {
    throw known.length > 0
      ? new LocalUgcError(`${method} is not supported on ${path}`, 'METHOD_NOT_ALLOWED', 405)
      : new LocalUgcError(`/${path} isn't available in local mode`, 'LOCAL_UNSUPPORTED', 404);
  }
  const parameters = Object.entries(route.pattern.exec(path)?.groups ?? {});
  return route.handle({
    params: Object.fromEntries(
      parameters.map(([name, value]) => [name, decodeURIComponent(value)]),
    ),
    query: Object.fromEntries(new URLSearchParams(query)),
    body: fieldsOf(request.body),
    accessToken: request.accessToken ?? null,
  });
}
