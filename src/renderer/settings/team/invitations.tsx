/** Inviting somebody, and the invitations that nobody has accepted yet. */

import { useMutation } from '@tanstack/react-query';
import { Check, Copy } from 'lucide-react';
import { useState } from 'react';
import { normalizeEmail } from '#common/email.ts';
import { rolesGivenBy, type WorkspaceRole } from '#common/workspace-roles.ts';
import type {
  AppScope,
  InviteResult,
  NewInvite,
  WorkspaceInvite,
  WorkspaceRoster,
} from '#common/workspace-team.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { useCopy } from '#renderer/ui/copy-button.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Field, TextField } from '#renderer/ui/field.tsx';
import { formatDay } from '#renderer/ui/formatters.ts';
import { SettingsGroup } from '#renderer/ui/settings-page.tsx';
import { FeedbackBanner } from '#renderer/ui/states.tsx';
import { AppScopePicker, RoleSelect } from './choices.tsx';
import { ROLE_LABELS } from './role-labels.ts';
import { describeAppScope } from './sentences.ts';
import { revokeInvite, sendInvite } from './team-api.ts';

const ROLE_DESCRIPTIONS: Readonly<Record<WorkspaceRole, string>> = {
  owner: 'The owner of the account.',
  admin: 'Admins manage members, connected accounts and settings, and do all that editors do.',
  editor: 'Editors change apps, keywords and reports, and decide on proposed actions.',
  viewer: 'Viewers see everything and change nothing.',
};

type GroupProps = { roster: WorkspaceRoster; onChanged: () => Promise<void> };

export function InviteTeammates({ roster, onChanged }: GroupProps) {
  const { workspace, callerRole, apps } = roster;
  const [typed, setTyped] = useState('');
  const [role, setRole] = useState<WorkspaceRole>('editor');
  const [appScope, setAppScope] = useState<AppScope>(null);
  const invite = useMutation({
    mutationFn: (asked: NewInvite) => sendInvite(workspace.id, asked),
    onSuccess: () => {
      setTyped('');
      setAppScope(null);
      return onChanged();
    },
  });
  const email = normalizeEmail(typed);
  const isReady = email !== '' && appScope?.length !== 0 && !invite.isPending;
  return (
    <SettingsGroup
      title="Invite teammates"
      description="Teammates see the apps you grant, with everything attached to them — keywords, competitors, reports, agents."
      plain
    >
      <form
        className="grid gap-4"
        onSubmit={(event) => {
          event.preventDefault();
          if (isReady) invite.mutate({ email, role, appScope });
        }}
      >
        <div className="grid gap-2">
          <div className="flex items-end gap-2">
            <div className="min-w-0 flex-1">
              <TextField
                label="Email"
                type="email"
                autoComplete="off"
                placeholder="teammate@company.com"
                value={typed}
                onChange={(text) => {
                  setTyped(text);
                  if (invite.isError) invite.reset();
                }}
              />
            </div>
            <Field label="Role">
              {({ id }) => (
                <RoleSelect
                  id={id}
                  value={role}
                  roles={rolesGivenBy(callerRole)}
                  onChange={setRole}
                />
              )}
            </Field>
            <Button type="submit" disabled={!isReady} isBusy={invite.isPending}>
              Send invite
            </Button>
          </div>
          <p className="text-label text-muted">{ROLE_DESCRIPTIONS[role]}</p>
        </div>
        <div className="grid gap-2">
          <p className="font-medium">App access</p>
          <AppScopePicker apps={apps} scope={appScope} onChange={setAppScope} />
          {appScope && (
            <p className="text-label text-muted">
              Members with selected apps can't add or remove apps and don't see alerts about the
              whole account.
            </p>
          )}
        </div>
      </form>
      <Failure error={invite.error} otherwise="Could not send invite." />
      {invite.data && <Sent email={invite.variables.email} result={invite.data} />}
    </SettingsGroup>
  );
}

function Sent({ email, result }: { email: string; result: InviteResult }) {
  const { emailed, emailError, inviteUrl } = result;
  if (emailed) return <FeedbackBanner tone="success">Invite sent to {email}.</FeedbackBanner>;
  return (
    <FeedbackBanner tone="warning">
      Invite created, but the email could not be sent{emailError && ` (${emailError})`}. Share this
      link instead: {inviteUrl && <CopyLink url={inviteUrl} />}
    </FeedbackBanner>
  );
}

function CopyLink({ url }: { url: string }) {
  const { isCopied, copy } = useCopy(url);
  return (
    <Button variant="outline" size="xs" onClick={copy}>
      {isCopied ? <Check aria-hidden /> : <Copy aria-hidden />}
      {isCopied ? 'Copied' : 'Copy link'}
    </Button>
  );
}

export function PendingInvites({ roster, onChanged }: GroupProps) {
  const { invites = [] } = roster;
  if (invites.length === 0) return null;
  return (
    <SettingsGroup title="Pending invites" description="Invites expire after 7 days.">
      {invites.map((invite) => (
        <InviteRow key={invite.id} invite={invite} roster={roster} onChanged={onChanged} />
      ))}
    </SettingsGroup>
  );
}

function InviteRow({ invite, roster, onChanged }: GroupProps & { invite: WorkspaceInvite }) {
  const { id, email, role, appScope, expiresAt } = invite;
  const revoke = useMutation({
    mutationFn: () => revokeInvite(roster.workspace.id, id),
    // Somebody may have accepted or revoked it meanwhile: the list tells.
    onSettled: onChanged,
  });
  const expiry = formatDay(expiresAt);
  return (
    <div className="flex items-center justify-between gap-4">
      <div className="min-w-0">
        <p title={email} className="truncate font-medium">
          {email}
        </p>
        <p className="text-label text-muted">
          {ROLE_LABELS[role]} · {describeAppScope(appScope, roster.apps)} · expires {expiry}
        </p>
        <Failure error={revoke.error} otherwise="Could not revoke invite." />
      </div>
      <Button variant="outline" size="sm" isBusy={revoke.isPending} onClick={() => revoke.mutate()}>
        Revoke
      </Button>
    </div>
  );
}
