import { useId, useState } from 'react';
import type { PublicClip } from '#common/ugc.ts';
import { Checkbox } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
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
import { useReviewChecklist } from '../data/queries.ts';

export type ClipDialogProps = {
  /** The dialog is open while there is one. */
  clip: PublicClip | null;
  onClose: () => void;
};

/** A clip counts as approved once every point of the checklist is ticked. */
export const ApproveClipDialog = ({ clip, onClose }: ClipDialogProps) => (
  <Dialog open={clip !== null} onOpenChange={onClose}>
    <DialogContent className="max-w-sm">
      <DialogHeader>
        <DialogTitle>Approve clip</DialogTitle>
        <DialogDescription>
          Check each point on the clip. If something is off, regenerate the shot instead.
        </DialogDescription>
      </DialogHeader>
      {clip && <Checklist clip={clip} onClose={onClose} />}
    </DialogContent>
  </Dialog>
);

function Checklist({ clip, onClose }: { clip: PublicClip; onClose: () => void }) {
  const { data: items, isPending: isLoading, error: loadError } = useReviewChecklist();
  const { updateClip } = useUgcMutations();
  const [ticked, setTicked] = useState<ReadonlySet<string>>(new Set());
  const ids = useId();
  const isChecked = items && items.length > 0 && items.every(({ id }) => ticked.has(id));
  const error = updateClip.error ?? loadError;
  const approve = () =>
    updateClip.mutate(
      {
        clip,
        status: 'approved',
        checklist: Object.fromEntries((items ?? []).map(({ id }) => [id, true])),
      },
      { onSuccess: onClose },
    );
  return (
    <>
      {isLoading && <Spinner />}
      <div className="grid gap-3">
        {items?.map(({ id, label }) => (
          <div key={id} className="flex items-start gap-2.5">
            <Checkbox
              id={ids + id}
              className="mt-0.5"
              checked={ticked.has(id)}
              onCheckedChange={(checked) =>
                setTicked((now) => {
                  const next = new Set(now);
                  if (checked) next.add(id);
                  else next.delete(id);
                  return next;
                })
              }
            />
            <label htmlFor={ids + id}>{label}</label>
          </div>
        ))}
      </div>
      <Failure error={error} />
      <DialogAnswers isPending={updateClip.isPending} disabled={!isChecked} onConfirm={approve}>
        Approve
      </DialogAnswers>
    </>
  );
}
