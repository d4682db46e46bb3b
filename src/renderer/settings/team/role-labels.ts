import type { WorkspaceRole } from '#common/workspace-roles.ts';

/** What a member's role in a workspace is called. */
export const ROLE_LABELS: Readonly<Record<string, string>> = {
  owner: 'Owner',
  admin: 'Admin',
  editor: 'Editor',
  viewer: 'Viewer',
} satisfies Record<WorkspaceRole, string>;
