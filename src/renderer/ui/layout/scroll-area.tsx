import { ScrollArea as ScrollAreaPrimitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { cx } from '../cx.ts';

export function ScrollArea({
  className,
  children,
  ...rest
}: ComponentProps<typeof ScrollAreaPrimitive.Root>) {
  return (
    <ScrollAreaPrimitive.Root className={cx('relative overflow-hidden', className)} {...rest}>
      <ScrollAreaPrimitive.Viewport className="size-full">{children}</ScrollAreaPrimitive.Viewport>
      <ScrollBar />
      <ScrollAreaPrimitive.Corner />
    </ScrollAreaPrimitive.Root>
  );
}

export function ScrollBar({
  orientation = 'vertical',
  className,
  ...rest
}: ComponentProps<typeof ScrollAreaPrimitive.Scrollbar>) {
  return (
    <ScrollAreaPrimitive.Scrollbar
      orientation={orientation}
      className={cx(
        'flex touch-none p-0.5 select-none',
        orientation === 'vertical' ? 'w-2' : 'h-2 flex-col',
        className,
      )}
      {...rest}
    >
      <ScrollAreaPrimitive.Thumb className="flex-1 rounded-full bg-strong" />
    </ScrollAreaPrimitive.Scrollbar>
  );
}
