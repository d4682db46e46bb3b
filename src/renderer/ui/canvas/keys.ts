const ELSEWHERE = 'input, textarea, [role="dialog"], [role="menu"], [role="listbox"]';

/** In a field a key edits its text; in a dialog or an open list nobody means the canvas behind it. */
export const isElsewhere = (target: EventTarget | null): boolean =>
  target instanceof HTMLElement && (target.isContentEditable || target.closest(ELSEWHERE) !== null);
