import type { WorkspaceRoster } from '#common/workspace-team.ts';
import { switchWorkspace, useWorkspaceStore } from '#renderer/data/workspaces.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { SettingsGroup } from '#renderer/ui/settings-page.tsx';
import { removeMember } from './team-api.ts';

type LeaveWorkspaceProps = {
  workspace: WorkspaceRoster['workspace'];
  userId: string;
  onLeft: () => Promise<void>;
};

export function LeaveWorkspace({ workspace, userId, onLeft }: LeaveWorkspaceProps) {
  const leave = async () => {
    await removeMember(workspace.id, userId);
    const own = useWorkspaceStore.getState().workspaces.find(({ isOwn }) => isOwn);
    // With the owner every screen changes, and none keeps what it has loaded.
    if (own) await switchWorkspace(own.id);
    await onLeft();
  };
  return (
    <SettingsGroup
      title="Leave workspace"
      description={`You'll lose access to ${workspace.name}. The owner can invite you again later.`}
      plain
    >
      <ConfirmDialog
        trigger={
          <Button variant="destructive" size="sm" className="self-start">
            Leave workspace
          </Button>
        }
        title={`Leave ${workspace.name}?`}
        description="You'll be switched back to your own workspace."
        confirmLabel="Leave"
        run={leave}
      />
    </SettingsGroup>
  );
}
