import { Tabs as TabsPrimitive } from 'radix-ui';
import type { ComponentProps, ReactNode } from 'react';
import { cx } from '../cx.ts';

/** "default" is a row of quiet tabs, "line" the strip across the top of a page. */
type TabsLook = { variant?: 'default' | 'line' };

export function tabsListVariants({ variant = 'default' }: TabsLook = {}): string {
  return cx('ui-tabs-list', variant === 'line' && 'ui-tabs-list-line');
}

export function Tabs({ className, ...rest }: ComponentProps<typeof TabsPrimitive.Root>) {
  return <TabsPrimitive.Root className={cx('ui-tabs', className)} {...rest} />;
}

export function TabsList({
  variant,
  className,
  ...rest
}: ComponentProps<typeof TabsPrimitive.List> & TabsLook) {
  return <TabsPrimitive.List className={cx(tabsListVariants({ variant }), className)} {...rest} />;
}

/** A page's tabs, and at their right end what one does there. */
export function TabsBar({
  actions,
  ...rest
}: ComponentProps<typeof TabsPrimitive.List> & { actions: ReactNode }) {
  return (
    <div className="ui-tabs-bar">
      <TabsList variant="line" {...rest} />
      {actions}
    </div>
  );
}

export function TabsTrigger({ className, ...rest }: ComponentProps<typeof TabsPrimitive.Trigger>) {
  return <TabsPrimitive.Trigger className={cx('ui-tab', className)} {...rest} />;
}

export function TabsContent({ className, ...rest }: ComponentProps<typeof TabsPrimitive.Content>) {
  return <TabsPrimitive.Content className={cx('min-w-0', className)} {...rest} />;
}
