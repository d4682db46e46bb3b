/** Begins a metadata draft for a day, or gives the open one another. */

import { CalendarDays } from 'lucide-react';
import { useId, useState } from 'react';
import type { StorePlatform } from '#common/store-platform.ts';
import { Calendar } from '#renderer/ui/calendar.tsx';
import { Checkbox, Label } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatDateLong } from '#renderer/ui/formatters.ts';
import { Eyebrow } from '#renderer/ui/layout/panel.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { DialogAnswers } from '#renderer/ui/overlays/dialog-answers.tsx';
import {
  type AppVersion,
  type ReleaseProposalInput,
  versionFields,
  writtenFields,
} from '../app-versions-store.ts';
import { dayKey } from '../calendar-days.ts';

type NewReleaseDialogProps = {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  platform: StorePlatform;
  /** The draft that a new release takes up again. */
  draft: AppVersion | undefined;
  busy: boolean;
  error: string | null;
  /** Raises what failed. */
  onSubmit: (input: ReleaseProposalInput) => Promise<unknown>;
};

export function NewReleaseDialog({
  open,
  onOpenChange,
  platform,
  draft,
  busy,
  error,
  onSubmit,
}: NewReleaseDialogProps) {
  const [day, setDay] = useState<Date | undefined>(() => new Date());
  const [replacesWritten, setReplacesWritten] = useState(false);
  const isWritten = new Set(draft && writtenFields(draft));
  const written = versionFields(platform).filter(({ field }) => isWritten.has(field));
  const submit = async () => {
    if (!day) return;
    await onSubmit({ targetDate: dayKey(day), replacesWritten });
    onOpenChange(false);
    setDay(new Date());
    setReplacesWritten(false);
  };
  return (
    <Dialog open={open} onOpenChange={(isOpen) => !busy && onOpenChange(isOpen)}>
      <DialogContent className="max-w-sm">
        <DialogHeader>
          <DialogTitle>New release</DialogTitle>
          <DialogDescription>
            Create a metadata draft and pick a target date for the calendar. The draft stays in
            draft until you release it to the store.
          </DialogDescription>
        </DialogHeader>
        <div className="grid gap-1">
          <Eyebrow>Target date (calendar)</Eyebrow>
          <p className={cx('flex items-center gap-2', !day && 'text-muted')}>
            <CalendarDays aria-hidden className="size-3.5 text-muted" />
            {day ? formatDateLong(day) : 'Pick a date'}
          </p>
        </div>
        <Calendar
          mode="single"
          weekStartsOn={1}
          selected={day}
          onSelect={setDay}
          className="self-center"
        />
        {draft && (
          <div className="grid gap-2 text-label text-muted">
            <p>v{draft.version_number} is still a draft: it moves to this day.</p>
            {written.length > 0 && (
              <ReplaceChoice
                written={written.map(({ label }) => label).join(', ')}
                checked={replacesWritten}
                onChange={setReplacesWritten}
              />
            )}
          </div>
        )}
        <Failure error={error} />
        <DialogAnswers
          isPending={busy}
          disabled={!day}
          // What failed stands above.
          onConfirm={() => submit().catch(() => undefined)}
        >
          {busy ? 'Creating…' : 'Create draft'}
        </DialogAnswers>
      </DialogContent>
    </Dialog>
  );
}

type ReplaceChoiceProps = {
  written: string;
  checked: boolean;
  onChange: (isChecked: boolean) => void;
};

function ReplaceChoice({ written, checked, onChange }: ReplaceChoiceProps) {
  const id = useId();
  return (
    <div className="flex items-center gap-2">
      <Checkbox id={id} checked={checked} onCheckedChange={onChange} />
      <Label htmlFor={id}>Replace what was written there ({written}) with the live texts</Label>
    </div>
  );
}
