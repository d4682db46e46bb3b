/**
 * The co-founder's API. Every route is one line of the list; a handler's module loads with its first
 * request, so that the start waits for none of them.
 */

import type { Hono, MiddlewareHandler } from 'hono';
import type { ServerContext, ServerEnv } from '#server/http.ts';

/** Acts for `orvantaWebUser` and answers through `ok` or `error`; what it throws reaches `errorHandler`. */
export type RouteHandler = (c: ServerContext) => Response | Promise<Response>;

type CofounderRoute = readonly [
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE',
  path: string,
  load: () => Promise<RouteHandler>,
];

const ask = () => import('../ask-and-decisions.ts');
const actions = () => import('../actions.ts');
const preferences = () => import('../preferences.ts');

/** Paths are relative to `/cofounder`. Of two that match, the first answers. */
const COFOUNDER_ROUTES: readonly CofounderRoute[] = [
  ['POST', '/ask', async () => (await ask()).askQuestion],
  ['GET', '/ask', async () => (await ask()).listAskThreads],
  ['GET', '/actions', async () => (await actions()).listActions],
  ['GET', '/actions/stats', async () => (await actions()).getActionQueueStats],
  ['POST', '/actions/bulk-review', async () => (await actions()).bulkReviewActions],
  ['PATCH', '/actions/:actionId/review', async () => (await actions()).reviewAction],
  ['DELETE', '/actions/:actionId', async () => (await actions()).deleteAction],
  ['POST', '/actions/:actionId/restore', async () => (await actions()).restoreAction],
  ['GET', '/preferences', async () => (await preferences()).getPreferences],
  ['PUT', '/preferences', async () => (await preferences()).upsertPreferences],
  ['GET', '/llm/models', async () => (await preferences()).getLlmModels],
  ['PUT', '/llm/settings', async () => (await preferences()).putLlmSettings],
];

/** `authenticate` binds each request to the owner whom it acts for, or refuses it. */
export function registerCofounderRoutes(
  router: Hono<ServerEnv>,
  authenticate: MiddlewareHandler<ServerEnv>,
): void {
  for (const [method, path, load] of COFOUNDER_ROUTES) {
    router.on(method, `/cofounder${path}`, authenticate, async (c) => (await load())(c));
  }
}
