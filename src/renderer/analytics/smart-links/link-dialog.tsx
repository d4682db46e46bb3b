import { type FormEvent, useState } from 'react';
import type { SmartLink } from '#common/analytics.ts';
import { Choice } from '#renderer/ui/choice.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Field, TextField } from '#renderer/ui/field.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { DialogAnswers } from '#renderer/ui/overlays/dialog-answers.tsx';
import { useCreateSmartLink, useUpdateSmartLink } from '../data/changes.ts';
import { CHANNELS } from '../labels.ts';
import {
  externalIdHint,
  isAdChannel,
  type LinkDefaults,
  type LinkForm,
  toForm,
  toInput,
} from './link-form.ts';

const NO_CHANNEL = 'none';
const CHANNEL_OPTIONS = [{ value: NO_CHANNEL, label: 'No channel' }, ...CHANNELS];

const ADDRESSES = [
  {
    key: 'iosUrl',
    label: 'App Store URL',
    placeholder: 'https://apps.apple.com/app/id1234567890',
    hint: 'A custom product page URL works too.',
  },
  {
    key: 'androidUrl',
    label: 'Google Play URL',
    placeholder: 'https://play.google.com/store/apps/details?id=com.example.app',
    hint: undefined,
  },
  {
    key: 'deepLink',
    label: 'In-app destination',
    placeholder: 'myapp://paywall',
    hint: "Your app's URL scheme or a universal link. Optional.",
  },
  {
    key: 'webUrl',
    label: 'Web URL',
    placeholder: 'https://example.com',
    hint: 'Where desktop visitors go. Optional.',
  },
] as const;

type LinkDialogProps = {
  appId: string;
  open: boolean;
  onOpenChange: (open: boolean) => void;
  defaults: LinkDefaults;
  /** Null for a new link. */
  editing: SmartLink | null;
};

export function LinkDialog({ appId, open, onOpenChange, defaults, editing }: LinkDialogProps) {
  const [form, setForm] = useState(() => toForm(editing, defaults));
  const create = useCreateSmartLink();
  const update = useUpdateSmartLink();
  const { isPending, error } = editing ? update : create;
  const change = (part: Partial<LinkForm>) => setForm({ ...form, ...part });
  const canSave = !isPending && form.name.trim() !== '' && form.campaign.trim() !== '';

  const close = () => {
    setForm(toForm(null, defaults));
    create.reset();
    onOpenChange(false);
  };
  const save = (event: FormEvent) => {
    event.preventDefault();
    if (!canSave) return;
    const input = toInput(form);
    if (editing) update.mutate({ appId, id: editing.id, ...input }, { onSuccess: close });
    else create.mutate({ appId, ...input }, { onSuccess: close });
  };
  return (
    <Dialog open={open} onOpenChange={(next) => !next && !isPending && close()}>
      <DialogContent className="max-w-xl">
        <DialogHeader>
          <DialogTitle>{editing ? `Edit ${editing.name}` : 'New smart link'}</DialogTitle>
          <DialogDescription>
            One link for a campaign. Android installs are attributed exactly and open the deep link
            on first launch; on iOS the link opens the app if it's installed, otherwise the App
            Store.
          </DialogDescription>
        </DialogHeader>
        <form onSubmit={save} className="grid gap-3">
          <div className="grid items-start gap-3 sm:grid-cols-2">
            <TextField
              label="Name"
              placeholder="Spring TikTok"
              value={form.name}
              onChange={(text) => change({ name: text })}
            />
            <TextField
              label="Campaign"
              hint="Letters, digits, _ . : -"
              placeholder="spring-tiktok"
              value={form.campaign}
              onChange={(text) => change({ campaign: text })}
            />
            <Field label="Channel">
              {(control) => (
                <Choice
                  {...control}
                  options={CHANNEL_OPTIONS}
                  value={form.channel ?? NO_CHANNEL}
                  className="w-full"
                  onChange={(value) => change({ channel: value === NO_CHANNEL ? null : value })}
                />
              )}
            </Field>
            <TextField
              label="External id"
              hint={externalIdHint(form.channel)}
              placeholder={isAdChannel(form.channel) ? 'Campaign id' : 'Optional'}
              value={form.externalId}
              onChange={(text) => change({ externalId: text })}
            />
          </div>
          {ADDRESSES.map(({ key, label, placeholder, hint }) => (
            <TextField
              key={key}
              type="url"
              label={label}
              hint={hint}
              placeholder={placeholder}
              value={form[key]}
              onChange={(text) => change({ [key]: text })}
            />
          ))}
          <Failure error={error} />
          <DialogAnswers isPending={isPending} disabled={!canSave}>
            {editing
              ? isPending
                ? 'Saving…'
                : 'Save link'
              : isPending
                ? 'Creating…'
                : 'Create link'}
          </DialogAnswers>
        </form>
      </DialogContent>
    </Dialog>
  );
}
