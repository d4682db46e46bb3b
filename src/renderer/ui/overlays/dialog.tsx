import { X } from 'lucide-react';
import { Dialog as DialogPrimitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { buttonVariants } from '../controls.tsx';
import { cx } from '../cx.ts';
import {
  focusDialogOnPointerOpen,
  type InitialFocus,
  lastOpenedBy,
  useReturnFocus,
} from './focus.tsx';
import { useWrittenText } from './written-text.tsx';

export const Dialog = DialogPrimitive.Root;
export const DialogClose = DialogPrimitive.Close;

/** The close mark in the corner of dialogs and sheets. */
export function CornerClose({ slot }: { slot: 'dialog-close' | 'sheet-close' }) {
  return (
    <DialogPrimitive.Close
      data-slot={slot}
      aria-label="Close"
      className={cx(
        buttonVariants({ variant: 'ghost', size: 'icon-sm' }),
        'absolute top-3.5 right-3.5',
      )}
    >
      <X aria-hidden />
    </DialogPrimitive.Close>
  );
}

type DialogContentProps = ComponentProps<typeof DialogPrimitive.Content> & {
  showCloseButton?: boolean;
  initialFocus?: InitialFocus;
  /** Knows itself what isn't saved, and asks. */
  guardsTexts?: boolean;
};

export function DialogContent({
  showCloseButton = true,
  initialFocus = focusDialogOnPointerOpen,
  guardsTexts = false,
  className,
  children,
  onInteractOutside,
  ...rest
}: DialogContentProps) {
  const { opener, onCloseAutoFocus } = useReturnFocus();
  const { guards, question } = useWrittenText({ onInteractOutside });
  return (
    <DialogPrimitive.Portal>
      <DialogPrimitive.Overlay className="ui-backdrop" />
      <DialogPrimitive.Content
        data-slot="dialog-content"
        className={cx('ui-dialog', className)}
        onCloseAutoFocus={onCloseAutoFocus}
        {...(guardsTexts ? { onInteractOutside } : guards)}
        onOpenAutoFocus={(event) => {
          const target = initialFocus(lastOpenedBy(), event.currentTarget as HTMLElement);
          if (!target) return;
          event.preventDefault();
          target.focus();
        }}
        {...rest}
      >
        {opener}
        {children}
        {showCloseButton && <CornerClose slot="dialog-close" />}
        {question}
      </DialogPrimitive.Content>
    </DialogPrimitive.Portal>
  );
}

export function DialogHeader({ className, ...rest }: ComponentProps<'div'>) {
  return <div className={cx('ui-dialog-header', className)} {...rest} />;
}

export function DialogTitle({ className, ...rest }: ComponentProps<typeof DialogPrimitive.Title>) {
  return <DialogPrimitive.Title className={cx('ui-dialog-title', className)} {...rest} />;
}

export function DialogDescription({
  className,
  ...rest
}: ComponentProps<typeof DialogPrimitive.Description>) {
  return (
    <DialogPrimitive.Description className={cx('ui-dialog-description', className)} {...rest} />
  );
}

export function DialogFooter({ className, ...rest }: ComponentProps<'div'>) {
  return <div className={cx('ui-dialog-footer', className)} {...rest} />;
}
