/** The people of the workspace in use. */

import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { rolesGivenBy } from '#common/workspace-roles.ts';
import type { WorkspaceRoster } from '#common/workspace-team.ts';
import { useSession } from '#renderer/data/session.ts';
import { useWorkspaceStore } from '#renderer/data/workspaces.ts';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Field } from '#renderer/ui/field.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { SettingsGroup } from '#renderer/ui/settings-page.tsx';
import { EmptyState, LoadingState } from '#renderer/ui/states.tsx';
import { Activity } from './activity.tsx';
import { InviteTeammates, PendingInvites } from './invitations.tsx';
import { LeaveWorkspace } from './leave-workspace.tsx';
import { Members } from './members.tsx';
import { fetchRoster, renameWorkspace, rosterKey } from './team-api.ts';

type TeamPanelProps = {
  onWorkspaceChanged: () => Promise<void>;
  onLeft: () => Promise<void>;
};

export function TeamPanel({ onWorkspaceChanged, onLeft }: TeamPanelProps) {
  const { user } = useSession();
  const { active, isLoading } = useWorkspaceStore();
  const queryClient = useQueryClient();
  const queryKey = rosterKey(active?.id);
  const query = useQuery({
    queryKey,
    queryFn: () => fetchRoster(active?.id ?? ''),
    enabled: active !== null,
    staleTime: 0,
  });
  const changed = async () => {
    // The change itself is made: a list that doesn't load now says so where it stands.
    await Promise.allSettled([queryClient.invalidateQueries({ queryKey }), onWorkspaceChanged()]);
  };
  if (!active && isLoading) return <LoadingState />;
  if (!active || !user) {
    return <EmptyState tone="dashed" dense title="No workspace found for this account" />;
  }
  return (
    <QueryView query={query} failure="Couldn't load members" dense>
      {(roster) => {
        const { workspace, callerRole } = roster;
        const isAdmin = rolesGivenBy(callerRole).length > 0;
        return (
          <>
            <WorkspaceName key={workspace.name} roster={roster} onChanged={changed} />
            {isAdmin && <InviteTeammates roster={roster} onChanged={changed} />}
            <Members roster={roster} userId={user.id} onChanged={changed} />
            {isAdmin && <PendingInvites roster={roster} onChanged={changed} />}
            {isAdmin && <Activity workspaceId={workspace.id} />}
            {callerRole !== 'owner' && (
              <LeaveWorkspace workspace={workspace} userId={user.id} onLeft={onLeft} />
            )}
          </>
        );
      }}
    </QueryView>
  );
}

const MAX_NAME_CHARS = 60;

type WorkspaceNameProps = { roster: WorkspaceRoster; onChanged: () => Promise<void> };

function WorkspaceName({ roster, onChanged }: WorkspaceNameProps) {
  const { workspace, callerRole } = roster;
  const [typed, setTyped] = useState(workspace.name);
  const name = typed.trim();
  const rename = useMutation({
    mutationFn: () => renameWorkspace(workspace.id, name),
    onSuccess: onChanged,
  });
  const isOwner = callerRole === 'owner';
  const canSave = name !== '' && name !== workspace.name && !rename.isPending;
  return (
    <SettingsGroup
      title="Workspace"
      description="The name your teammates see in the switcher and in invite emails."
      plain
    >
      <form
        className="grid gap-2"
        onSubmit={(event) => {
          event.preventDefault();
          if (canSave) rename.mutate();
        }}
      >
        <Field label="Name" hint={isOwner ? undefined : 'Only the owner can rename the workspace.'}>
          {(described) => (
            <div className="flex gap-2">
              <Input
                {...described}
                value={typed}
                maxLength={MAX_NAME_CHARS}
                disabled={!isOwner}
                onChange={({ target }) => {
                  setTyped(target.value);
                  rename.reset();
                }}
              />
              {isOwner && (
                <Button type="submit" variant="soft" disabled={!canSave} isBusy={rename.isPending}>
                  Save
                </Button>
              )}
            </div>
          )}
        </Field>
        <Failure error={rename.error} otherwise="Could not rename workspace." />
      </form>
    </SettingsGroup>
  );
}
