/**
 * Calls to the APIs that answer pages. The main process makes them: with the user's token, in the
 * workspace in use, and to whoever answers the route.
 */

import type { ApiProxyResult } from '#bridge/hosted-service.ts';
import type { ApiBase, Route } from '#common/api/route.ts';
import { asRecord, trimmedText } from '#common/loose-values.ts';
import { desktop } from '../bridge.ts';
import { getAccessToken } from '../session.ts';
import { useWorkspaceStore } from '../workspaces.ts';
import { ApiError } from './error.ts';

type Request = { apiBase: ApiBase; method: string; path: string; body?: object };

export async function callApi<Input extends object, Reply>(
  route: Route<Input, Reply>,
  input: NoInfer<Input>,
): Promise<Reply> {
  return unwrapped(await send(requestOf(route, input))) as Reply;
}

/** Where a route finds the members of the input: in its path, in the query or in the body. */
export function requestOf<Input extends object>(
  { apiBase, method, path }: Route<Input, unknown>,
  input: NoInfer<Input>,
): Request {
  const members = new Map<string, unknown>(Object.entries(input));
  const take = (name: string) => {
    const value = members.get(name);
    members.delete(name);
    return value;
  };
  const [place = '', names] = path.split('?');
  const filled = place.replace(/:(\w+)/g, (_, name) => encodeURIComponent(String(take(name))));
  if (method === 'GET') return { apiBase, method, path: withQuery(filled, [...members]) };
  const query = (names?.split('&') ?? []).map((name): [string, unknown] => [name, take(name)]);
  const body = Object.fromEntries(members);
  return { apiBase, method, path: withQuery(filled, query), body };
}

/** Members that are absent, empty or false are left out. */
function withQuery(path: string, members: readonly [string, unknown][]): string {
  const given = members.filter(([, value]) => value || value === 0);
  const query = new URLSearchParams(given.map(([name, value]) => [name, String(value)]));
  return given.length > 0 ? `${path}?${query}` : path;
}

export async function send({ apiBase, method, path, body }: Request): Promise<unknown> {
  const accessToken = (await getAccessToken()) ?? '';
  const call = desktop().callAuthenticatedApi;
  const isOthersWorkspace = useWorkspaceStore.getState().active?.isOwn === false;
  const reply = await call({ method, path, body, accessToken, apiBase, isOthersWorkspace });
  if (!reply.ok) throw refusalOf(reply);
  return reply.data;
}

/** The APIs wrap what they answer in `data`, some of them. */
export function unwrapped(body: unknown): unknown {
  const record = asRecord(body);
  return record && 'data' in record ? record.data : body;
}

/** `otherwise` is for a refusal that comes without words of its own. */
export function refusalOf(
  { status, data }: Pick<ApiProxyResult, 'status' | 'data'>,
  otherwise = `Request failed (${status})`,
): ApiError {
  const body = asRecord(data);
  const error = asRecord(body?.error);
  return new ApiError(
    trimmedText(error?.message) ?? trimmedText(body?.error) ?? otherwise,
    status,
    trimmedText(error?.code) ?? undefined,
    error?.details,
  );
}
