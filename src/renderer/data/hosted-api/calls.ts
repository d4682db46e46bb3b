/**
 * Calls to the hosted APIs. The main process makes them for the page: with the user's token, in the
 * workspace in use, and from local data first where it has it.
 */

import type { ApiProxyResult } from '#bridge/hosted-service.ts';
import { asRecord, trimmedText } from '#common/loose-values.ts';
import { desktop } from '../bridge.ts';
import { getAccessToken } from '../session.ts';
import { useWorkspaceStore } from '../workspaces.ts';
import { OrvantaApiError } from './error.ts';

/** The hosted APIs wrap what they answer in `data`, some of them. */
export function unwrapApiPayload(body: unknown): unknown {
  const record = asRecord(body);
  return record && 'data' in record ? record.data : body;
}

function apiError({ status, data }: ApiProxyResult): OrvantaApiError {
  const body = asRecord(data);
  const error = asRecord(body?.error);
  const message =
    trimmedText(error?.message) ?? trimmedText(body?.error) ?? `Request failed (${status})`;
  return new OrvantaApiError(
    message,
    status,
    trimmedText(error?.code) ?? undefined,
    error?.details,
  );
}

export async function callOrvantaApi<Payload = unknown>(
  method: string,
  path: string,
  body?: unknown,
  apiBase: 'web' | 'api' = 'web',
): Promise<Payload> {
  return unwrapApiPayload(await readOrvantaApi(method, path, body, apiBase)) as Payload;
}

/** The whole answer, for what stands beside its `data`. */
export async function readOrvantaApi(
  method: string,
  path: string,
  body?: unknown,
  apiBase: 'web' | 'api' = 'web',
): Promise<unknown> {
  const accessToken = (await getAccessToken()) ?? '';
  const call = desktop().callAuthenticatedApi;
  const isOthersWorkspace = useWorkspaceStore.getState().active?.isOwn === false;
  const reply = await call({ method, path, body, accessToken, apiBase, isOthersWorkspace });
  if (!reply.ok) throw apiError(reply);
  return reply.data;
}

/** `failure` begins the message of a refusal that comes without words of its own. */
export async function fetchPublicWebApi<Body = unknown>(
  path: string,
  failure = 'Request failed',
): Promise<Body> {
  const reply = await desktop().fetchWebApi(path.startsWith('/') ? path : `/${path}`);
  if (reply.ok) return reply.data as Body;
  const body = asRecord(reply.data);
  const error = asRecord(body?.error);
  const message =
    trimmedText(error?.message) ?? trimmedText(body?.error) ?? trimmedText(body?.message);
  throw new OrvantaApiError(
    message ?? `${failure} (${reply.status})`,
    reply.status,
    trimmedText(error?.code) ?? undefined,
  );
}

/** For requests that a page sends itself, such as the upload of a file. */
export function activeWorkspaceHeaders(): Record<string, string> {
  const { active } = useWorkspaceStore.getState();
  return active ? { 'X-Workspace-Id': active.id } : {};
}

export const sendCofounder = <Payload = unknown>(method: string, path: string, body?: unknown) =>
  callOrvantaApi<Payload>(method, `/cofounder${path}`, body, 'api');

export const fetchSeo = <Payload = unknown>(path: string) =>
  callOrvantaApi<Payload>('GET', `/seo${path}`, undefined, 'api');

export const sendSeo = <Payload = unknown>(method: string, path: string, body?: unknown) =>
  callOrvantaApi<Payload>(method, `/seo${path}`, body, 'api');

export const fetchAiVisibility = <Payload = unknown>(path: string) =>
  callOrvantaApi<Payload>('GET', `/ai-visibility${path}`);

export const sendAiVisibility = <Payload = unknown>(method: string, path: string, body?: unknown) =>
  callOrvantaApi<Payload>(method, `/ai-visibility${path}`, body);

/** Has the app's store listing read now, and what changed in it recorded. */
export async function triggerAppTrack(userAppId: string, country = 'us'): Promise<void> {
  const query = new URLSearchParams({ country });
  await callOrvantaApi('POST', `/user-apps/${encodeURIComponent(userAppId)}/track?${query}`);
}
