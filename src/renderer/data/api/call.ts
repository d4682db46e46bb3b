/**
 * Calls to the APIs that answer pages. The main process makes them: with the user's token, in the
 * workspace in use, and to whoever answers the route.
 */

import type { ApiProxyResult } from '#bridge/hosted-service.ts';
import { type ApiRequest, requestOf } from '#common/api/request.ts';
import type { Route } from '#common/api/route.ts';
import { asRecord, fieldsOf, trimmedText } from '#common/loose-values.ts';
import { desktop } from '../bridge.ts';
import { probeHostedService } from '../reachability.ts';
import { askToSignIn, getAccessToken, tokenAfterRefusal } from '../session.ts';
import { useWorkspaceStore, type WorkspaceSummary } from '../workspaces.ts';
import { ApiError } from './error.ts';

export async function callApi<Input extends object, Reply>(
  route: Route<Input, Reply>,
  input: NoInfer<Input>,
): Promise<Reply> {
  return unwrapped(await send(requestOf(route, input))) as Reply;
}

/** Asks for what the stores tell anybody. A refusal's words may stand beside its error. */
export async function fetchPublicWebApi<Input extends object, Reply>(
  route: Route<Input, Reply>,
  input: NoInfer<Input>,
): Promise<Reply> {
  const reply = await noticingSilence(desktop().fetchWebApi(requestOf(route, input).path));
  if (reply.ok) return unwrapped(reply.data) as Reply;
  throw refusalOf(reply, trimmedText(asRecord(reply.data)?.message) ?? undefined);
}

/** Once the hosted service is back, what it left without an answer loads by itself. */
const noticingSilence = (asked: Promise<ApiProxyResult>): Promise<ApiProxyResult> =>
  asked.catch((error) => {
    void probeHostedService();
    throw error;
  });

async function send({ apiBase, method, path, body }: ApiRequest): Promise<unknown> {
  const { active } = useWorkspaceStore.getState();
  const isOthersWorkspace = active?.isOwn === false;
  const request = { method, path: withinSeat(path, active), body, apiBase, isOthersWorkspace };
  const ask = (accessToken: string) =>
    noticingSilence(desktop().callAuthenticatedApi({ ...request, accessToken }));
  const token = (await getAccessToken()) ?? '';
  let reply = await ask(token);
  const renewed = isSessionRefused(reply) && (await tokenAfterRefusal(token));
  if (renewed) {
    reply = await ask(renewed);
    if (isSessionRefused(reply)) askToSignIn();
  }
  if (!reply.ok) throw refusalOf(reply);
  return reply.data;
}

/**
 * Whoever has a seat for some apps must name one with each question to the co-founder, which answers about all
 * of them.
 */
function withinSeat(path: string, active: WorkspaceSummary | null): string {
  const [app] = active?.appScope ?? [];
  return app && path.startsWith('/cofounder/')
    ? `${path}${path.includes('?') ? '&' : '?'}user_app_id=${app}`
    : path;
}

/** The co-founder on this machine has a token of its own. */
const isSessionRefused = ({ status, data }: ApiProxyResult): boolean =>
  status === 401 && fieldsOf(fieldsOf(data).error).code !== 'INVALID_LOCAL_TOKEN';

/** The APIs wrap what they answer in `data`, some of them. */
function unwrapped(body: unknown): unknown {
  const record = asRecord(body);
  if (!record || !('data' in record)) return body;
  // Those of a list's page are told with its rows.
  return 'meta' in record ? { data: record.data, meta: record.meta } : record.data;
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
