/** The two APIs of the hosted service, as far as this machine can answer them. */

import { type Context, Hono, type MiddlewareHandler, type Next } from 'hono';
import { every } from 'hono/combine';
import { registerCofounderRoutes } from '#cofounder/api/routes.ts';
import { hostedAnalyticsRoutes } from '#common/api/analytics.ts';
import { area, type Handler, serve } from '#server/api/area.ts';
import { errorHandler } from '#server/api/errors.ts';
import { applyWorkspaceContext } from '#server/auth/request-auth.ts';
import { error, jsonBody, ok, type ServerContext, type ServerEnv } from '#server/http.ts';
import type { Accounts } from './accounts.ts';
import { adsCallbackRoutes } from './connect/ads-sign-in.ts';
import { connectApi } from './connect/routes.ts';
import { socialRoutes } from './social/routes.ts';
import { studioApps } from './studio-apps.ts';
import { signedInBy, webApi } from './web-api/web-api.ts';

const MAX_BODY_BYTES = 8 * 1024 * 1024;

const { listApps } = hostedAnalyticsRoutes;

type Options = {
  signedIn: MiddlewareHandler;
  accounts: () => Promise<Accounts>;
  mediaFolder: string;
};

export function apiRoutes(options: Options): Hono {
  const app = new Hono();
  // The service itself answers for what fails.
  app.onError((failure) => {
    throw failure;
  });
  app.route(
    '/api',
    webApi(signedInBy(async (token) => (await options.accounts()).signedInUser(token))),
  );
  // Some of its callers prove themselves by a cookie: to ask them to sign in again would mislead.
  app.all('/api/*', notAvailable);
  app.route('/v1', coreApi(options));
  return app;
}

/** The co-founder, the ad networks and posts; of the core API nothing else is here. */
function coreApi({ signedIn, accounts, mediaFolder }: Options): Hono<ServerEnv> {
  const api = new Hono<ServerEnv>();
  api.use(jsonBody(MAX_BODY_BYTES));
  const authenticate = every(signedIn, async (c: ServerContext, next: Next) => {
    const user = await (await accounts()).findUser(c.get('userId'));
    if (!user) return error(c, 'AUTH_REQUIRED', 'Please sign in again.', 401);
    const applied = await applyWorkspaceContext(c, { id: user.id, email: user.email });
    return applied === true ? next() : applied;
  });
  registerCofounderRoutes(api, authenticate);
  api.route('/connect', adsCallbackRoutes);
  api.use('/connect/*', authenticate);
  api.route('/', connectApi);
  api.use('/social/*', authenticate);
  api.route('/', socialRoutes(mediaFolder));
  api.get('/ugc/studio/apps', authenticate, studioApps);
  serve(
    api,
    area({ listApps }, async () => ({ listApps: answerNoApps })),
    signedIn,
  );
  api.all('*', signedIn, notAvailable);
  api.onError(errorHandler);
  return api;
}

/** Analytics come from the owner's own server, and the pages ask for it when this one has none. */
const answerNoApps: Handler<typeof listApps> = (c) => ok(c, { configured: false, apps: [] });

function notAvailable(c: Context): Response {
  return error(
    c,
    'NOT_AVAILABLE_LOCALLY',
    'This needs the hosted Orvanta service, and none is configured.',
    501,
  );
}
