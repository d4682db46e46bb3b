import { useMutation } from '@tanstack/react-query';
import { AlertDialog } from 'radix-ui';
import { type ReactElement, type ReactNode, useState } from 'react';
import { Button } from '../controls.tsx';
import { Failure } from '../failure.tsx';
import { useReturnFocus } from './focus.tsx';

export type Question = {
  title: ReactNode;
  /** What follows from it. */
  description?: ReactNode;
  confirmLabel?: ReactNode;
  cancelLabel?: ReactNode;
  /** The question stays until this has succeeded, and says why it failed. */
  run: () => unknown;
};

type ConfirmDialogProps = Question &
  (
    | { trigger: ReactElement; isOpen?: never; onClose?: never }
    /** One question for many rows, or one that a menu asks. */
    | { trigger?: never; isOpen: boolean; onClose: () => void }
  );

/** Asks before what can't be taken back, and does it. A press outside is no answer. */
export function ConfirmDialog({
  title,
  description,
  confirmLabel = 'Delete',
  cancelLabel = 'Cancel',
  run,
  trigger,
  isOpen,
  onClose,
}: ConfirmDialogProps) {
  const [isTriggered, setIsTriggered] = useState(false);
  const { opener, onCloseAutoFocus } = useReturnFocus();
  const show = (open: boolean) => {
    setIsTriggered(open);
    if (!open) onClose?.();
  };
  const answer = useMutation({
    mutationFn: async () => {
      await run();
    },
    onSuccess: () => show(false),
  });
  return (
    <AlertDialog.Root
      open={isOpen ?? isTriggered}
      onOpenChange={(open) => {
        if (answer.isPending) return;
        answer.reset();
        show(open);
      }}
    >
      {trigger && <AlertDialog.Trigger asChild>{trigger}</AlertDialog.Trigger>}
      <AlertDialog.Portal>
        <AlertDialog.Overlay className="ui-backdrop" />
        <AlertDialog.Content
          data-slot="alert-dialog-content"
          className="ui-dialog ui-alert-dialog"
          onCloseAutoFocus={onCloseAutoFocus}
          {...(!description && { 'aria-describedby': undefined })}
        >
          {opener}
          <div className="flex flex-col gap-1">
            <AlertDialog.Title className="ui-dialog-title">{title}</AlertDialog.Title>
            {description && (
              <AlertDialog.Description className="ui-dialog-description">
                {description}
              </AlertDialog.Description>
            )}
          </div>
          <Failure error={answer.error} />
          <div className="ui-dialog-footer">
            <AlertDialog.Cancel asChild>
              <Button variant="outline" disabled={answer.isPending}>
                {cancelLabel}
              </Button>
            </AlertDialog.Cancel>
            <Button variant="destructive" isBusy={answer.isPending} onClick={() => answer.mutate()}>
              {confirmLabel}
            </Button>
          </div>
        </AlertDialog.Content>
      </AlertDialog.Portal>
    </AlertDialog.Root>
  );
}
