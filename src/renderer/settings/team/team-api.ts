/** A workspace and its people in the hosted service. */

import { workspaceRoutes as routes } from '#common/api/workspaces.ts';
import type { MemberChange, NewInvite } from '#common/workspace-team.ts';
import { callApi } from '#renderer/data/api/call.ts';

export const rosterKey = (workspaceId = 'none') => ['workspace', workspaceId] as const;

export const fetchRoster = (workspaceId: string) => callApi(routes.getRoster, { workspaceId });

export const renameWorkspace = (workspaceId: string, name: string) =>
  callApi(routes.renameWorkspace, { workspaceId, name });

export const sendInvite = (workspaceId: string, invite: NewInvite) =>
  callApi(routes.sendInvite, { workspaceId, ...invite });

export const revokeInvite = (workspaceId: string, inviteId: string) =>
  callApi(routes.revokeInvite, { workspaceId, inviteId });

export const updateMember = (workspaceId: string, userId: string, change: MemberChange) =>
  callApi(routes.updateMember, { workspaceId, userId, ...change });

export const removeMember = (workspaceId: string, userId: string) =>
  callApi(routes.removeMember, { workspaceId, userId });

export const fetchAudit = (workspaceId: string, before: string | null) =>
  callApi(routes.getAudit, { workspaceId, before });
