/** The HTTP application through which the main process talks to the co-founder. */

import { Hono, type MiddlewareHandler } from 'hono';
import { registerCofounderRoutes, registerWebApiRoutes } from '#cofounder/api/routes.ts';
import { errorHandler } from '#server/api/errors.ts';
import { authenticateLocalRequest } from '#server/auth/local.ts';
import { error, jsonBody, type ServerEnv } from '#server/http.ts';

/** A whole memory comes back in one request. */
const MAX_BODY_BYTES = 32 * 1024 * 1024;

/** Nobody but the owner calls here: without a local identity every request is refused. */
const ownerOnly: MiddlewareHandler<ServerEnv> = async (c, next) => {
  const outcome = authenticateLocalRequest(c);
  if (outcome === true) return next();
  return outcome || error(c, 'CLOSED', 'The local co-founder is stopping.', 503);
};

/** `onChange` is over before the owner hears that a change is made. */
export function createApp(onChange: () => Promise<void>): Hono<ServerEnv> {
  const router = new Hono<ServerEnv>();
  router.use(async (c, next) => {
    await next();
    if (c.req.method !== 'GET' && c.res.ok) await onChange();
  });
  router.get('/health', (c) => c.json({ ok: true, mode: 'local' }));
  registerCofounderRoutes(router, ownerOnly);
  registerWebApiRoutes(router, ownerOnly);

  const app = new Hono<ServerEnv>();
  app.use(jsonBody(MAX_BODY_BYTES));
  app.route('/v1', router);
  app.notFound((c) => error(c, 'NOT_FOUND', `There is no ${c.req.method} ${c.req.path}.`, 404));
  app.onError(errorHandler);
  return app;
}
