import type { ReactNode } from 'react';
import { Button } from '../controls.tsx';
import { DialogClose, DialogFooter } from './dialog.tsx';

type DialogAnswersProps = {
  isPending: boolean;
  disabled?: boolean;
  /** Left out in a form, which is sent. */
  onConfirm?: () => void;
  /** What will be done. */
  children: ReactNode;
};

/** The way back, and the way on. */
export const DialogAnswers = ({ isPending, disabled, onConfirm, children }: DialogAnswersProps) => (
  <DialogFooter>
    <DialogClose asChild>
      <Button variant="outline" disabled={isPending}>
        Cancel
      </Button>
    </DialogClose>
    <Button
      type={onConfirm ? 'button' : 'submit'}
      disabled={disabled}
      isBusy={isPending}
      onClick={onConfirm}
    >
      {children}
    </Button>
  </DialogFooter>
);
