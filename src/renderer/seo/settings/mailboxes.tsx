import { Plus, ShieldCheck } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import type { NewMailbox } from '#common/seo-outreach.ts';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Field } from '#renderer/ui/field.tsx';
import { DashboardPanel, DashboardPanelBody } from '#renderer/ui/layout/panel.tsx';
import { DeleteButton } from '#renderer/ui/overlays/delete-button.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { DialogAnswers } from '#renderer/ui/overlays/dialog-answers.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import {
  useDeleteSeoMailbox,
  useSeoMailboxes,
  useUpsertSeoMailbox,
  useVerifySeoMailbox,
} from '../data/provider.ts';
import { formatCheckTime } from '../overview/figures.ts';
import { SeoActionError } from '../workspace/notices.tsx';

export function MailboxSettings() {
  const query = useSeoMailboxes();
  const verifying = useVerifySeoMailbox();
  const removing = useDeleteSeoMailbox();
  const [isAdding, setIsAdding] = useState(false);
  return (
    <DashboardPanel
      title="Outreach mailbox"
      description="Outreach goes out from your own address over SMTP, so replies land in your inbox and the thread looks like a normal email."
      action={
        <Button variant="outline" size="sm" onClick={() => setIsAdding(true)}>
          <Plus aria-hidden />
          Add mailbox
        </Button>
      }
      className="bg-card"
    >
      <DashboardPanelBody className="grid gap-3">
        <QueryView
          query={query}
          dense
          isEmpty={({ length }) => length === 0}
          empty={
            <p className="text-muted">
              No mailbox connected. Outreach drafts can still be written, but nothing can be sent
              until you add one.
            </p>
          }
        >
          {(mailboxes) => (
            <ul className="ui-settings-rows">
              {mailboxes.map((mailbox) => (
                <li key={mailbox.id} className="flex items-center gap-2">
                  <div className="min-w-0 flex-1">
                    <p className="truncate font-medium">
                      {mailbox.fromName} &lt;{mailbox.fromEmail}&gt;
                    </p>
                    <p className="text-label text-muted">
                      {mailbox.smtpHost}:{mailbox.smtpPort} · {mailbox.sentToday}/
                      {mailbox.dailySendLimit} sent today ·{' '}
                      {mailbox.lastVerifiedAt
                        ? `verified ${formatCheckTime(mailbox.lastVerifiedAt)}`
                        : 'never verified'}
                    </p>
                    <Failure error={mailbox.verifyError} />
                  </div>
                  <Button
                    variant="ghost"
                    size="sm"
                    isBusy={verifying.isPending}
                    onClick={() => verifying.mutate({ id: mailbox.id })}
                  >
                    <ShieldCheck aria-hidden />
                    Verify
                  </Button>
                  <DeleteButton
                    label="Remove mailbox"
                    title="Remove this mailbox?"
                    description="You can add it again later."
                    confirmLabel="Remove"
                    run={() => removing.mutateAsync({ id: mailbox.id })}
                  />
                </li>
              ))}
            </ul>
          )}
        </QueryView>
        <SeoActionError error={verifying.error} />
      </DashboardPanelBody>
      <MailboxDialog open={isAdding} onOpenChange={setIsAdding} />
    </DashboardPanel>
  );
}

const DEFAULT_PORT = '465';

const EMPTY = {
  fromName: '',
  fromEmail: '',
  smtpHost: '',
  smtpPort: DEFAULT_PORT,
  smtpUser: '',
  password: '',
  imapHost: '',
};

type MailboxTexts = typeof EMPTY;

/** Replies are read with the login that sends. */
export function mailboxOf(texts: MailboxTexts): NewMailbox {
  const fromEmail = texts.fromEmail.trim();
  const user = texts.smtpUser.trim() || fromEmail;
  return {
    fromName: texts.fromName.trim(),
    fromEmail,
    smtpHost: texts.smtpHost.trim(),
    smtpPort: Number.parseInt(texts.smtpPort, 10) || Number(DEFAULT_PORT),
    smtpUser: user,
    smtpPass: texts.password,
    imapHost: texts.imapHost.trim() || null,
    imapUser: user,
    imapPass: texts.password,
  };
}

type MailboxDialogProps = { open: boolean; onOpenChange: (open: boolean) => void };

function MailboxDialog({ open, onOpenChange }: MailboxDialogProps) {
  const [texts, setTexts] = useState(EMPTY);
  const saving = useUpsertSeoMailbox();
  const { fromName, fromEmail, smtpHost, password, smtpUser } = texts;
  const isComplete = [fromName, fromEmail, smtpHost, password].every((text) => text.trim() !== '');
  const save = (event: FormEvent) => {
    event.preventDefault();
    saving.mutate(mailboxOf(texts), {
      onSuccess: () => {
        setTexts({ ...texts, password: '' });
        onOpenChange(false);
      },
    });
  };
  const field = (key: keyof MailboxTexts) => ({
    value: texts[key],
    onChange: (event: { target: { value: string } }) =>
      setTexts({ ...texts, [key]: event.target.value }),
  });
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>Connect a mailbox</DialogTitle>
          <DialogDescription>
            Use an app password, not your account password. We verify the connection before saving,
            and store the password encrypted.
          </DialogDescription>
        </DialogHeader>
        <form onSubmit={save} className="grid gap-3">
          <div className="grid grid-cols-2 gap-x-4 gap-y-2">
            <Field label="From name">
              {(described) => <Input {...described} placeholder="Maya" {...field('fromName')} />}
            </Field>
            <Field label="From email">
              {(described) => (
                <Input
                  {...described}
                  inputMode="email"
                  placeholder="maya@example.com"
                  value={fromEmail}
                  onChange={({ target: { value } }) =>
                    setTexts({
                      ...texts,
                      fromEmail: value,
                      // Until somebody types another one.
                      ...((smtpUser === '' || smtpUser === fromEmail) && { smtpUser: value }),
                    })
                  }
                />
              )}
            </Field>
            <Field label="SMTP host">
              {(described) => (
                <Input {...described} placeholder="smtp.gmail.com" {...field('smtpHost')} />
              )}
            </Field>
            <Field label="SMTP port">
              {(described) => <Input {...described} inputMode="numeric" {...field('smtpPort')} />}
            </Field>
            <Field label="SMTP username">
              {(described) => <Input {...described} autoComplete="off" {...field('smtpUser')} />}
            </Field>
            <Field label="App password">
              {(described) => (
                <Input
                  {...described}
                  type="password"
                  autoComplete="new-password"
                  {...field('password')}
                />
              )}
            </Field>
          </div>
          <Field
            label="IMAP host"
            hint="Optional, but without it we can't see replies and follow-ups will keep going."
          >
            {(described) => (
              <Input {...described} placeholder="imap.gmail.com" {...field('imapHost')} />
            )}
          </Field>
          <SeoActionError error={saving.error} />
          <DialogAnswers isPending={saving.isPending} disabled={!isComplete}>
            Verify and save
          </DialogAnswers>
        </form>
      </DialogContent>
    </Dialog>
  );
}
