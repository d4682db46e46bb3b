import { useEffect } from 'react';

const TAKES_TEXT = 'input, textarea, [contenteditable]';

/** Runs it unless the key belongs to a text or to a layer above. */
export function useEscape(onEscape: (() => void) | undefined): void {
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented) return;
      if (!(event.target as Element).closest(TAKES_TEXT)) onEscape?.();
    };
    document.addEventListener('keydown', press);
    return () => document.removeEventListener('keydown', press);
  }, [onEscape]);
}
