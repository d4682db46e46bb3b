import { useId, useState } from 'react';
import { socialPlatformName } from '#common/social-platforms.ts';
import type { PublicClip } from '#common/ugc.ts';
import { postCaptionOf } from '#common/ugc-clip.ts';
import { accountName, useSocialAccounts } from '#renderer/social/api/accounts.ts';
import { Checkbox } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { TextAreaField, TextField } from '#renderer/ui/field.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { DialogAnswers } from '#renderer/ui/overlays/dialog-answers.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { useUgcMutations } from '../data/mutations.ts';
import type { ClipDialogProps } from './approve-clip-dialog.tsx';

const VIDEO_PLATFORMS: ReadonlySet<string> = new Set(['tiktok', 'instagram']);

export const ScheduleClipDialog = ({ clip, onClose }: ClipDialogProps) => (
  <Dialog open={clip !== null} onOpenChange={onClose}>
    <DialogContent className="max-w-sm">
      <DialogHeader>
        <DialogTitle>Schedule post</DialogTitle>
        <DialogDescription>Post this clip to your connected video accounts.</DialogDescription>
      </DialogHeader>
      {clip && <ScheduleForm clip={clip} onClose={onClose} />}
    </DialogContent>
  </Dialog>
);

function ScheduleForm({ clip, onClose }: { clip: PublicClip; onClose: () => void }) {
  const { scheduleClip } = useUgcMutations();
  const [accountIds, setAccountIds] = useState<readonly string[]>([]);
  const [time, setTime] = useState('');
  const [caption, setCaption] = useState(postCaptionOf(clip));
  const { isPending, error } = scheduleClip;
  const schedule = () =>
    scheduleClip.mutate(
      {
        clip,
        accountIds: [...accountIds],
        scheduledFor: time ? new Date(time).toISOString() : null,
        caption,
      },
      { onSuccess: onClose },
    );
  return (
    <>
      <div className="grid gap-4">
        <VideoAccounts chosen={accountIds} onChange={setAccountIds} />
        <TextField
          label="When"
          hint="Leave empty to post now"
          type="datetime-local"
          value={time}
          onChange={setTime}
        />
        <TextAreaField label="Caption" rows={3} value={caption} onChange={setCaption} />
      </div>
      <Failure error={error} />
      <DialogAnswers isPending={isPending} disabled={accountIds.length === 0} onConfirm={schedule}>
        {time ? 'Schedule' : 'Post now'}
      </DialogAnswers>
    </>
  );
}

type VideoAccountsProps = {
  chosen: readonly string[];
  onChange: (accountIds: readonly string[]) => void;
};

function VideoAccounts({ chosen, onChange }: VideoAccountsProps) {
  const { data, error } = useSocialAccounts();
  const ids = useId();
  const accounts = data?.filter(
    ({ platform, isActive }) => isActive && VIDEO_PLATFORMS.has(platform),
  );
  return (
    <fieldset className="grid gap-2">
      <legend className="mb-1.5 text-label">Accounts</legend>
      <Failure error={error} />
      {!accounts && !error && <Spinner />}
      {accounts?.length === 0 && (
        <p className="text-muted">Connect TikTok or Instagram in the Accounts tab first.</p>
      )}
      {accounts?.map((account) => (
        <div key={account.id} className="flex items-center gap-2.5">
          <Checkbox
            id={ids + account.id}
            checked={chosen.includes(account.id)}
            onCheckedChange={(checked) => {
              const others = chosen.filter((id) => id !== account.id);
              onChange(checked ? [...others, account.id] : others);
            }}
          />
          <label htmlFor={ids + account.id}>
            {socialPlatformName(account.platform)}{' '}
            <span className="text-muted">{accountName(account)}</span>
          </label>
        </div>
      ))}
    </fieldset>
  );
}
