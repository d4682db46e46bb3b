/** Keeps Escape, or a press beside a dialog or sheet, from throwing away what was written in it. */

import { Dialog as DialogPrimitive } from 'radix-ui';
import { type ComponentProps, type FocusEvent, useRef, useState } from 'react';
import { ConfirmDialog } from './confirm-dialog.tsx';

type ContentProps = ComponentProps<typeof DialogPrimitive.Content>;

/** `guards` belong to the surface's content, `question` among its children. */
export function useWrittenText({ onInteractOutside }: Pick<ContentProps, 'onInteractOutside'>) {
  /** What stood in each text when it was first gone to. */
  const texts = useRef(new Map<HTMLTextAreaElement, string>());
  const close = useRef<HTMLButtonElement>(null);
  const [isAsking, setIsAsking] = useState(false);
  const isWritten = () =>
    [...texts.current].some(
      ([field, before]) => field.isConnected && field.value.trim() && field.value !== before,
    );
  const askFirst = (event: Event) => {
    if (event.defaultPrevented || !isWritten()) return;
    event.preventDefault();
    setIsAsking(true);
  };
  const guards = {
    onFocusCapture: ({ target }: FocusEvent) => {
      if (target instanceof HTMLTextAreaElement && !texts.current.has(target)) {
        texts.current.set(target, target.value);
      }
    },
    onEscapeKeyDown: askFirst,
    onInteractOutside: (event) => {
      onInteractOutside?.(event);
      askFirst(event);
    },
  } satisfies ContentProps;
  const question = (
    <>
      <DialogPrimitive.Close ref={close} hidden />
      <ConfirmDialog
        title="Discard what you have written?"
        confirmLabel="Discard"
        cancelLabel="Keep writing"
        isOpen={isAsking}
        onClose={() => setIsAsking(false)}
        run={() => close.current?.click()}
      />
    </>
  );
  return { guards, question };
}
