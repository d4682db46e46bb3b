/** What the engine's routes take and answer, by the records that pages ask with. */

import type { UgcLocalReply } from '#bridge/ugc.ts';
import type { Route, SomeRoute } from '#common/api/route.ts';
import type { Given } from '#server/api/area.ts';

/** For an answer that says more than its data. */
export class Reply<Data> {
  readonly status: number;
  readonly data: Data;
  readonly meta: UgcLocalReply['meta'];

  constructor(status: number, data: Data, meta?: UgcLocalReply['meta']) {
    this.status = status;
    this.data = data;
    this.meta = meta;
  }
}

/** For work that goes on after the reply. */
export const accepted = <Data>(data: Data) => new Reply(202, data);

/** How many rows of a list are wanted. */
export const limitOf = ({ limit }: { readonly limit?: unknown }): number =>
  Math.max(Math.trunc(Number(limit)) || 50, 1);

type Handler<Each extends SomeRoute> =
  Each extends Route<object, infer Data>
    ? (
        given: Given<Each>,
        accessToken: string | null,
      ) => Data | Reply<Data> | Promise<Data | Reply<Data>>
    : never;

export type StudioHandlers<Routes extends Readonly<Record<string, SomeRoute>>> = {
  readonly [Name in keyof Routes]: Handler<Routes[Name]>;
};

export type ServedRoute = Pick<SomeRoute, 'method' | 'path'> & { handle: Handler<SomeRoute> };

export const served = <Routes extends Readonly<Record<string, SomeRoute>>>(
  routes: Routes,
  handlers: StudioHandlers<Routes>,
): ServedRoute[] =>
  Object.entries(routes).map(([name, { method, path }]) => ({
    method,
    path,
    handle: handlers[name] as Handler<SomeRoute>,
  }));
