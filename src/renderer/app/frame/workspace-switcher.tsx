import { Check, ChevronsUpDown } from 'lucide-react';
import { counted } from '#common/counted.ts';
import { supabase, useSession } from '#renderer/data/session.ts';
import {
  loadWorkspaces,
  switchWorkspace,
  useWorkspaceStore,
  type WorkspaceSummary,
} from '#renderer/data/workspaces.ts';
import { ROLE_LABELS } from '#renderer/settings/team/role-labels.ts';
import { cx } from '#renderer/ui/cx.ts';
import { SidebarTooltip } from '#renderer/ui/layout/sidebar-tooltip.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#renderer/ui/overlays/menu.tsx';
import { Avatar, AvatarFallback } from './avatar.tsx';

/** Whose workspace it is, and what the user may do and see in it. */
export function describeWorkspace(workspace: WorkspaceSummary): string {
  if (workspace.isOwn) return 'Your workspace';
  const role = ROLE_LABELS[workspace.role] ?? workspace.role;
  const apps = workspace.appScope?.length;
  const scope = apps === undefined ? [] : [counted(apps, 'app')];
  return [workspace.ownerEmail, role, ...scope].join(' · ');
}

export function WorkspaceSwitcher({ isCollapsed }: { isCollapsed: boolean }) {
  const { workspaces, active } = useWorkspaceStore();
  const { sessionUserId } = useSession();
  /** An invitation is accepted in the browser, and nobody tells this window. */
  const lookAgain = (isOpen: boolean) => {
    if (isOpen && sessionUserId) loadWorkspaces(supabase, sessionUserId).catch(console.warn);
  };
  if (!active) return isCollapsed ? null : <span className="flex-1" />;
  return (
    <DropdownMenu onOpenChange={lookAgain}>
      <SidebarTooltip label={active.name} collapsed={isCollapsed}>
        <DropdownMenuTrigger
          aria-label={`Workspace: ${active.name}`}
          className={cx(
            'flex min-w-0 items-center gap-1.5 rounded-control p-1 text-left transition-colors hover:bg-muted',
            !isCollapsed && 'flex-1',
          )}
        >
          <Avatar className="size-6">
            <AvatarFallback>{active.name.charAt(0).toUpperCase()}</AvatarFallback>
          </Avatar>
          {!isCollapsed && (
            <>
              <span className="truncate">{active.name}</span>
              <ChevronsUpDown aria-hidden className="ml-auto size-3.5 shrink-0 text-faint" />
            </>
          )}
        </DropdownMenuTrigger>
      </SidebarTooltip>
      <DropdownMenuContent side="top" className="max-w-80">
        {workspaces.map((workspace) => (
          <DropdownMenuItem key={workspace.id} onClick={() => switchWorkspace(workspace.id)}>
            <span className="grid min-w-0">
              <span className="truncate">{workspace.name}</span>
              <span className="text-label wrap-anywhere text-muted">
                {describeWorkspace(workspace)}
              </span>
            </span>
            {workspace.id === active.id && <Check aria-label="Active" className="ml-auto" />}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
