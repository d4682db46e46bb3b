/** Where the focus goes when a modal surface opens, and where it returns when it closes. */

import { type RefObject, useLayoutEffect, useRef } from 'react';

type OpenedBy = 'pointer' | 'touch' | 'keyboard';

/** Answers the element to focus; with none, the dialog's first control gets the focus. */
export type InitialFocus = (openedBy: OpenedBy, surface: HTMLElement) => HTMLElement | null;

/** Whoever came with the pointer finds no field chosen for them; the keyboard goes on at the first. */
export const focusDialogOnPointerOpen: InitialFocus = (openedBy, surface) =>
  openedBy === 'keyboard' ? null : surface;

let lastInput: OpenedBy = 'keyboard';

/** A dialog opens in answer to the last press; nothing else tells of which kind it was. */
export const lastOpenedBy = () => lastInput;

if (typeof window !== 'undefined') {
  const options = { capture: true, passive: true };
  const onPointer = (event: PointerEvent) => {
    lastInput = event.pointerType === 'touch' ? 'touch' : 'pointer';
  };
  const onKey = () => {
    lastInput = 'keyboard';
  };
  window.addEventListener('pointerdown', onPointer, options);
  window.addEventListener('keydown', onKey, options);
}

/**
 * Most dialogs are opened by state and know no trigger, so the surface itself remembers who had the
 * focus. `opener` belongs before the surface's other children: a field with `autoFocus` takes the
 * focus in the same pass.
 */
export function useReturnFocus() {
  const remembered = useRef<HTMLElement | null>(null);
  const onCloseAutoFocus = (event: Event) => {
    const target = (remembered.current && stillThere(remembered.current)) ?? innermostPage();
    remembered.current = null;
    // What closed the surface may have led to another page, which has the focus by now.
    const isTaken = document.activeElement !== document.body;
    if (!target && !isTaken) return;
    event.preventDefault();
    if (!isTaken) target?.focus();
  };
  return { opener: <Opener remembered={remembered} />, onCloseAutoFocus };
}

function Opener({ remembered }: { remembered: RefObject<HTMLElement | null> }) {
  useLayoutEffect(() => {
    const focused = document.activeElement;
    if (focused instanceof HTMLElement) remembered.current ??= whoOpened(focused);
  }, [remembered]);
  return null;
}

/** A menu is gone by the time the dialog closes that it opened: its own trigger stands in for it. */
function whoOpened(element: HTMLElement): HTMLElement {
  const menu = element.closest('[role="menu"]');
  const trigger = document.getElementById(menu?.getAttribute('aria-labelledby') ?? '');
  return trigger ? whoOpened(trigger) : element;
}

/** Behind the settings the other pages stay, but nobody sees them. */
const stillThere = (element: HTMLElement) =>
  element !== document.body && element.checkVisibility() ? element : null;

/** Where the keyboard goes on when whatever opened the surface is gone. */
function innermostPage(): HTMLElement | null {
  const pages = document.querySelectorAll<HTMLElement>('[data-page]');
  return [...pages].findLast((page) => page.checkVisibility()) ?? null;
}
