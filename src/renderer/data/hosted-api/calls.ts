/** Calls to the hosted APIs. */

import type { ApiBase } from '#common/api/route.ts';
import { asRecord, trimmedText } from '#common/loose-values.ts';
import { refusalOf, send, unwrapped } from '../api/call.ts';
import { desktop } from '../bridge.ts';
import { useWorkspaceStore } from '../workspaces.ts';

export async function callOrvantaApi<Payload = unknown>(
  method: string,
  path: string,
  body?: object,
  apiBase: ApiBase = 'web',
): Promise<Payload> {
  return unwrapped(await send({ apiBase, method, path, body })) as Payload;
}

/** `failure` begins the message of a refusal that comes without words of its own. */
export async function fetchPublicWebApi<Body = unknown>(
  path: string,
  failure = 'Request failed',
): Promise<Body> {
  const reply = await desktop().fetchWebApi(path.startsWith('/') ? path : `/${path}`);
  if (reply.ok) return reply.data as Body;
  const words = trimmedText(asRecord(reply.data)?.message);
  throw refusalOf(reply, words ?? `${failure} (${reply.status})`);
}

/** For requests that a page sends itself, such as the upload of a file. */
export function activeWorkspaceHeaders(): Record<string, string> {
  const { active } = useWorkspaceStore.getState();
  return active ? { 'X-Workspace-Id': active.id } : {};
}
