import { Popover as PopoverPrimitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { cx } from '../cx.ts';

export const Popover = PopoverPrimitive.Root;
export const PopoverTrigger = PopoverPrimitive.Trigger;

/** Stands where the popover belongs and opens nothing. */
export const PopoverAnchor = PopoverPrimitive.Anchor;

type PopoverContentProps = ComponentProps<typeof PopoverPrimitive.Content> & {
  container?: HTMLElement | null;
};

export function PopoverContent({
  align = 'start',
  alignOffset = 0,
  side = 'bottom',
  sideOffset = 4,
  collisionPadding = 8,
  container,
  className,
  ...rest
}: PopoverContentProps) {
  return (
    <PopoverPrimitive.Portal container={container}>
      <PopoverPrimitive.Content
        data-slot="popover-content"
        className={cx('ui-popover ui-menu-motion', className)}
        {...{ align, alignOffset, side, sideOffset, collisionPadding }}
        {...rest}
      />
    </PopoverPrimitive.Portal>
  );
}

/** The kit's own surfaces: a popover in the page's overlay layer shows above them. */
const KIT_SURFACES = new Set([
  'dialog-content',
  'sheet-content',
  'alert-dialog-content',
  'popover-content',
]);

/**
 * Where a popover belongs that opens from `trigger`: inside the dialog around it when that isn't the
 * kit's own, since such a dialog may lie above every layer of the kit; otherwise in the page.
 */
export function popoverContainerFor(trigger: Element | null | undefined): HTMLElement | null {
  const dialog = trigger?.closest<HTMLElement>('[role="dialog"], [role="alertdialog"]');
  return dialog && !KIT_SURFACES.has(dialog.dataset.slot ?? '') ? dialog : null;
}
