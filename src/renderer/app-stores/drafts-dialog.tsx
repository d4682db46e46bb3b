/** The window in which drafts of store texts are written: a list of them, panes beside it, and below what can be done. */

import { type ReactNode, useState } from 'react';
import { cx } from '#renderer/ui/cx.ts';
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '#renderer/ui/overlays/alert-dialog.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';

type DraftsDialogProps = {
  title: string;
  description: string;
  /** What the list names. */
  listLabel: string;
  listClassName: string;
  list: ReactNode;
  /** The panes. */
  children: ReactNode;
  footer: ReactNode;
  /** Whoever closes it is asked first. */
  hasUnsaved: boolean;
  /** It stays open for now. */
  isBusy: boolean;
  onClose: () => void;
};

export function DraftsDialog({
  title,
  description,
  listLabel,
  listClassName,
  list,
  children,
  footer,
  hasUnsaved,
  isBusy,
  onClose,
}: DraftsDialogProps) {
  const [isLeaving, setIsLeaving] = useState(false);
  return (
    <Dialog
      open
      onOpenChange={(isOpen) => {
        if (isOpen || isBusy) return;
        if (hasUnsaved) setIsLeaving(true);
        else onClose();
      }}
    >
      <DialogContent className="h-[85vh] max-w-6xl gap-0 overflow-hidden p-0">
        <header className="flex h-14 shrink-0 items-center gap-3 border-b border-border px-5">
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription className="sr-only">{description}</DialogDescription>
        </header>
        <div className="flex min-h-0 flex-1">
          <nav
            aria-label={listLabel}
            className={cx('shrink-0 overflow-y-auto border-r border-border p-2', listClassName)}
          >
            {list}
          </nav>
          {children}
        </div>
        <footer className="flex min-h-13 shrink-0 items-center gap-2 border-t border-border px-5 py-2">
          {footer}
        </footer>
        <LeaveQuestion open={isLeaving} onStay={() => setIsLeaving(false)} onLeave={onClose} />
      </DialogContent>
    </Dialog>
  );
}

type LeaveQuestionProps = { open: boolean; onStay: () => void; onLeave: () => void };

const LeaveQuestion = ({ open, onStay, onLeave }: LeaveQuestionProps) => (
  <AlertDialog open={open} onOpenChange={(isOpen) => !isOpen && onStay()}>
    <AlertDialogContent size="sm">
      <AlertDialogHeader>
        <AlertDialogTitle>Discard your changes?</AlertDialogTitle>
        <AlertDialogDescription>What you typed isn't saved yet.</AlertDialogDescription>
      </AlertDialogHeader>
      <AlertDialogFooter>
        <AlertDialogCancel>Keep editing</AlertDialogCancel>
        <AlertDialogAction variant="destructive" onClick={onLeave}>
          Discard
        </AlertDialogAction>
      </AlertDialogFooter>
    </AlertDialogContent>
  </AlertDialog>
);
