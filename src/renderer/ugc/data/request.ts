/**
 * The one way in which the studio's screens ask for anything: of the hosted service, or of the engine in
 * the main process, which works with the owner's own keys. Both answer the same paths alike.
 */

import type { UgcLocalReply } from '#bridge/ugc.ts';
import { requestOf } from '#common/api/request.ts';
import type { Route } from '#common/api/route.ts';
import type { DataMode } from '#common/providers.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { ApiError } from '#renderer/data/api/error.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { getAccessToken } from '#renderer/data/session.ts';

export type UgcMode = DataMode;

let currentMode: UgcMode = 'cloud';

export const getUgcMode = (): UgcMode => currentMode;

export function keepUgcMode(mode: UgcMode): void {
  currentMode = mode;
}

export const ugcFetch = <Input extends object, Reply>(
  route: Route<Input, Reply>,
  input: NoInfer<Input>,
): Promise<Reply> => (currentMode === 'local' ? askEngine(route, input) : callApi(route, input));

/** What the request of the same name would cost; nothing happens. */
export const ugcQuote = <Input extends { dryRun: true }, Reply>(
  route: Route<Input, Reply>,
  input: NoInfer<Omit<Input, 'dryRun'>>,
): Promise<Reply> => ugcFetch<object, Reply>(route, { ...input, dryRun: true });

/** Asks the engine on this machine, whatever was chosen. */
export async function askEngine<Input extends object, Reply>(
  route: Route<Input, Reply>,
  input: NoInfer<Input>,
): Promise<Reply> {
  const { method, path, body } = requestOf(route, input);
  const reply = await desktop().ugcLocalRequest({
    method,
    path: `/v1${path}`,
    body: body && { ...body },
    accessToken: (await getAccessToken()) ?? undefined,
  });
  return dataOf(reply) as Reply;
}

export function dataOf({ status, data, error }: UgcLocalReply): unknown {
  if (status < 400 && !error) return data;
  throw new ApiError(error?.message ?? `Request failed (${status})`, status, error?.code);
}
