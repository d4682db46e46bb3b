import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import type { WorkspaceRoster } from '#common/workspace-team.ts';
import { switchWorkspace, useWorkspaceStore } from '#renderer/data/workspaces.ts';
import { Button } from '#renderer/ui/controls.tsx';
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
  AlertDialogTrigger,
} from '#renderer/ui/overlays/alert-dialog.tsx';
import { SettingsGroup } from '#renderer/ui/settings-page.tsx';
import { getErrorMessage, InlineError, Spinner } from '#renderer/ui/states.tsx';
import { removeMember } from './team-api.ts';

type LeaveWorkspaceProps = {
  workspace: WorkspaceRoster['workspace'];
  userId: string;
  onLeft: () => Promise<void>;
};

export function LeaveWorkspace({ workspace, userId, onLeft }: LeaveWorkspaceProps) {
  const [isOpen, setIsOpen] = useState(false);
  const leave = useMutation({
    mutationFn: () => removeMember(workspace.id, userId),
    onSuccess: async () => {
      const own = useWorkspaceStore.getState().workspaces.find(({ isOwn }) => isOwn);
      // With the owner every screen changes, and none keeps what it has loaded.
      if (own) await switchWorkspace(own.id);
      await onLeft();
    },
  });
  const failure = leave.error && (
    <InlineError className="justify-start">
      {getErrorMessage(leave.error) ?? 'Could not leave workspace.'}
    </InlineError>
  );
  return (
    <SettingsGroup
      title="Leave workspace"
      description={`You'll lose access to ${workspace.name}. The owner can invite you again later.`}
      plain
    >
      <AlertDialog
        open={isOpen}
        onOpenChange={(open) => {
          if (!leave.isPending) setIsOpen(open);
        }}
      >
        <AlertDialogTrigger asChild>
          <Button variant="destructive" size="sm" className="self-start">
            Leave workspace
          </Button>
        </AlertDialogTrigger>
        <AlertDialogContent size="sm">
          <AlertDialogHeader>
            <AlertDialogTitle>Leave {workspace.name}?</AlertDialogTitle>
            <AlertDialogDescription>
              You'll be switched back to your own workspace.
            </AlertDialogDescription>
            {failure}
          </AlertDialogHeader>
          <AlertDialogFooter>
            <AlertDialogCancel disabled={leave.isPending}>Cancel</AlertDialogCancel>
            <AlertDialogAction
              variant="destructive"
              disabled={leave.isPending}
              onClick={(event) => {
                event.preventDefault();
                leave.mutate();
              }}
            >
              {leave.isPending && <Spinner />}
              Leave
            </AlertDialogAction>
          </AlertDialogFooter>
        </AlertDialogContent>
      </AlertDialog>
      {failure}
    </SettingsGroup>
  );
}
