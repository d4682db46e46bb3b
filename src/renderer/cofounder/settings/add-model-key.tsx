/** The one button that leads to a model wherever one is missing. */

import { useState } from 'react';
import { Button, type ButtonSize, type ButtonVariant } from '#renderer/ui/controls.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { useLlmCatalog } from '../data/preferences.ts';
import { ModelSettings } from './model-settings.tsx';

/** Nobody's key can pay for a model. */
export const useIsModelKeyMissing = (): boolean => useLlmCatalog().data?.answering === null;

type AddModelKeyProps = { variant?: ButtonVariant; size?: ButtonSize };

export function AddModelKey({ variant = 'default', size = 'sm' }: AddModelKeyProps) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <Button variant={variant} size={size} onClick={() => setIsOpen(true)}>
        Add a model key
      </Button>
      <Dialog open={isOpen} onOpenChange={setIsOpen}>
        <DialogContent>
          <DialogHeader>
            <DialogTitle>Add a model key</DialogTitle>
            <DialogDescription>
              Your co-founder thinks with a language model of your choice. Its provider bills you
              for what it reads and writes.
            </DialogDescription>
          </DialogHeader>
          <ModelSettings isFirstKey onSaved={() => setIsOpen(false)} />
        </DialogContent>
      </Dialog>
    </>
  );
}
