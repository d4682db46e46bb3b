/** The people of a workspace, as the hosted service names them. */

import type { LooseRecord } from './loose-values.ts';
import type { WorkspaceRole } from './workspace-roles.ts';

/** Row ids of the apps that somebody may see; null for all, also those added later. */
export type AppScope = string[] | null;

export type WorkspaceMember = {
  userId: string;
  email: string;
  name: string | null;
  role: WorkspaceRole;
  appScope: AppScope;
};

export type WorkspaceInvite = {
  id: string;
  email: string;
  role: WorkspaceRole;
  appScope: AppScope;
  expiresAt: string;
};

export type WorkspaceApp = { id: string; name: string; iconUrl?: string | null };

export type WorkspaceRoster = {
  workspace: { id: string; name: string };
  callerRole: WorkspaceRole;
  members: WorkspaceMember[];
  /** For administrators. */
  invites?: WorkspaceInvite[];
  apps: WorkspaceApp[];
};

export type NewInvite = Pick<WorkspaceInvite, 'email' | 'role' | 'appScope'>;

export type InviteResult = { emailed: boolean; emailError?: string; inviteUrl?: string };

export type MemberChange = Partial<Pick<WorkspaceMember, 'role' | 'appScope'>>;

export type WorkspaceAuditEntry = {
  id: string;
  action: string;
  /** Null for what nobody did, such as an invitation that ran out. */
  actorEmail: string | null;
  target: LooseRecord;
  createdAt: string;
};

/** Newest first; `nextBefore` asks for the next page. */
export type WorkspaceAuditPage = { entries: WorkspaceAuditEntry[]; nextBefore: string | null };
