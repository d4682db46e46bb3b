import type { KeyboardEvent } from 'react';

const STEPS: Readonly<Record<string, 'nextElementSibling' | 'previousElementSibling'>> = {
  ArrowDown: 'nextElementSibling',
  ArrowUp: 'previousElementSibling',
};

/** The arrow keys lead from row to row; with `isOpen` the next one opens in place of the last. */
export function stepThroughRows(event: KeyboardEvent<HTMLElement>, isOpen: boolean): void {
  const step = STEPS[event.key];
  const row = event.target;
  if (!step || !(row instanceof HTMLTableRowElement)) return;
  event.preventDefault();
  const next = row[step];
  if (!(next instanceof HTMLElement) || next.tabIndex < 0) return;
  next.focus();
  if (isOpen) next.click();
}
