/** How the routes of one area find their handlers, and what these are given. */

import type { Hono, MiddlewareHandler } from 'hono';
import type { InputOf, MembersOf, Route, SomeRoute } from '#common/api/route.ts';
import type { Reply, ServerContext, ServerEnv } from '../http.ts';

/** The members of the route's input, from wherever they came. Anybody can send anything as their values. */
export type Given<Each extends SomeRoute> = {
  readonly [Member in MembersOf<InputOf<Each>>]?: unknown;
};

/** Acts for `orvantaWebUser` and answers through `ok` or `error`; what it throws reaches `errorHandler`. */
export type Handler<Each extends SomeRoute> =
  Each extends Route<object, infer Data>
    ? (c: ServerContext, given: Given<Each>) => Reply<Data> | Promise<Reply<Data>>
    : never;

export type Handlers<Routes extends Record<string, SomeRoute>> = {
  readonly [Name in keyof Routes]: Handler<Routes[Name]>;
};

type ServedRoute = Pick<SomeRoute, 'method' | 'path'> & {
  handle: (c: ServerContext) => Promise<Response>;
};

/** `load` brings a handler under the name of each route; a module loads with the first request. */
export function area<Routes extends Record<string, SomeRoute>>(
  routes: Routes,
  load: () => Promise<Handlers<Routes>>,
): ServedRoute[] {
  return Object.keys(routes).map((name: keyof Routes) => {
    const { method, path } = routes[name] as SomeRoute;
    return {
      method,
      path: path.replace(/\?.*/, ''),
      handle: async (c) => {
        const handler = (await load())[name] as Handler<SomeRoute>;
        return handler(c, { ...c.req.query(), ...c.get('body'), ...c.req.param() });
      },
    };
  });
}

/** Of two routes that match, the first answers. `before` may refuse a request. */
export function serve(
  router: Hono<ServerEnv>,
  routes: readonly ServedRoute[],
  ...before: MiddlewareHandler<ServerEnv>[]
): void {
  for (const { method, path, handle } of routes) {
    router.on(method, [path], ...before, handle);
  }
}
