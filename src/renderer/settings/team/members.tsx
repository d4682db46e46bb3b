import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { rolesGivenBy } from '#common/workspace-roles.ts';
import type {
  AppScope,
  MemberChange,
  WorkspaceMember,
  WorkspaceRoster,
} from '#common/workspace-team.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { DeleteButton } from '#renderer/ui/overlays/delete-button.tsx';
import { SettingsGroup } from '#renderer/ui/settings-page.tsx';
import { AppScopePicker, RoleSelect } from './choices.tsx';
import { ROLE_LABELS } from './role-labels.ts';
import { describeAppScope } from './sentences.ts';
import { removeMember, updateMember } from './team-api.ts';

type MembersProps = {
  roster: WorkspaceRoster;
  /** Who is signed in. */
  userId: string;
  onChanged: () => Promise<void>;
};

export function Members({ roster, userId, onChanged }: MembersProps) {
  return (
    <SettingsGroup title="Members">
      {roster.members.map((member) => (
        <MemberRow
          key={member.userId}
          member={member}
          roster={roster}
          isSelf={member.userId === userId}
          onChanged={onChanged}
        />
      ))}
    </SettingsGroup>
  );
}

type MemberRowProps = {
  member: WorkspaceMember;
  roster: WorkspaceRoster;
  isSelf: boolean;
  onChanged: () => Promise<void>;
};

function MemberRow({ member, roster, isSelf, onChanged }: MemberRowProps) {
  const { userId, email, name, role, appScope } = member;
  const { workspace, callerRole, apps } = roster;
  const [isEditing, setIsEditing] = useState(false);
  const change = useMutation({
    mutationFn: (asked: MemberChange) => updateMember(workspace.id, userId, asked),
    onSuccess: async () => {
      await onChanged();
      setIsEditing(false);
    },
  });
  const roles = rolesGivenBy(callerRole);
  const isManaged = roles.includes(role) && !isSelf;
  const title = name || email;
  return (
    <div className="grid gap-3">
      <div className="flex items-center justify-between gap-4">
        <div className="min-w-0">
          <p className="flex items-baseline gap-2">
            <span title={title} className="truncate font-medium">
              {title}
            </span>
            {isSelf && <span className="text-label text-muted">You</span>}
          </p>
          <p title={email} className="truncate text-label text-muted">
            {name && `${email} · `}
            {describeAppScope(appScope, apps)}
          </p>
        </div>
        {isManaged ? (
          <div className="flex shrink-0 items-center gap-1">
            <Button
              variant="ghost"
              size="sm"
              aria-expanded={isEditing}
              onClick={() => setIsEditing(!isEditing)}
            >
              App access
            </Button>
            <RoleSelect
              size="sm"
              aria-label={`Role of ${title}`}
              value={role}
              roles={roles}
              disabled={change.isPending}
              onChange={(chosen) => chosen !== role && change.mutate({ role: chosen })}
            />
            <DeleteButton
              label={`Remove ${title}`}
              title={`Remove ${title}?`}
              description={`They lose access to ${workspace.name} at once.`}
              confirmLabel="Remove"
              run={async () => {
                await removeMember(workspace.id, userId);
                await onChanged();
              }}
            />
          </div>
        ) : (
          <span className="text-muted">{ROLE_LABELS[role] ?? role}</span>
        )}
      </div>
      {isEditing && (
        <AppAccess
          roster={roster}
          saved={appScope}
          isSaving={change.isPending}
          onSave={(scope) => change.mutate({ appScope: scope })}
          onClose={() => setIsEditing(false)}
        />
      )}
      <Failure
        error={change.error}
        otherwise={`Could not change ${change.variables?.role ? 'role' : 'app access'}.`}
      />
    </div>
  );
}

type AppAccessProps = {
  roster: WorkspaceRoster;
  saved: AppScope;
  isSaving: boolean;
  onSave: (scope: AppScope) => void;
  onClose: () => void;
};

const isSameScope = (one: AppScope, other: AppScope): boolean =>
  one === null || other === null
    ? one === other
    : one.length === other.length && one.every((id) => other.includes(id));

function AppAccess({ roster, saved, isSaving, onSave, onClose }: AppAccessProps) {
  const [scope, setScope] = useState(saved);
  return (
    <div className="grid gap-3">
      <AppScopePicker apps={roster.apps} scope={scope} onChange={setScope} disabled={isSaving} />
      <div className="flex gap-2">
        <Button
          variant="soft"
          size="sm"
          disabled={scope?.length === 0}
          isBusy={isSaving}
          onClick={() => (isSameScope(scope, saved) ? onClose() : onSave(scope))}
        >
          Save
        </Button>
        <Button variant="ghost" size="sm" disabled={isSaving} onClick={onClose}>
          Cancel
        </Button>
      </div>
    </div>
  );
}
