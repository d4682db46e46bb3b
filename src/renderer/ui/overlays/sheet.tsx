import { Dialog as DialogPrimitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { cx } from '../cx.ts';
import { CornerClose } from './dialog.tsx';
import { useReturnFocus } from './focus.tsx';
import { useWrittenText } from './written-text.tsx';

/** A modal dialog that slides in from an edge of the window. */
export const Sheet = DialogPrimitive.Root;
export const SheetPortal = DialogPrimitive.Portal;

export function SheetOverlay({
  className,
  ...rest
}: ComponentProps<typeof DialogPrimitive.Overlay>) {
  return <DialogPrimitive.Overlay className={cx('ui-backdrop', className)} {...rest} />;
}

type SheetContentProps = ComponentProps<typeof DialogPrimitive.Content> & {
  side?: 'right' | 'left' | 'top' | 'bottom';
  showCloseButton?: boolean;
};

export function SheetContent({
  side = 'right',
  showCloseButton = true,
  className,
  children,
  onInteractOutside,
  ...rest
}: SheetContentProps) {
  const { opener, onCloseAutoFocus } = useReturnFocus();
  const { guards, question } = useWrittenText({ onInteractOutside });
  return (
    <SheetPortal>
      <SheetOverlay />
      <DialogPrimitive.Content
        data-slot="sheet-content"
        data-side={side}
        className={cx('ui-sheet', className)}
        onCloseAutoFocus={onCloseAutoFocus}
        {...guards}
        {...rest}
      >
        {opener}
        {children}
        {showCloseButton && <CornerClose slot="sheet-close" />}
        {question}
      </DialogPrimitive.Content>
    </SheetPortal>
  );
}

export function SheetHeader({ className, ...rest }: ComponentProps<'div'>) {
  return <div className={cx('flex flex-col gap-1 p-5 pr-13 pb-0', className)} {...rest} />;
}

export function SheetFooter({ className, ...rest }: ComponentProps<'div'>) {
  return <div className={cx('mt-auto flex flex-col gap-2 p-5 pt-0', className)} {...rest} />;
}

export function SheetTitle({ className, ...rest }: ComponentProps<typeof DialogPrimitive.Title>) {
  return <DialogPrimitive.Title className={cx('ui-dialog-title', className)} {...rest} />;
}

export function SheetDescription({
  className,
  ...rest
}: ComponentProps<typeof DialogPrimitive.Description>) {
  return (
    <DialogPrimitive.Description className={cx('ui-dialog-description', className)} {...rest} />
  );
}
