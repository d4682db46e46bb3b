/** A workspace and its people in the hosted service. */

import type {
  InviteResult,
  MemberChange,
  NewInvite,
  WorkspaceAuditPage,
  WorkspaceRoster,
} from '../workspace-team.ts';
import { coreRoute } from './route.ts';

type OfWorkspace = { workspaceId: string };
type OfMember = OfWorkspace & { userId: string };

export const workspaceRoutes = {
  getRoster: coreRoute<OfWorkspace, WorkspaceRoster>()('GET', '/workspaces/:workspaceId'),
  renameWorkspace: coreRoute<OfWorkspace & { name: string }, null>()(
    'PATCH',
    '/workspaces/:workspaceId',
  ),
  sendInvite: coreRoute<OfWorkspace & NewInvite, InviteResult>()(
    'POST',
    '/workspaces/:workspaceId/invites',
  ),
  revokeInvite: coreRoute<OfWorkspace & { inviteId: string }, null>()(
    'DELETE',
    '/workspaces/:workspaceId/invites/:inviteId',
  ),
  updateMember: coreRoute<OfMember & MemberChange, null>()(
    'PATCH',
    '/workspaces/:workspaceId/members/:userId',
  ),
  removeMember: coreRoute<OfMember, null>()('DELETE', '/workspaces/:workspaceId/members/:userId'),
  /** The newest first; those before the named one. */
  getAudit: coreRoute<OfWorkspace & { before: string | null }, WorkspaceAuditPage>()(
    'GET',
    '/workspaces/:workspaceId/audit',
  ),
};
