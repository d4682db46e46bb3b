import { Command as CommandPrimitive, useCommandState } from 'cmdk';
import { Search } from 'lucide-react';
import { type ComponentProps, type ReactNode, useEffect, useRef } from 'react';
import { cx } from '../cx.ts';
import { Dialog, DialogContent, DialogDescription, DialogTitle } from './dialog.tsx';

/** A list that filters its items by what is typed, matched against each item's `value`. */
export function Command({ className, ...rest }: ComponentProps<typeof CommandPrimitive>) {
  return <CommandPrimitive className={cx('ui-command', className)} {...rest} />;
}

type CommandDialogProps = ComponentProps<typeof Dialog> & {
  title?: string;
  description?: string;
  showCloseButton?: boolean;
  /** Off where the caller leaves out and ranks items itself. */
  shouldFilter?: boolean;
  className?: string;
  children: ReactNode;
};

export function CommandDialog({
  title = 'Command Palette',
  description = 'Search for a command to run…',
  showCloseButton = false,
  shouldFilter,
  className,
  children,
  ...rest
}: CommandDialogProps) {
  return (
    <Dialog {...rest}>
      <DialogContent
        showCloseButton={showCloseButton}
        className={cx('ui-command-dialog', className)}
      >
        <DialogTitle className="sr-only">{title}</DialogTitle>
        <DialogDescription className="sr-only">{description}</DialogDescription>
        <Command label={title} shouldFilter={shouldFilter}>
          {children}
        </Command>
      </DialogContent>
    </Dialog>
  );
}

export function CommandInput({
  className,
  ...rest
}: ComponentProps<typeof CommandPrimitive.Input>) {
  return (
    <div className="flex h-10 shrink-0 items-center gap-2 border-b border-border px-3">
      <Search aria-hidden className="size-3.5 shrink-0 opacity-50" />
      <CommandPrimitive.Input
        className={cx(
          'h-full w-full bg-transparent outline-none disabled:cursor-not-allowed disabled:opacity-50',
          className,
        )}
        {...rest}
      />
    </div>
  );
}

export function CommandList({ className, ...rest }: ComponentProps<typeof CommandPrimitive.List>) {
  const list = useRef<HTMLDivElement>(null);
  const typed = useCommandState(({ search }) => search);
  useEffect(() => {
    if (!typed) return undefined;
    // The best match comes first, but is looked for where it stood before.
    const frame = requestAnimationFrame(() => list.current?.scrollTo({ top: 0 }));
    return () => cancelAnimationFrame(frame);
  }, [typed]);
  return (
    <CommandPrimitive.List ref={list} className={cx('ui-command-list', className)} {...rest} />
  );
}

export function CommandEmpty({
  className,
  ...rest
}: ComponentProps<typeof CommandPrimitive.Empty>) {
  return (
    <CommandPrimitive.Empty className={cx('py-8 text-center text-muted', className)} {...rest} />
  );
}

export function CommandGroup({
  className,
  ...rest
}: ComponentProps<typeof CommandPrimitive.Group>) {
  return <CommandPrimitive.Group className={cx('ui-command-group', className)} {...rest} />;
}

export function CommandItem({ className, ...rest }: ComponentProps<typeof CommandPrimitive.Item>) {
  return <CommandPrimitive.Item className={cx('ui-menu-item', className)} {...rest} />;
}

export function CommandSeparator({
  className,
  ...rest
}: ComponentProps<typeof CommandPrimitive.Separator>) {
  return <CommandPrimitive.Separator className={cx('ui-menu-separator', className)} {...rest} />;
}
