import { Tabs as TabsPrimitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { cx } from '../cx.ts';

/**
 * "default" is a row of quiet tabs, "line" the strip across the top of a page, "second" the parts of one of
 * its tabs, right under it. Both stay while the page scrolls.
 */
type TabsLook = { variant?: 'default' | 'line' | 'second' };

export function tabsListVariants({ variant = 'default' }: TabsLook = {}): string {
  return cx('ui-tabs-list', variant !== 'default' && `ui-tabs-list-${variant}`);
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

export function TabsTrigger({ className, ...rest }: ComponentProps<typeof TabsPrimitive.Trigger>) {
  return <TabsPrimitive.Trigger className={cx('ui-tab', className)} {...rest} />;
}

export function TabsContent({ className, ...rest }: ComponentProps<typeof TabsPrimitive.Content>) {
  return <TabsPrimitive.Content className={cx('min-w-0', className)} {...rest} />;
}
