/** The teams of the hosted service: who belongs to a workspace, and who is invited to it. */

import { Hono, type MiddlewareHandler } from 'hono';
import { workspaceRoutes } from '#common/api/workspaces.ts';
import { normalizeEmail } from '#common/email.ts';
import { asArray, type LooseRecord } from '#common/loose-values.ts';
import { rolesGivenBy, type WorkspaceRole } from '#common/workspace-roles.ts';
import type { AppScope } from '#common/workspace-team.ts';
import { area, type Handlers, serve } from '#server/api/area.ts';
import { errorHandler } from '#server/api/errors.ts';
import { refusal, refuseBelow } from '#server/api/requests.ts';
import { applyWorkspaceContext } from '#server/auth/request-auth.ts';
import { cache } from '#server/cache.ts';
import type { LocalDb } from '#server/database/connection.ts';
import {
  error,
  jsonBody,
  ok,
  type Reply,
  type RequestUser,
  type ServerContext,
  type ServerEnv,
} from '#server/http.ts';
import { sendInvitation } from './team-invitations.ts';

const MAX_BODY_BYTES = 64 * 1024;
const MAX_NAME_CHARS = 60;
const LOG_PAGE = 20;
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

type Guest = { email: string; role: WorkspaceRole; app_scope: AppScope };
type Member = Guest & { user_id: string; name: string | null };
type Invitation = Guest & { id: string; expires_at: string };
type App = { id: string; name: string; icon_url: string | null };
type LogEntry = {
  id: string;
  action: string;
  actor_email: string | null;
  target: LooseRecord;
  created_at: string;
};

type UserOf = (authorization: string) => Promise<RequestUser | null>;

/** Below "/v1". */
export function teamRoutes(database: Promise<LocalDb>, userOf: UserOf): Hono<ServerEnv> {
  async function rowsOf<Row extends object>(sql: string, values: unknown[]): Promise<Row[]> {
    return (await (await database).query<Row>(sql, values)).rows;
  }

  const log = (c: ServerContext, action: string, target: LooseRecord) =>
    rowsOf(
      `insert into workspace_audit_log (workspace_id, action, actor_email, target)
       values ($1, $2, $3, $4)`,
      [c.get('workspace').workspaceId, action, c.get('actor').email, target],
    );

  const appsOf = (c: ServerContext) => {
    const { ownerUserId, appScope } = c.get('workspace');
    return rowsOf<App>(
      `select id, app_name || case platform when 'android' then ' (Google Play)' else '' end as name,
              app_icon_url as icon_url
       from user_apps where user_id = $1 and ($2::uuid[] is null or id = any($2::uuid[]))
       order by created_at, name`,
      [ownerUserId, appScope],
    );
  };

  /** What somebody is to see; null for every app. */
  const scopeOf = async (c: ServerContext, given: unknown): Promise<AppScope> => {
    if (given === null) return null;
    const ids = (await appsOf(c)).map(({ id }) => id);
    const scope = asArray(given).map(String);
    if (scope.length > 0 && scope.every((id) => ids.includes(id))) return scope;
    throw refused(400, 'Choose at least one app of this workspace.');
  };

  const memberOf = async (workspaceId: unknown, userId: unknown): Promise<Guest> => {
    const [member] = await rowsOf<Guest>(
      `select m.role, u.email, m.app_scope
       from workspace_members m join auth.users u on u.id = m.user_id
       where m.workspace_id = $1 and m.user_id::text = $2`,
      [workspaceId, userId],
    );
    if (!member) throw refused(404, 'This member has left.');
    return member;
  };
  /** Otherwise it would hold for another minute. */
  const forgetMember = (workspaceId: unknown, userId: unknown) =>
    cache.invalidate(`ws-member:${workspaceId}:${userId}`);

  const handlers: Handlers<typeof workspaceRoutes> = {
    getRoster: async (c, { workspaceId }) => {
      const { role: callerRole } = c.get('workspace');
      const [[workspace], members, invites, apps] = await Promise.all([
        rowsOf<{ id: string; name: string }>('select id, name from workspaces where id = $1', [
          workspaceId,
        ]),
        rowsOf<Member>(
          `select m.user_id, u.email, u.raw_user_meta_data->>'full_name' as name, m.role, m.app_scope
           from workspace_members m join auth.users u on u.id = m.user_id
           where m.workspace_id = $1 order by m.created_at`,
          [workspaceId],
        ),
        rowsOf<Invitation>(
          `select id, email, role, app_scope, expires_at
           from workspace_invites where workspace_id = $1 and expires_at > now() order by created_at`,
          [workspaceId],
        ),
        appsOf(c),
      ]);
      if (!workspace) throw refused(404, 'This workspace is gone.');
      return ok(c, {
        workspace,
        callerRole,
        members: members.map(({ user_id, email, name, role, app_scope }) => ({
          ...{ userId: user_id, email, name, role, appScope: app_scope },
        })),
        ...(rolesGivenBy(callerRole).length > 0 && {
          invites: invites.map(({ id, email, role, app_scope, expires_at }) => ({
            ...{ id, email, role, appScope: app_scope, expiresAt: expires_at },
          })),
        }),
        apps: apps.map(({ id, name, icon_url }) => ({ id, name, iconUrl: icon_url })),
      });
    },

    renameWorkspace: needs('owner', async (c, given) => {
      const name = String(given.name ?? '').trim();
      if (!name || name.length > MAX_NAME_CHARS) {
        throw refused(400, `A name has 1 to ${MAX_NAME_CHARS} characters.`);
      }
      await rowsOf('update workspaces set name = $2 where id = $1', [given.workspaceId, name]);
      await log(c, 'workspace.renamed', { name });
      return ok(c, null);
    }),

    sendInvite: needs('admin', async (c, { workspaceId, role, appScope = null, ...given }) => {
      const email = normalizeEmail(String(given.email ?? ''));
      if (!EMAIL.test(email)) throw refused(400, 'Enter an email address.');
      if (!mayGive(c, role)) throw refused(403, "You can't invite with this role.");
      const scope = await scopeOf(c, appScope);
      const members = await rowsOf(
        `select 1 from workspace_members m join auth.users u on u.id = m.user_id
         where m.workspace_id = $1 and u.email = $2`,
        [workspaceId, email],
      );
      if (members.length > 0) throw refused(409, `${email} is already a member.`);
      await rowsOf('delete from workspace_invites where workspace_id = $1 and email = $2', [
        workspaceId,
        email,
      ]);
      const [invite] = await rowsOf<{ id: string; name: string }>(
        `insert into workspace_invites (workspace_id, email, role, app_scope, expires_at)
         values ($1, $2, $3, $4, now() + interval '7 days')
         returning id, (select name from workspaces where id = $1)`,
        [workspaceId, email, role, scope],
      );
      await log(c, 'member.invited', { email, role });
      const inviteUrl = `${new URL(c.req.url).origin}/invitations/${invite?.id}`;
      const sent = await sendInvitation({
        to: email,
        from: c.get('actor').email,
        workspace: invite?.name ?? '',
        inviteUrl,
      });
      return ok(c, { ...sent, inviteUrl });
    }),

    revokeInvite: needs('admin', async (c, { workspaceId, inviteId }) => {
      const [revoked] = await rowsOf<{ email: string }>(
        'delete from workspace_invites where workspace_id = $1 and id::text = $2 returning email',
        [workspaceId, inviteId],
      );
      if (!revoked) throw refused(404, 'This invitation is gone.');
      await log(c, 'invite.revoked', revoked);
      return ok(c, null);
    }),

    updateMember: needs('admin', async (c, { workspaceId, userId, ...changes }) => {
      const { email, ...before } = await memberOf(workspaceId, userId);
      const { role = before.role, appScope = before.app_scope } = changes;
      if (!mayGive(c, before.role) || !mayGive(c, role)) {
        throw refused(403, "You can't change this member.");
      }
      const scope = await scopeOf(c, appScope);
      await rowsOf(
        `update workspace_members set role = $3, app_scope = $4
         where workspace_id = $1 and user_id::text = $2`,
        [workspaceId, userId, role, scope],
      );
      forgetMember(workspaceId, userId);
      if (role !== before.role) {
        await log(c, 'member.role_changed', { email, from: before.role, to: role });
      }
      if (String(scope) !== String(before.app_scope)) {
        await log(c, 'member.scope_changed', { email, from: before.app_scope, to: scope });
      }
      return ok(c, null);
    }),

    removeMember: async (c, { workspaceId, userId }) => {
      const { email, role } = await memberOf(workspaceId, userId);
      if (role === 'owner') throw refused(403, "The owner can't leave the workspace.");
      const isLeaving = userId === c.get('actor').id;
      if (!isLeaving && !mayGive(c, role)) throw refused(403, "You can't remove this member.");
      await rowsOf('delete from workspace_members where workspace_id = $1 and user_id::text = $2', [
        workspaceId,
        userId,
      ]);
      forgetMember(workspaceId, userId);
      await log(c, isLeaving ? 'member.left' : 'member.removed', { email });
      return ok(c, null);
    },

    getAudit: needs('admin', async (c, { workspaceId, before = null }) => {
      const rows = await rowsOf<LogEntry>(
        `select id::text, action, actor_email, target, created_at
         from workspace_audit_log where workspace_id = $1 and ($2::bigint is null or id < $2::bigint)
         order by workspace_audit_log.id desc limit ${LOG_PAGE + 1}`,
        [workspaceId, before],
      );
      const entries = rows
        .slice(0, LOG_PAGE)
        .map(({ id, action, actor_email, target, created_at }) => ({
          ...{ id, action, actorEmail: actor_email, target, createdAt: created_at },
        }));
      return ok(c, {
        entries,
        nextBefore: rows.length > LOG_PAGE ? (entries.at(-1)?.id ?? null) : null,
      });
    }),
  };

  const inWorkspace: MiddlewareHandler<ServerEnv> = async (c, next) => {
    const user = await userOf(c.req.header('authorization') ?? '');
    if (!user) return error(c, 'AUTH_REQUIRED', 'Please sign in again.', 401);
    const applied = await applyWorkspaceContext(c, user);
    if (applied !== true) return applied;
    if (c.get('workspace').workspaceId === c.req.param('workspaceId')) return next();
    throw refused(403, 'You work in another workspace.');
  };

  const app = new Hono<ServerEnv>().onError(errorHandler);
  serve(
    app,
    area(workspaceRoutes, async () => handlers),
    jsonBody(MAX_BODY_BYTES),
    inWorkspace,
  );
  return app;
}

const refused = (status: number, message: string) => refusal('WORKSPACE_REFUSED', message, status);

/** For this role and those above it. */
const needs =
  <Given, Data>(
    role: WorkspaceRole,
    handle: (c: ServerContext, given: Given) => Promise<Reply<Data>>,
  ) =>
  async (c: ServerContext, given: Given): Promise<Reply<Data>> =>
    refuseBelow(c, role) ?? handle(c, given);

const mayGive = (c: ServerContext, role: unknown): boolean =>
  rolesGivenBy(c.get('workspace').role).some((given) => given === role);
