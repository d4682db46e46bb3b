/** Whom a request acts for: the caller's own account, or another owner's workspace. */

import type { WorkspaceRole } from '#common/workspace-roles.ts';

export type WorkspaceContext = {
  /** Null for the caller's own account. */
  workspaceId: string | null;
  ownerUserId: string;
  ownerEmail: string;
  actorUserId: string;
  actorEmail: string;
  role: WorkspaceRole;
  isDelegated: boolean;
  /** Ids of the `user_apps` rows that the seat is limited to; null means every app. */
  appScope: string[] | null;
  /** Every identifier that names an allowed app; null means no limit. */
  storeAppIds: string[] | null;
};

export const roleRequired = (role: string, minimum: WorkspaceRole): string =>
  `This action requires the ${minimum} role in the workspace (you are ${role}).`;
