/** What the engine's routes take and answer, checked against the contract with the pages. */

import type { UgcApi, UgcLocalReply, UgcRoute } from '#bridge/ugc.ts';
import type { LooseRecord } from '#common/loose-values.ts';

type ParameterOf<Route> = Route extends `${infer Head}/${infer Rest}`
  ? ParameterOf<Head> | ParameterOf<Rest>
  : Route extends `:${infer Name}`
    ? Name extends `${infer Bare}?${string}`
      ? Bare
      : Name
    : never;

export type UgcRequest<Route = string> = {
  params: Readonly<Record<ParameterOf<Route>, string>>;
  query: Readonly<Record<string, string>>;
  body: LooseRecord;
  accessToken: string | null;
};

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
export const limitOf = ({ limit }: UgcRequest['query']): number =>
  Math.max(Math.trunc(Number(limit)) || 50, 1);

/** A quote has nothing of the reply, or a reply with a wrong member would pass for one. */
type QuoteBeside<Reply, Quote> = Quote & { [Member in Exclude<keyof Reply, keyof Quote>]?: never };

type Answer<Route extends UgcRoute> = UgcApi[Route] extends { quote: infer Quote }
  ? UgcApi[Route]['reply'] | QuoteBeside<UgcApi[Route]['reply'], Quote>
  : UgcApi[Route]['reply'];

type Handler<Route extends UgcRoute> = (
  request: UgcRequest<Route>,
) => Answer<Route> | Reply<Answer<Route>> | Promise<Answer<Route> | Reply<Answer<Route>>>;

/** Posting is the hosted service's. */
type LocalRoute = Exclude<UgcRoute, 'POST ugc/clips/:clipId/schedule'>;

export type UgcRoutes = { [Route in LocalRoute]: Handler<Route> };
