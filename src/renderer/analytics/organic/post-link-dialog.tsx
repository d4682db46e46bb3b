import { type FormEvent, useState } from 'react';
import type { OrganicPost } from '#common/analytics.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { TextField } from '#renderer/ui/field.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { DialogAnswers } from '#renderer/ui/overlays/dialog-answers.tsx';
import { useCreatePostLink } from '../data/changes.ts';
import { channelLabel } from '../labels.ts';
import { type LinkDefaults, toForm, toInput } from '../smart-links/link-form.ts';
import { campaignFor, nameFor, referenceOf } from './post-texts.ts';

type PostLinkDialogProps = {
  appId: string;
  post: OrganicPost;
  defaults: LinkDefaults;
  onClose: () => void;
};

export function PostLinkDialog({ appId, post, defaults, onClose }: PostLinkDialogProps) {
  const [name, setName] = useState(() => nameFor(post));
  const [campaign, setCampaign] = useState(() => campaignFor(post));
  const create = useCreatePostLink();
  const reference = referenceOf(post);
  const canSave = !create.isPending && name.trim() && campaign.trim() && reference;
  const save = (event: FormEvent) => {
    event.preventDefault();
    if (!canSave) return;
    const input = toInput({
      ...toForm(null, defaults),
      name: name.trim(),
      campaign: campaign.trim(),
      channel: post.channel,
      externalId: reference,
    });
    create.mutate({ appId, ...input }, { onSuccess: onClose });
  };
  return (
    <Dialog open onOpenChange={(open) => !open && !create.isPending && onClose()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>Smart link for this post</DialogTitle>
          <DialogDescription>
            Put the link in the post's bio or caption. Clicks, installs and revenue from it show up
            next to the post.
          </DialogDescription>
        </DialogHeader>
        <form onSubmit={save} className="grid gap-3">
          <TextField label="Name" value={name} onChange={setName} />
          <TextField
            label="Campaign"
            hint="Letters, digits, _ . : -"
            value={campaign}
            onChange={setCampaign}
          />
          <p className="text-label wrap-anywhere text-muted">
            {channelLabel(post.channel) ?? post.channel} · {reference}
          </p>
          <Failure error={create.error} />
          <DialogAnswers isPending={create.isPending} disabled={!canSave}>
            {create.isPending ? 'Creating…' : 'Create link'}
          </DialogAnswers>
        </form>
      </DialogContent>
    </Dialog>
  );
}
