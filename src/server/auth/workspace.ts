/** Whom a request acts for: the caller's own account, or another owner's workspace. */

const ROLE_RANK = { viewer: 0, editor: 1, admin: 2, owner: 3 } as const;

export type WorkspaceRole = keyof typeof ROLE_RANK;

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

/** A role that isn't one of the four satisfies no minimum. */
export function roleAtLeast(role: string, minimum: WorkspaceRole): boolean {
  return Object.hasOwn(ROLE_RANK, role) && ROLE_RANK[role as WorkspaceRole] >= ROLE_RANK[minimum];
}
