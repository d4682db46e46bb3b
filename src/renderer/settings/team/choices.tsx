/** What a member or an invitation gets: a role, and the apps that it reaches. */

import { useId } from 'react';
import type { WorkspaceRole } from '#common/workspace-roles.ts';
import type { AppScope, WorkspaceApp } from '#common/workspace-team.ts';
import {
  Checkbox,
  SegmentedControl,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '#renderer/ui/controls.tsx';
import { findable } from '#renderer/ui/findable.ts';
import { AppIconThumb } from '#renderer/ui/states.tsx';
import { ROLE_LABELS } from './role-labels.ts';

type RoleSelectProps = {
  value: WorkspaceRole;
  roles: readonly WorkspaceRole[];
  onChange: (role: WorkspaceRole) => void;
  disabled?: boolean;
  size?: 'default' | 'sm';
  id?: string;
  'aria-label'?: string;
};

export function RoleSelect({
  value,
  roles,
  onChange,
  disabled,
  'aria-label': label = 'Role',
  ...trigger
}: RoleSelectProps) {
  return (
    <Select
      value={value}
      disabled={disabled}
      onValueChange={(role) => role && onChange(role as WorkspaceRole)}
    >
      <SelectTrigger aria-label={label} className="w-28" {...trigger}>
        <SelectValue>{ROLE_LABELS[value] ?? value}</SelectValue>
      </SelectTrigger>
      <SelectContent>
        {roles.map((role) => (
          <SelectItem key={role} value={role}>
            {ROLE_LABELS[role]}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  );
}

type AppScopePickerProps = {
  apps: readonly WorkspaceApp[];
  scope: AppScope;
  onChange: (scope: AppScope) => void;
  disabled?: boolean;
};

/** An empty list is a choice that isn't made yet. */
export function AppScopePicker({ apps, scope, onChange, disabled }: AppScopePickerProps) {
  const id = useId();
  return (
    <div className="grid justify-items-start gap-2">
      <SegmentedControl
        aria-label="App access"
        value={scope ? 'some' : 'all'}
        onValueChange={(value) => onChange(value === 'some' ? [] : null)}
        disabled={disabled}
        options={[
          { value: 'all', label: 'All apps' },
          { value: 'some', label: 'Only selected apps', disabled: apps.length === 0 },
        ]}
      />
      {!scope && <p className="text-label text-muted">Includes apps added later.</p>}
      {scope && apps.length === 0 && (
        <p className="text-label text-muted">No apps in this workspace yet.</p>
      )}
      {scope && apps.length > 0 && (
        <ul className="max-h-60 w-full overflow-y-auto rounded-control border border-border py-1">
          {findable(apps, ({ name }) => name).map((app) => (
            <li key={app.id}>
              <label
                htmlFor={`${id}${app.id}`}
                className="flex items-center gap-2.5 px-3 py-1.5 hover:bg-muted"
              >
                <Checkbox
                  id={`${id}${app.id}`}
                  checked={scope.includes(app.id)}
                  disabled={disabled}
                  onCheckedChange={(isTicked) => {
                    const others = scope.filter((one) => one !== app.id);
                    onChange(isTicked ? [...others, app.id] : others);
                  }}
                />
                <AppMark app={app} />
                <span title={app.name} className="truncate">
                  {app.name}
                </span>
              </label>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

function AppMark({ app: { name, iconUrl } }: { app: WorkspaceApp }) {
  if (iconUrl) return <AppIconThumb src={iconUrl} isLive className="size-5" />;
  return (
    <span
      aria-hidden
      className="grid size-5 shrink-0 place-items-center rounded-control bg-muted text-label text-muted"
    >
      {name.charAt(0)}
    </span>
  );
}
