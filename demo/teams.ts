/** The teams of the hosted service: who belongs to a workspace, and who is invited to it. */

import { type Context, Hono, type MiddlewareHandler } from 'hono';
import { normalizeEmail } from '#common/email.ts';
import { asArray, type LooseRecord } from '#common/loose-values.ts';
import { rolesGivenBy, type WorkspaceRole } from '#common/workspace-roles.ts';
import type {
  AppScope,
  InviteResult,
  WorkspaceApp,
  WorkspaceAuditEntry,
  WorkspaceAuditPage,
  WorkspaceInvite,
  WorkspaceMember,
  WorkspaceRoster,
} from '#common/workspace-team.ts';
import { refuseBelow } from '#server/api/requests.ts';
import { applyWorkspaceContext } from '#server/auth/request-auth.ts';
import { cache } from '#server/cache.ts';
import type { LocalDb } from '#server/database/connection.ts';
import {
  error,
  jsonBody,
  ok,
  type RequestUser,
  type ServerContext,
  type ServerEnv,
} from '#server/http.ts';
import { sendInvitation } from './team-invitations.ts';

const MAX_BODY_BYTES = 64 * 1024;
const MAX_NAME_CHARS = 60;
const LOG_PAGE = 20;
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

type UserOf = (authorization: string) => Promise<RequestUser | null>;

export function teamRoutes(database: Promise<LocalDb>, userOf: UserOf): Hono<ServerEnv> {
  async function rowsOf<Row extends object>(sql: string, values: unknown[]): Promise<Row[]> {
    return (await (await database).query<Row>(sql, values)).rows;
  }

  const log = (c: ServerContext, action: string, target: LooseRecord) =>
    rowsOf(
      `insert into workspace_audit_log (workspace_id, action, actor_email, target)
       values ($1, $2, $3, $4)`,
      [teamOf(c), action, c.get('actor').email, target],
    );

  const appsOf = (c: ServerContext) => {
    const { ownerUserId, appScope } = c.get('workspace');
    return rowsOf<WorkspaceApp>(
      `select id, app_name || case platform when 'android' then ' (Google Play)' else '' end as name,
              app_icon_url as "iconUrl"
       from user_apps where user_id = $1 and ($2::uuid[] is null or id = any($2::uuid[]))
       order by created_at, name`,
      [ownerUserId, appScope],
    );
  };

  /** What is wrong with an access that somebody is to get. */
  const faultOfScope = async (c: ServerContext, scope: unknown) => {
    if (scope === null) return null;
    const ids = (await appsOf(c)).map(({ id }) => id);
    const given = asArray(scope);
    if (given.length > 0 && given.every((id) => ids.includes(String(id)))) return null;
    return refuse(c, 400, 'Choose at least one app of this workspace.');
  };

  const app = new Hono<ServerEnv>();
  app.use('/:team/*', jsonBody(MAX_BODY_BYTES), async (c, next) => {
    const user = await userOf(c.req.header('authorization') ?? '');
    if (!user) return error(c, 'AUTH_REQUIRED', 'Please sign in again.', 401);
    const applied = await applyWorkspaceContext(c, user);
    if (applied !== true) return applied;
    if (c.get('workspace').workspaceId === teamOf(c)) return next();
    return refuse(c, 403, 'You work in another workspace.');
  });

  app.get('/:team', async (c) => {
    const { role } = c.get('workspace');
    const [[workspace], members, invites, apps] = await Promise.all([
      rowsOf<WorkspaceRoster['workspace']>('select id, name from workspaces where id = $1', [
        teamOf(c),
      ]),
      rowsOf<WorkspaceMember>(
        `select m.user_id as "userId", u.email, u.raw_user_meta_data->>'full_name' as name, m.role,
                m.app_scope as "appScope"
         from workspace_members m join auth.users u on u.id = m.user_id
         where m.workspace_id = $1 order by m.created_at`,
        [teamOf(c)],
      ),
      rowsOf<WorkspaceInvite>(
        `select id, email, role, app_scope as "appScope", expires_at as "expiresAt"
         from workspace_invites where workspace_id = $1 and expires_at > now() order by created_at`,
        [teamOf(c)],
      ),
      appsOf(c),
    ]);
    if (!workspace) return refuse(c, 404, 'This workspace is gone.');
    const forAdmins = rolesGivenBy(role).length > 0 && { invites };
    return ok<WorkspaceRoster>(c, { workspace, callerRole: role, members, ...forAdmins, apps });
  });

  app.patch('/:team', needs('owner'), async (c) => {
    const name = String(c.get('body').name ?? '').trim();
    if (!name || name.length > MAX_NAME_CHARS) {
      return refuse(c, 400, `A name has 1 to ${MAX_NAME_CHARS} characters.`);
    }
    await rowsOf('update workspaces set name = $2 where id = $1', [teamOf(c), name]);
    await log(c, 'workspace.renamed', { name });
    return ok(c, null);
  });

  app.post('/:team/invites', needs('admin'), async (c) => {
    const { role, appScope = null, ...body } = c.get('body');
    const email = normalizeEmail(String(body.email ?? ''));
    if (!EMAIL.test(email)) return refuse(c, 400, 'Enter an email address.');
    if (!mayGive(c, role)) return refuse(c, 403, "You can't invite with this role.");
    const fault = await faultOfScope(c, appScope);
    if (fault) return fault;
    const members = await rowsOf(
      `select 1 from workspace_members m join auth.users u on u.id = m.user_id
       where m.workspace_id = $1 and u.email = $2`,
      [teamOf(c), email],
    );
    if (members.length > 0) return refuse(c, 409, `${email} is already a member.`);
    await rowsOf('delete from workspace_invites where workspace_id = $1 and email = $2', [
      teamOf(c),
      email,
    ]);
    const [invite] = await rowsOf<{ id: string; name: string }>(
      `insert into workspace_invites (workspace_id, email, role, app_scope, expires_at)
       values ($1, $2, $3, $4, now() + interval '7 days')
       returning id, (select name from workspaces where id = $1)`,
      [teamOf(c), email, role, appScope],
    );
    await log(c, 'member.invited', { email, role });
    const inviteUrl = `${new URL(c.req.url).origin}/invitations/${invite?.id}`;
    const sent = await sendInvitation({
      to: email,
      from: c.get('actor').email,
      workspace: invite?.name ?? '',
      inviteUrl,
    });
    return ok<InviteResult>(c, { ...sent, inviteUrl });
  });

  app.delete('/:team/invites/:invite', needs('admin'), async (c) => {
    const [revoked] = await rowsOf<{ email: string }>(
      'delete from workspace_invites where workspace_id = $1 and id::text = $2 returning email',
      [teamOf(c), c.req.param('invite')],
    );
    if (!revoked) return refuse(c, 404, 'This invitation is gone.');
    await log(c, 'invite.revoked', revoked);
    return ok(c, null);
  });

  const seatOf = async (c: ServerContext) => {
    const [seat] = await rowsOf<{ role: WorkspaceRole; email: string; appScope: AppScope }>(
      `select m.role, u.email, m.app_scope as "appScope"
       from workspace_members m join auth.users u on u.id = m.user_id
       where m.workspace_id = $1 and m.user_id::text = $2`,
      [teamOf(c), c.req.param('member')],
    );
    return seat;
  };
  /** Otherwise it would hold for another minute. */
  const forgetSeat = (c: Context) =>
    cache.invalidate(`ws-member:${c.req.param('team')}:${c.req.param('member')}`);

  app.patch('/:team/members/:member', needs('admin'), async (c) => {
    const seat = await seatOf(c);
    if (!seat) return refuse(c, 404, 'This member has left.');
    const { role = seat.role, appScope = seat.appScope } = c.get('body');
    if (!mayGive(c, seat.role) || !mayGive(c, role)) {
      return refuse(c, 403, "You can't change this member.");
    }
    const fault = await faultOfScope(c, appScope);
    if (fault) return fault;
    await rowsOf(
      `update workspace_members set role = $3, app_scope = $4
       where workspace_id = $1 and user_id::text = $2`,
      [teamOf(c), c.req.param('member'), role, appScope],
    );
    forgetSeat(c);
    const { email } = seat;
    if (role !== seat.role) {
      await log(c, 'member.role_changed', { email, from: seat.role, to: role });
    }
    if (String(appScope) !== String(seat.appScope)) {
      await log(c, 'member.scope_changed', { email, from: seat.appScope, to: appScope });
    }
    return ok(c, null);
  });

  app.delete('/:team/members/:member', async (c) => {
    const seat = await seatOf(c);
    if (!seat) return refuse(c, 404, 'This member has left.');
    if (seat.role === 'owner') return refuse(c, 403, "The owner can't leave the workspace.");
    const isLeaving = c.req.param('member') === c.get('actor').id;
    if (!isLeaving && !mayGive(c, seat.role)) {
      return refuse(c, 403, "You can't remove this member.");
    }
    await rowsOf('delete from workspace_members where workspace_id = $1 and user_id::text = $2', [
      teamOf(c),
      c.req.param('member'),
    ]);
    forgetSeat(c);
    await log(c, isLeaving ? 'member.left' : 'member.removed', { email: seat.email });
    return ok(c, null);
  });

  app.get('/:team/audit', needs('admin'), async (c) => {
    const entries = await rowsOf<WorkspaceAuditEntry>(
      `select id::text, action, actor_email as "actorEmail", target, created_at as "createdAt"
       from workspace_audit_log where workspace_id = $1 and ($2::bigint is null or id < $2::bigint)
       order by workspace_audit_log.id desc limit ${LOG_PAGE + 1}`,
      [teamOf(c), c.req.query('before') ?? null],
    );
    const page = entries.slice(0, LOG_PAGE);
    const nextBefore = entries.length > LOG_PAGE ? (page.at(-1)?.id ?? null) : null;
    return ok<WorkspaceAuditPage>(c, { entries: page, nextBefore });
  });
  return app;
}

const teamOf = (c: Context): string => c.req.param('team') ?? '';

const refuse = (c: Context, status: 400 | 403 | 404 | 409, message: string) =>
  error(c, 'WORKSPACE_REFUSED', message, status);

const needs =
  (role: WorkspaceRole): MiddlewareHandler<ServerEnv> =>
  async (c, next) =>
    refuseBelow(c, role) ?? next();

const mayGive = (c: ServerContext, role: unknown): boolean =>
  rolesGivenBy(c.get('workspace').role).some((given) => given === role);
