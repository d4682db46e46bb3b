/**
 * Who calls, and for whom: a credential yields the actor, the workspace header the owner whose data
 * the request reads and writes. Handlers take the owner from the context, never from the credential.
 */

import type { MiddlewareHandler } from 'hono';
import { normalizeEmail } from '#common/email.ts';
import { roleAtLeast, type WorkspaceRole } from '#common/workspace-roles.ts';
import { error, type RequestUser, type ServerContext, type ServerEnv } from '../http.ts';
import { resolveWebUserIdByEmail } from '../web-user.ts';
import { scopesAllow, validateApiKey } from './api-keys.ts';
import { authenticateLocalRequest } from './local.ts';
import { isUuid, resolveWorkspaceMembership } from './membership.ts';
import { appIdsInRequest } from './named-apps.ts';
import {
  isAccountLevelPath,
  isAnsweredBySeat,
  isPersonalPath,
  minRoleForRequest,
} from './role-policy.ts';
import { resolveSupabaseToken } from './tokens.ts';
import { roleRequired, type WorkspaceContext } from './workspace.ts';

const WORKSPACE_HEADER = 'x-workspace-id';

/** Accounts of our own services, the only ones that may act for any owner. */
const INTERNAL_SERVICE_EMAILS: ReadonlySet<string> = new Set(
  (process.env.INTERNAL_SERVICE_EMAILS ?? '').split(',').map(normalizeEmail).filter(Boolean),
);

type Refusal = { status: 400 | 401 | 403; code: string; message: string };
type AuthOptions = { allowActAsEmail?: boolean };

/** Guards routes in the hosted service and, with the local token, in the worker. */
export function jwtOrApiKeyAuthFactory({
  allowActAsEmail = true,
}: AuthOptions = {}): MiddlewareHandler<ServerEnv> {
  return async (c, next) => {
    const local = authenticateLocalRequest(c);
    if (local instanceof Response) return local;
    if (!local) {
      const actor = await resolveActor(c, allowActAsEmail);
      if ('code' in actor) return refuse(c, actor);
      const applied = await applyWorkspaceContext(c, actor);
      if (applied !== true) return applied;
    }
    return next();
  };
}

async function resolveActor(
  c: ServerContext,
  allowActAsEmail: boolean,
): Promise<RequestUser | Refusal> {
  const apiKey = c.req.header('x-api-key')?.trim();
  if (apiKey) return resolveKeyActor(c, apiKey, allowActAsEmail);
  const token = /^Bearer\s+(\S+)$/i.exec(c.req.header('authorization')?.trim() ?? '')?.[1];
  if (!token) return refusal('UNAUTHORIZED', 'Sign in, or send an API key.');
  const identity = await resolveSupabaseToken(token);
  if (!identity) return refusal('INVALID_TOKEN', 'The sign-in has expired. Sign in again.');
  const email = normalizeEmail(identity.email);
  if (identity.source === 'web') return { id: identity.rawUserId, email };
  // The API project has user ids of its own, but apps and workspaces go by those of the web project.
  return { id: (await resolveWebUserIdByEmail(email)) ?? identity.rawUserId, email };
}

async function resolveKeyActor(
  c: ServerContext,
  apiKey: string,
  allowActAsEmail: boolean,
): Promise<RequestUser | Refusal> {
  const key = await validateApiKey(apiKey);
  if (!key) return refusal('INVALID_API_KEY', 'The API key is unknown, expired or switched off.');
  if (!scopesAllow(key.scopes, c.req.method)) {
    return refusal('API_KEY_SCOPE', "The API key's scopes don't allow this request.", 403);
  }
  const keyOwner = normalizeEmail(key.ownerEmail);
  const email = normalizeEmail(c.req.header('x-act-as-email') ?? '') || keyOwner;
  const mayAct = allowActAsEmail && INTERNAL_SERVICE_EMAILS.has(keyOwner);
  if (email !== keyOwner && !mayAct) {
    return refusal('ACT_AS_FORBIDDEN', 'This API key may not act for another owner.', 403);
  }
  return { id: (await resolveWebUserIdByEmail(email)) ?? '', email };
}

/** True when the request may go on, else the reply that refuses it. */
export async function applyWorkspaceContext(
  c: ServerContext,
  actor: RequestUser,
): Promise<true | Response> {
  const workspace = await resolveWorkspaceContext(c, actor);
  if ('code' in workspace) return refuse(c, workspace);
  c.set('actor', actor);
  c.set('workspace', workspace);
  c.set('orvantaWebUser', { id: workspace.ownerUserId, email: workspace.ownerEmail });
  if (workspace.workspaceId) c.header('X-Workspace-Id', workspace.workspaceId);
  c.header('X-Workspace-Role', workspace.role);
  return true;
}

async function resolveWorkspaceContext(
  c: ServerContext,
  actor: RequestUser,
): Promise<WorkspaceContext | Refusal> {
  const { method, path } = c.req;
  const workspaceId = c.req.header(WORKSPACE_HEADER)?.trim();
  if (!workspaceId || isPersonalPath({ path })) return ownAccount(actor);
  if (!isUuid(workspaceId)) {
    return refusal('WORKSPACE_INVALID', 'X-Workspace-Id must be a UUID.', 400);
  }
  const seat = await resolveWorkspaceMembership(workspaceId, actor.id);
  if (!seat) {
    return refusal('WORKSPACE_FORBIDDEN', 'You are not a member of this workspace.', 403);
  }
  const isDelegated = seat.ownerUserId !== actor.id;
  const role = isDelegated ? seat.role : 'owner';
  const minimum = minRoleForRequest({ method, path });
  if (!roleAtLeast(role, minimum)) {
    return refusal('WORKSPACE_ROLE_REQUIRED', roleRequired(role, minimum), 403);
  }
  const storeAppIds = isDelegated ? seat.storeAppIds : null;
  return (
    outsideOfSeat(c, storeAppIds) ?? {
      workspaceId: seat.workspaceId,
      ownerUserId: seat.ownerUserId,
      // An account's own address is known; the workspace has only a copy of it.
      ownerEmail: isDelegated ? seat.ownerEmail : actor.email,
      actorUserId: actor.id,
      actorEmail: actor.email,
      role: role as WorkspaceRole,
      isDelegated,
      appScope: isDelegated ? seat.appScope : null,
      storeAppIds,
    }
  );
}

function outsideOfSeat(c: ServerContext, storeAppIds: readonly string[] | null): Refusal | null {
  if (!storeAppIds) return null;
  const named = appIdsInRequest(c);
  if (named.some((id) => !storeAppIds.includes(id))) {
    return refusal(
      'WORKSPACE_APP_FORBIDDEN',
      'Your seat in this workspace is limited to specific apps; this app is not one of them.',
      403,
    );
  }
  const { path } = c.req;
  if (!isAccountLevelPath({ path }) || (named.length > 0 && isAnsweredBySeat({ path })))
    return null;
  return refusal(
    'WORKSPACE_APP_SCOPE_REQUIRED',
    'Your seat in this workspace is limited to specific apps; this account-level feature is not available.',
    403,
  );
}

function ownAccount(actor: RequestUser): WorkspaceContext {
  return {
    workspaceId: null,
    ownerUserId: actor.id,
    ownerEmail: actor.email,
    actorUserId: actor.id,
    actorEmail: actor.email,
    role: 'owner',
    isDelegated: false,
    appScope: null,
    storeAppIds: null,
  };
}

function refusal(code: string, message: string, status: Refusal['status'] = 401): Refusal {
  return { status, code, message };
}

function refuse(c: ServerContext, { code, message, status }: Refusal): Response {
  return error(c, code, message, status);
}
