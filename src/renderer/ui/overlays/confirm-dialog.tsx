import { useMutation } from '@tanstack/react-query';
import { type ReactElement, type ReactNode, useState } from 'react';
import { Button } from '../controls.tsx';
import { Failure } from '../failure.tsx';
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
  AlertDialogTrigger,
} from './alert-dialog.tsx';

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

/** Asks before what can't be taken back, and does it. */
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
  const show = (open: boolean) => {
    setIsTriggered(open);
    if (!open) onClose?.();
  };
  const confirmed = useMutation({
    mutationFn: async () => {
      await run();
    },
    onSuccess: () => show(false),
  });
  return (
    <AlertDialog
      open={isOpen ?? isTriggered}
      onOpenChange={(open) => {
        if (confirmed.isPending) return;
        confirmed.reset();
        show(open);
      }}
    >
      {trigger && <AlertDialogTrigger asChild>{trigger}</AlertDialogTrigger>}
      <AlertDialogContent size="sm">
        <AlertDialogHeader>
          <AlertDialogTitle>{title}</AlertDialogTitle>
          {description && <AlertDialogDescription>{description}</AlertDialogDescription>}
        </AlertDialogHeader>
        <Failure error={confirmed.error} />
        <AlertDialogFooter>
          <AlertDialogCancel disabled={confirmed.isPending}>{cancelLabel}</AlertDialogCancel>
          <Button
            variant="destructive"
            isBusy={confirmed.isPending}
            onClick={() => confirmed.mutate()}
          >
            {confirmLabel}
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
