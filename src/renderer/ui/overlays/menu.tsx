import { Check, ChevronRight } from 'lucide-react';
import { DropdownMenu as MenuPrimitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { cx } from '../cx.ts';

type Inset = { inset?: boolean };
const flag = (value: boolean | undefined) => (value ? '' : undefined);

export const DropdownMenu = MenuPrimitive.Root;
export const DropdownMenuGroup = MenuPrimitive.Group;
export const DropdownMenuSub = MenuPrimitive.Sub;
export const DropdownMenuRadioGroup = MenuPrimitive.RadioGroup;

/** With `asChild` the caller's own button opens the menu. */
export const DropdownMenuTrigger = MenuPrimitive.Trigger;

export function DropdownMenuContent({
  align = 'start',
  alignOffset = 0,
  side = 'bottom',
  sideOffset = 4,
  className,
  ...rest
}: ComponentProps<typeof MenuPrimitive.Content>) {
  return (
    <MenuPrimitive.Portal>
      <MenuPrimitive.Content
        data-slot="dropdown-menu-content"
        className={cx('ui-menu ui-menu-motion', className)}
        {...{ align, alignOffset, side, sideOffset }}
        {...rest}
      />
    </MenuPrimitive.Portal>
  );
}

export function DropdownMenuItem({
  variant = 'default',
  inset,
  className,
  ...rest
}: ComponentProps<typeof MenuPrimitive.Item> & Inset & { variant?: 'default' | 'destructive' }) {
  return (
    <MenuPrimitive.Item
      className={cx('ui-menu-item', className)}
      data-variant={variant}
      data-inset={flag(inset)}
      {...rest}
    />
  );
}

export function DropdownMenuLabel({
  inset,
  className,
  ...rest
}: ComponentProps<typeof MenuPrimitive.Label> & Inset) {
  return (
    <MenuPrimitive.Label
      className={cx('ui-menu-label', className)}
      data-inset={flag(inset)}
      {...rest}
    />
  );
}

export function DropdownMenuSubTrigger({
  inset,
  className,
  children,
  ...rest
}: ComponentProps<typeof MenuPrimitive.SubTrigger> & Inset) {
  return (
    <MenuPrimitive.SubTrigger
      className={cx('ui-menu-item', className)}
      data-inset={flag(inset)}
      {...rest}
    >
      {children}
      <ChevronRight aria-hidden className="ml-auto" />
    </MenuPrimitive.SubTrigger>
  );
}

/** Opens beside its trigger, a little higher, so that its first item stands on the trigger's line. */
export function DropdownMenuSubContent({
  alignOffset = -3,
  sideOffset = 0,
  className,
  ...rest
}: ComponentProps<typeof MenuPrimitive.SubContent>) {
  return (
    <MenuPrimitive.Portal>
      <MenuPrimitive.SubContent
        data-slot="dropdown-menu-sub-content"
        className={cx('ui-menu ui-submenu ui-menu-motion', className)}
        {...{ alignOffset, sideOffset }}
        {...rest}
      />
    </MenuPrimitive.Portal>
  );
}

function ItemTick() {
  return (
    <MenuPrimitive.ItemIndicator className="absolute right-2">
      <Check aria-hidden className="size-3.5" />
    </MenuPrimitive.ItemIndicator>
  );
}

export function DropdownMenuCheckboxItem({
  inset,
  className,
  children,
  ...rest
}: ComponentProps<typeof MenuPrimitive.CheckboxItem> & Inset) {
  return (
    <MenuPrimitive.CheckboxItem
      className={cx('ui-menu-item pr-8', className)}
      data-inset={flag(inset)}
      {...rest}
    >
      {children}
      <ItemTick />
    </MenuPrimitive.CheckboxItem>
  );
}

export function DropdownMenuRadioItem({
  inset,
  className,
  children,
  ...rest
}: ComponentProps<typeof MenuPrimitive.RadioItem> & Inset) {
  return (
    <MenuPrimitive.RadioItem
      className={cx('ui-menu-item pr-8', className)}
      data-inset={flag(inset)}
      {...rest}
    >
      {children}
      <ItemTick />
    </MenuPrimitive.RadioItem>
  );
}

export function DropdownMenuSeparator({
  className,
  ...rest
}: ComponentProps<typeof MenuPrimitive.Separator>) {
  return <MenuPrimitive.Separator className={cx('ui-menu-separator', className)} {...rest} />;
}

/** The keys that do the same, at the end of a menu item, a command or a tooltip. */
export function Shortcut({ className, ...rest }: ComponentProps<'kbd'>) {
  return <kbd className={cx('ui-shortcut', className)} {...rest} />;
}
