/** The window in which drafts of store texts are written: a list of them, panes beside it, and below what can be done. */

import { type ReactNode, useState } from 'react';
import { cx } from '#renderer/ui/cx.ts';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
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
      <DialogContent guardsTexts className="h-[85vh] max-w-6xl gap-0 overflow-hidden p-0">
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
        <ConfirmDialog
          isOpen={isLeaving}
          onClose={() => setIsLeaving(false)}
          title="Discard your changes?"
          description="What you typed isn't saved yet."
          confirmLabel="Discard"
          cancelLabel="Keep editing"
          run={onClose}
        />
      </DialogContent>
    </Dialog>
  );
}
