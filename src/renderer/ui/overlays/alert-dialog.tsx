import { AlertDialog as AlertPrimitive } from 'radix-ui';
import type { ComponentProps, ReactElement, ReactNode } from 'react';
import { type ButtonSize, type ButtonVariant, buttonVariants } from '../controls.tsx';
import { cx } from '../cx.ts';
import { useReturnFocus } from './focus.tsx';

/** A question that must be answered: a press outside doesn't close it. */
export const AlertDialog = AlertPrimitive.Root;
export const AlertDialogTrigger = AlertPrimitive.Trigger;

export function AlertDialogOverlay({
  className,
  ...rest
}: ComponentProps<typeof AlertPrimitive.Overlay>) {
  return <AlertPrimitive.Overlay className={cx('ui-backdrop', className)} {...rest} />;
}

export function AlertDialogContent({
  size = 'default',
  className,
  children,
  ...rest
}: ComponentProps<typeof AlertPrimitive.Content> & { size?: 'default' | 'sm' }) {
  const { opener, onCloseAutoFocus } = useReturnFocus();
  return (
    <AlertPrimitive.Portal>
      <AlertDialogOverlay />
      <AlertPrimitive.Content
        data-slot="alert-dialog-content"
        data-size={size}
        className={cx('ui-dialog ui-alert-dialog', className)}
        onCloseAutoFocus={onCloseAutoFocus}
        {...rest}
      >
        {opener}
        {children}
      </AlertPrimitive.Content>
    </AlertPrimitive.Portal>
  );
}

export function AlertDialogHeader({ className, ...rest }: ComponentProps<'div'>) {
  return <div className={cx('flex flex-col gap-1', className)} {...rest} />;
}

export function AlertDialogTitle({
  className,
  ...rest
}: ComponentProps<typeof AlertPrimitive.Title>) {
  return <AlertPrimitive.Title className={cx('ui-dialog-title', className)} {...rest} />;
}

export function AlertDialogDescription({
  className,
  ...rest
}: ComponentProps<typeof AlertPrimitive.Description>) {
  return (
    <AlertPrimitive.Description className={cx('ui-dialog-description', className)} {...rest} />
  );
}

export function AlertDialogFooter({ className, ...rest }: ComponentProps<'div'>) {
  return <div className={cx('ui-dialog-footer', className)} {...rest} />;
}

type AnswerLook = { variant?: ButtonVariant; size?: ButtonSize };

/** Closes the question after `onClick`, unless that prevented the press's default. */
export function AlertDialogAction({
  variant,
  size = 'md',
  className,
  ...rest
}: ComponentProps<typeof AlertPrimitive.Action> & AnswerLook) {
  return (
    <AlertPrimitive.Action className={cx(buttonVariants({ variant, size }), className)} {...rest} />
  );
}

export function AlertDialogCancel({
  variant = 'outline',
  size = 'md',
  className,
  ...rest
}: ComponentProps<typeof AlertPrimitive.Cancel> & AnswerLook) {
  return (
    <AlertPrimitive.Cancel className={cx(buttonVariants({ variant, size }), className)} {...rest} />
  );
}

type ConfirmActionProps = {
  trigger: ReactElement;
  title: ReactNode;
  description?: ReactNode;
  confirmLabel?: ReactNode;
  cancelLabel?: ReactNode;
  onConfirm: () => void;
};

export function ConfirmAction({
  trigger,
  title,
  description,
  confirmLabel = 'Delete',
  cancelLabel = 'Cancel',
  onConfirm,
}: ConfirmActionProps) {
  return (
    <AlertDialog>
      <AlertDialogTrigger asChild>{trigger}</AlertDialogTrigger>
      <AlertDialogContent size="sm">
        <AlertDialogHeader>
          <AlertDialogTitle>{title}</AlertDialogTitle>
          {description && <AlertDialogDescription>{description}</AlertDialogDescription>}
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel>{cancelLabel}</AlertDialogCancel>
          <AlertDialogAction variant="destructive" onClick={() => onConfirm()}>
            {confirmLabel}
          </AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
