/** A workspace and its people in the hosted service. */

import type {
  InviteResult,
  MemberChange,
  NewInvite,
  WorkspaceAuditPage,
  WorkspaceRoster,
} from '#common/workspace-team.ts';
import { callOrvantaApi } from '#renderer/data/hosted-api/calls.ts';

const call = <Payload = unknown>(method: string, workspaceId: string, rest = '', body?: object) =>
  callOrvantaApi<Payload>(method, `/workspaces/${workspaceId}${rest}`, body, 'api');

export const rosterKey = (workspaceId = 'none') => ['workspace', workspaceId] as const;

export const fetchRoster = (workspaceId: string) => call<WorkspaceRoster>('GET', workspaceId);

export const renameWorkspace = (workspaceId: string, name: string) =>
  call('PATCH', workspaceId, '', { name });

export const sendInvite = (workspaceId: string, invite: NewInvite) =>
  call<InviteResult>('POST', workspaceId, '/invites', invite);

export const revokeInvite = (workspaceId: string, inviteId: string) =>
  call('DELETE', workspaceId, `/invites/${encodeURIComponent(inviteId)}`);

export const updateMember = (workspaceId: string, userId: string, change: MemberChange) =>
  call('PATCH', workspaceId, `/members/${userId}`, change);

export const removeMember = (workspaceId: string, userId: string) =>
  call('DELETE', workspaceId, `/members/${userId}`);

export const fetchAudit = (workspaceId: string, before: string | null) =>
  call<WorkspaceAuditPage>(
    'GET',
    workspaceId,
    before ? `/audit?before=${encodeURIComponent(before)}` : '/audit',
  );
