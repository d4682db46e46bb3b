import { useState } from 'react';
import type { PublicPersona } from '#bridge/studio.ts';
import { Button } from '#renderer/ui/controls.tsx';
import {
  Sheet,
  SheetContent,
  SheetDescription,
  SheetFooter,
  SheetHeader,
  SheetTitle,
} from '#renderer/ui/overlays/sheet.tsx';
import { Spinner } from '#renderer/ui/states.tsx';
import { useUgcMutations } from '../data/mutations.ts';
import { type CreatorLockDraft, CreatorLockFields } from './lock-fields.tsx';

function lockDraftOf(persona: PublicPersona): CreatorLockDraft {
  const { identity, signatureDetails, imperfections, neverChange } = persona;
  const { cameraHabits, voiceProfile, lane, formats } = persona;
  return {
    ...{ identity, signatureDetails, imperfections, neverChange },
    ...{ cameraHabits, voiceProfile, lane, formats },
  };
}

type CreatorLockSheetProps = {
  persona: PublicPersona;
  open: boolean;
  onOpenChange: (open: boolean) => void;
};

export function CreatorLockSheet({ persona, open, onOpenChange }: CreatorLockSheetProps) {
  const { updatePersona } = useUgcMutations();
  const [edited, setEdited] = useState<CreatorLockDraft | null>(null);
  /** The lists keep their own text: only a new form shows the stored ones again. */
  const [formNumber, setFormNumber] = useState(0);
  const shown = edited ?? lockDraftOf(persona);
  const reset = () => {
    setEdited(null);
    setFormNumber((number) => number + 1);
  };
  const change = (isOpen: boolean) => {
    if (!isOpen) reset();
    onOpenChange(isOpen);
  };
  const { isPending, error } = updatePersona;
  return (
    <Sheet open={open} onOpenChange={change}>
      <SheetContent className="w-full max-w-2xl">
        <SheetHeader>
          <SheetTitle>{persona.name}</SheetTitle>
          <SheetDescription>
            What stays the same in every generation, so the feed reads as one real person.
          </SheetDescription>
        </SheetHeader>
        <div className="min-h-0 flex-1 overflow-y-auto p-5">
          <CreatorLockFields
            key={formNumber}
            value={shown}
            onChange={(patch) => setEdited({ ...shown, ...patch })}
          />
        </div>
        <SheetFooter className="flex-row items-center border-t border-border pt-4">
          <p
            role={error ? 'alert' : undefined}
            title={error?.message}
            className="min-w-0 flex-1 truncate text-label text-destructive"
          >
            {error?.message}
          </p>
          <Button variant="outline" disabled={!edited} onClick={reset}>
            Reset
          </Button>
          <Button
            disabled={!edited || isPending}
            onClick={() =>
              updatePersona.mutate(
                { ...shown, personaId: persona.id },
                { onSuccess: () => change(false) },
              )
            }
          >
            {isPending && <Spinner />}
            Save
          </Button>
        </SheetFooter>
      </SheetContent>
    </Sheet>
  );
}
