/** How the routes of one area find their handlers, and what these are given. */

import type { Route } from '#common/cofounder-api/route.ts';
import type { Reply, ServerContext } from '#server/http.ts';

type SomeRoute = Route<object, unknown>;
type MembersOf<Input> = Input extends unknown ? keyof Input : never;

/**
 * Acts for `orvantaWebUser` and answers through `ok` or `error`; what it throws reaches `errorHandler`.
 * `given` has the members of the route's input, from wherever they came. Anybody can send anything, so
 * their values are unknown.
 */
export type Handler<Each extends SomeRoute> =
  Each extends Route<infer Input, infer Data>
    ? (
        c: ServerContext,
        given: { readonly [Member in MembersOf<Input>]?: unknown },
      ) => Reply<Data> | Promise<Reply<Data>>
    : never;

type ServedRoute = Pick<SomeRoute, 'method' | 'path'> & {
  handle: (c: ServerContext) => Promise<Response>;
};

/** The module has a handler under the name of each route, and loads with the first request. */
export function area<Routes extends Record<string, SomeRoute>>(
  routes: Routes,
  load: () => Promise<{ readonly [Name in keyof Routes]: Handler<Routes[Name]> }>,
): ServedRoute[] {
  return Object.keys(routes).map((name: keyof Routes) => {
    const { method, path } = routes[name] as SomeRoute;
    return {
      method,
      path,
      handle: async (c) => {
        const handler = (await load())[name] as Handler<SomeRoute>;
        return handler(c, { ...c.req.query(), ...c.get('body'), ...c.req.param() });
      },
    };
  });
}
