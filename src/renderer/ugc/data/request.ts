/**
 * The one way in which the studio's screens ask for anything: of the hosted service, or of the engine in
 * the main process, which works with the owner's own keys. Both answer the same paths alike.
 */

import type { UgcApi, UgcLocalReply, UgcRoute } from '#bridge/ugc.ts';
import { requestOf } from '#common/api/request.ts';
import type { Method } from '#common/api/route.ts';
import type { DataMode } from '#common/providers.ts';
import { send, unwrapped } from '#renderer/data/api/call.ts';
import { ApiError } from '#renderer/data/api/error.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { getAccessToken } from '#renderer/data/session.ts';

export type UgcMode = DataMode;

let currentMode: UgcMode = 'cloud';

export const getUgcMode = (): UgcMode => currentMode;

export function keepUgcMode(mode: UgcMode): void {
  currentMode = mode;
}

/** The names behind the colons of a path. */
type PathNames<Path> = Path extends `${infer Head}/${infer Rest}`
  ? PathNames<Head> | PathNames<Rest>
  : Path extends `:${infer Name}`
    ? Name
    : never;

type QueryNames<Query> = Query extends `${infer Name}&${infer Rest}`
  ? Name | QueryNames<Rest>
  : Query;

type Places<Route> = Route extends `${infer Path}?${infer Query}`
  ? Record<PathNames<Path>, string> & Partial<Record<QueryNames<Query> & string, string | number>>
  : Record<PathNames<Route>, string>;

/** What a path, its query and its body take, in one record. */
export type UgcInput<Route extends UgcRoute> = Places<Route> &
  (UgcApi[Route] extends { body: infer Body } ? Omit<Body, 'dryRun'> : unknown);

export type UgcReply<Route extends UgcRoute> = UgcApi[Route]['reply'];

type QuotedRoute = {
  [Route in UgcRoute]: UgcApi[Route] extends { quote: unknown } ? Route : never;
}[UgcRoute];

type Given<Input> = Record<never, never> extends Input ? [input?: Input] : [input: Input];

export const ugcFetch = <Route extends UgcRoute>(
  route: Route,
  ...[input]: Given<UgcInput<Route>>
): Promise<UgcReply<Route>> => ask(route, input ?? {});

/** What the same request would cost; nothing happens. */
export const ugcQuote = <Route extends QuotedRoute>(
  route: Route,
  input: UgcInput<Route>,
): Promise<UgcApi[Route]['quote']> => ask(route, { ...input, dryRun: true });

async function ask<Reply>(route: UgcRoute, input: object): Promise<Reply> {
  const [verb, place] = route.split(/[ ?]/) as [Method, string];
  const { method, path, body } = requestOf({ apiBase: 'api', method: verb, path: place }, input);
  return (await (currentMode === 'local'
    ? callLocal(method, path, body)
    : send({ apiBase: 'api', method, path: `/${path}`, body }).then(unwrapped))) as Reply;
}

/** Asks the engine on this machine, whatever was chosen. */
export async function callLocal(method: string, path: string, body?: object): Promise<unknown> {
  const reply = await desktop().ugcLocalRequest({
    method,
    path: `/v1/${path}`,
    body: body && { ...body },
    accessToken: (await getAccessToken()) ?? undefined,
  });
  return dataOf(reply);
}

export function dataOf({ status, data, error }: UgcLocalReply): unknown {
  if (status < 400 && !error) return data;
  throw new ApiError(error?.message ?? `Request failed (${status})`, status, error?.code);
}
