import { useMutation, useQuery } from '@tanstack/react-query';
import { Check, Copy, Mail } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { desktop, hostedService } from '#renderer/data/bridge.ts';
import {
  formatUpdateFeedback,
  isUpdatePending,
  isUpdateReady,
  type UpdateStatus,
  useUpdateStatus,
} from '#renderer/data/update-status.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { copyText } from '#renderer/ui/copy-button.tsx';
import { Badge, getErrorMessage } from '#renderer/ui/states.tsx';
import { useLegalDialog } from './legal-dialog.tsx';
import { CONTACT_EMAIL } from './legal-documents.ts';
import { SettingsRow } from './settings-row.tsx';

const COPIED_MS = 1500;

export function ContactSettings() {
  const [isCopied, setIsCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setIsCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);
  return (
    <div className="grid justify-items-start gap-4">
      <p className="text-muted">Questions, bugs, or feedback? We'd love to hear from you.</p>
      <div className="flex max-w-full items-center gap-3">
        <Mail aria-hidden className="size-4 shrink-0 text-muted" />
        <div className="min-w-0">
          <p className="font-medium">Email us</p>
          <p title={CONTACT_EMAIL} className="truncate text-label text-muted">
            {CONTACT_EMAIL}
          </p>
        </div>
      </div>
      <div className="flex gap-2">
        <Button asChild size="sm">
          <a href={`mailto:${CONTACT_EMAIL}`}>Send email</a>
        </Button>
        <Button
          variant="outline"
          size="sm"
          onClick={async () => setIsCopied(await copyText(CONTACT_EMAIL))}
        >
          {isCopied ? <Check aria-hidden className="text-success" /> : <Copy aria-hidden />}
          {isCopied ? 'Copied' : 'Copy address'}
        </Button>
      </div>
    </div>
  );
}

/** Beside the section's name, while a newer version is on its way. */
export function UpdateMark() {
  const status = useUpdateStatus();
  if (!isUpdatePending(status)) return null;
  return isUpdateReady(status) ? (
    <Badge variant="success" size="sm">
      Ready
    </Badge>
  ) : (
    <Badge variant="info" size="sm">
      Update
    </Badge>
  );
}

export function AboutSettings({ onOpenMcp }: { onOpenMcp: () => void }) {
  const legal = useLegalDialog();
  const version = useQuery({
    queryKey: ['app-version'],
    queryFn: () => desktop().getAppVersion(),
    staleTime: Number.POSITIVE_INFINITY,
  });
  return (
    <>
      <div className="ui-settings-rows">
        <SettingsRow label="Orvanta Desktop" hint="Installed build">
          <span className="tabular-nums">v{version.data ?? '…'}</span>
        </SettingsRow>
        <SettingsRow label="Updates" hint="Check manually for a newer build">
          <Updates />
        </SettingsRow>
        <SettingsRow label="Documentation" hint="Connector setup & MCP">
          <Open onClick={hostedService().isLocal ? onOpenMcp : openDashboard}>Open</Open>
        </SettingsRow>
      </div>
      <div className="ui-settings-rows">
        <SettingsRow label="Privacy Policy" hint="How we handle your data">
          <Open onClick={legal.openPrivacy}>View</Open>
        </SettingsRow>
        <SettingsRow label="Terms of Service" hint="Rules for using Orvanta">
          <Open onClick={legal.openTerms}>View</Open>
        </SettingsRow>
      </div>
      {legal.dialog}
    </>
  );
}

const openDashboard = () =>
  desktop().openExternal(new URL('/dashboard', hostedService().webApi).href).catch(console.warn);

const Open = ({ onClick, children }: { onClick: () => void; children: ReactNode }) => (
  <Button variant="outline" size="sm" onClick={onClick}>
    {children}
  </Button>
);

function Updates() {
  const { status, isChecking, check } = useUpdateCheck();
  const feedback = isChecking ? null : formatUpdateFeedback(status);
  const isBusy = isChecking || status.state === 'checking' || status.state === 'downloading';
  return (
    <div className="grid max-w-64 justify-items-end gap-1.5">
      <div className="flex gap-2">
        <Button variant="outline" size="sm" isBusy={isBusy} onClick={() => check()}>
          {isChecking || status.state === 'checking' ? 'Checking…' : 'Check for updates'}
        </Button>
        {isUpdateReady(status) && (
          <Button size="sm" onClick={() => desktop().installUpdate()}>
            Restart to update
          </Button>
        )}
      </div>
      {feedback && (
        <p
          role="status"
          className={
            status.state === 'error'
              ? 'text-right text-label text-destructive'
              : 'text-right text-label text-muted'
          }
        >
          {feedback}
        </p>
      )}
    </div>
  );
}

/** What is on its way already shows at once; an earlier check's answer doesn't. */
function useUpdateCheck() {
  const known = useUpdateStatus();
  const [status, setStatus] = useState<UpdateStatus>(
    isUpdatePending(known) ? known : { state: 'idle' },
  );
  useEffect(() => desktop().onUpdateStatus(setStatus), []);
  const check = useMutation({
    mutationFn: () => desktop().checkForUpdates(),
    onSuccess: setStatus,
    onError: (error) =>
      setStatus({ state: 'error', message: getErrorMessage(error) ?? 'Update check failed' }),
  });
  return { status, isChecking: check.isPending, check: check.mutate };
}
