/** What the members may see, and what has happened in their workspace, in words. */

import { counted } from '#common/counted.ts';
import type { AppScope, WorkspaceApp, WorkspaceAuditEntry } from '#common/workspace-team.ts';
import { ROLE_LABELS } from './role-labels.ts';

export function describeAppScope(scope: AppScope, apps: readonly WorkspaceApp[]): string {
  if (!scope) return 'All apps';
  const only = scope.length === 1 && apps.find(({ id }) => id === scope[0]);
  return only ? only.name : counted(scope.length, 'app');
}

/** Where nothing more is to be told. */
const ACTION_LABELS: Readonly<Record<string, string>> = {
  'member.left': 'left the workspace',
  'member.removed': 'removed a member',
};

/** Follows the name of who did it. */
export function describeAudit({ action, target }: WorkspaceAuditEntry): string {
  const { email, role, from, to, name } = target;
  const as = role ? ` as ${labelOf(role)}` : '';
  switch (action) {
    case 'member.invited':
      return `invited ${email ?? 'someone'}${as}`;
    case 'member.joined':
      return `joined${as}`;
    case 'member.role_changed': {
      const change = from && to ? ` from ${labelOf(from)} to ${labelOf(to)}` : '';
      return `changed a member's role${change}`;
    }
    case 'member.scope_changed':
      return `limited a member's app access to ${scopeOf(to)}`;
    case 'invite.revoked':
      return `revoked the invite for ${email ?? 'a teammate'}`;
    case 'workspace.renamed':
      return `renamed the workspace to “${name ?? ''}”`;
    default:
      return ACTION_LABELS[action] ?? action;
  }
}

const labelOf = (role: unknown): string => ROLE_LABELS[String(role)] ?? String(role);

function scopeOf(to: unknown): string {
  if (!to) return 'all apps';
  return Array.isArray(to) ? counted(to.length, 'app') : 'selected apps';
}
