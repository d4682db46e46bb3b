/** Keeps Escape, or a press beside a dialog, from throwing away what was written in it. */

import { type FocusEvent, useRef, useState } from 'react';
import { ConfirmDialog } from './confirm-dialog.tsx';

/** `close` closes the dialog after all. */
export function useWrittenText(close: () => void) {
  /** What stood in each text when it was first gone to. */
  const texts = useRef(new Map<HTMLTextAreaElement, string>());
  const [isAsking, setIsAsking] = useState(false);
  const isWritten = () =>
    [...texts.current].some(
      ([field, before]) => field.isConnected && field.value.trim() && field.value !== before,
    );
  return {
    remember({ target }: FocusEvent) {
      if (target instanceof HTMLTextAreaElement && !texts.current.has(target)) {
        texts.current.set(target, target.value);
      }
    },
    /** For whatever would dismiss the dialog. */
    askFirst(event: Event) {
      if (event.defaultPrevented || !isWritten()) return;
      event.preventDefault();
      setIsAsking(true);
    },
    question: (
      <ConfirmDialog
        title="Discard what you have written?"
        confirmLabel="Discard"
        cancelLabel="Keep writing"
        isOpen={isAsking}
        onClose={() => setIsAsking(false)}
        run={close}
      />
    ),
  };
}
