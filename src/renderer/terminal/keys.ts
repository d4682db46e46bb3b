import { useEffect } from 'react';
import { useTerminalStore } from './store.ts';

/** The key that opens and closes the panel, also from inside a terminal. */
export const isTerminalKey = ({ ctrlKey, code }: KeyboardEvent): boolean =>
  ctrlKey && code === 'Backquote';

export const TERMINAL_KEYS = 'Ctrl `';

export function useTerminalKey(): void {
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      if (!isTerminalKey(event)) return;
      event.preventDefault();
      useTerminalStore.getState().toggle();
    };
    document.addEventListener('keydown', press);
    return () => document.removeEventListener('keydown', press);
  }, []);
}
