import { type RefObject, useEffect, useRef } from 'react';

/** On a page within another one, which then has the focus in its place. */
export const INNER_PAGE = { 'data-inner-page': '', 'data-page': '', tabIndex: -1 };

/**
 * Who has gone to another page goes on in it by keyboard, not where the link stood. `page` is focusable,
 * and `shown` names what it shows.
 */
export function usePageFocus(page: RefObject<HTMLElement | null>, shown: string): void {
  const before = useRef<string>(undefined);
  // Later than a layout effect: a dialog that closes with the navigation holds the focus until then.
  useEffect(() => {
    const isFirst = before.current === undefined;
    if (before.current === shown) return;
    before.current = shown;
    const focused = document.activeElement;
    // One that has loaded later than the navigation takes over from the page around it.
    const isHandedOn = focused !== document.body && focused?.contains(page.current);
    if (isFirst ? !isHandedOn : page.current?.contains(focused)) return;
    const inner = page.current?.querySelector<HTMLElement>('[data-inner-page]');
    (inner ?? page.current)?.focus();
  }, [page, shown]);
}
