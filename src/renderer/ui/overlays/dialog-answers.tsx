import type { ReactNode } from 'react';
import { Button } from '../controls.tsx';
import { Spinner } from '../states.tsx';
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
      <Button type="button" variant="outline" disabled={isPending}>
        Cancel
      </Button>
    </DialogClose>
    <Button
      type={onConfirm ? 'button' : 'submit'}
      disabled={disabled || isPending}
      onClick={onConfirm}
    >
      {isPending && <Spinner />}
      {children}
    </Button>
  </DialogFooter>
);
