/** Answers the studio's paths as the hosted service does, so that its screens can't tell the two apart. */

import type { UgcLocalReply, UgcLocalRequest } from '#bridge/ugc.ts';
import { fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { createLogger } from '#node/logger.ts';
import { asLocalError, LocalUgcError } from '#ugc/errors.ts';
import { Reply, type ServedRoute } from './route-table.ts';

const log = createLogger('studio');

type CompiledRoute = ServedRoute & { pattern: RegExp };
type Routes = {
  routes: readonly ServedRoute[];
  /** Answer instead of those where a request says `dryRun: true`. */
  quotes: readonly ServedRoute[];
};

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

export function createRouter(served: Routes): (request: UgcLocalRequest) => Promise<UgcLocalReply> {
  const [routes, quotes] = [served.routes.map(compiled), served.quotes.map(compiled)];
  return (request) =>
    answered(async () => {
      const body = fieldsOf(request.body);
      return handled(body.dryRun === true ? [...quotes, ...routes] : routes, request, body);
    });
}

const compiled = (route: ServedRoute): CompiledRoute => ({
  ...route,
  pattern: new RegExp(`^${route.path.replace(/:(\w+)/g, '(?<$1>[^/]+)')}$`),
});

function handled(
  table: readonly CompiledRoute[],
  request: UgcLocalRequest,
  body: LooseRecord,
): unknown {
  const method = request.method.toUpperCase();
  const [place = '', query] = request.path.split('?', 2);
  const path = place.replace(/^\/*(?:v1\/)?/, '/');
  const known = table.filter(({ pattern }) => pattern.test(path));
  const route = known.find((one) => one.method === method);
  if (!route) {
    throw known.length > 0
      ? new LocalUgcError(
          `${method} is not supported on ${path.slice(1)}`,
          'METHOD_NOT_ALLOWED',
          405,
        )
      : new LocalUgcError(`${path} isn't available in local mode`, 'LOCAL_UNSUPPORTED', 404);
  }
  const named = Object.entries(route.pattern.exec(path)?.groups ?? {});
  const given = {
    ...Object.fromEntries(new URLSearchParams(query)),
    ...body,
    ...Object.fromEntries(named.map(([name, value]) => [name, decodeURIComponent(value)])),
  };
  return route.handle(given, request.accessToken ?? null);
}
