/** What the members of a workspace may do. */

const ROLE_RANK = { viewer: 0, editor: 1, admin: 2, owner: 3 } as const;

export type WorkspaceRole = keyof typeof ROLE_RANK;

/** A role that isn't one of the four satisfies no minimum. */
export function roleAtLeast(role: string, minimum: WorkspaceRole): boolean {
  return Object.hasOwn(ROLE_RANK, role) && ROLE_RANK[role as WorkspaceRole] >= ROLE_RANK[minimum];
}

/** A workspace keeps the owner whose account it is. */
export const ASSIGNABLE_ROLES = ['admin', 'editor', 'viewer'] as const;

/** Administrators give and take the roles below their own. */
export const rolesGivenBy = (role: WorkspaceRole): readonly WorkspaceRole[] =>
  roleAtLeast(role, 'admin') ? ASSIGNABLE_ROLES.filter((given) => !roleAtLeast(given, role)) : [];
