import { useState } from 'react';
import type { PersonaFields, PublicPersona } from '#common/ugc.ts';
import { Button } from '#renderer/ui/controls.tsx';
import {
  Sheet,
  SheetContent,
  SheetDescription,
  SheetFooter,
  SheetHeader,
  SheetTitle,
} from '#renderer/ui/overlays/sheet.tsx';
import { useUgcMutations } from '../data/mutations.ts';
import { ProfileFields } from '../new-creator/profile-fields.tsx';
import { type CreatorLockDraft, CreatorLockFields } from './lock-fields.tsx';
import { StoryFields } from './story-fields.tsx';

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
  /** Further down than who the creator is. */
  startsAtLock: boolean;
  open: boolean;
  onOpenChange: (open: boolean) => void;
};

const scrollTo = (section: HTMLElement | null) => section?.scrollIntoView();

/** All that its owner says of a creator. */
export function CreatorLockSheet({
  persona,
  startsAtLock,
  open,
  onOpenChange,
}: CreatorLockSheetProps) {
  const { updatePersona } = useUgcMutations();
  const [edited, setEdited] = useState<PersonaFields | null>(null);
  /** The lists keep their own text: only a new form shows the stored ones again. */
  const [formNumber, setFormNumber] = useState(0);
  const shown = { ...persona, ...edited };
  const edit = (patch: PersonaFields) => setEdited((now) => ({ ...now, ...patch }));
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
          <ProfileFields value={shown} onChange={edit} />
          <StoryFields key={`story ${formNumber}`} value={shown} onChange={edit} />
          <div ref={startsAtLock ? scrollTo : undefined} className="pt-8">
            <CreatorLockFields key={formNumber} value={shown} onChange={edit} />
          </div>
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
            disabled={!edited || !shown.name.trim()}
            isBusy={isPending}
            onClick={() =>
              updatePersona.mutate(
                { ...lockDraftOf(persona), ...edited, personaId: persona.id },
                { onSuccess: () => change(false) },
              )
            }
          >
            Save
          </Button>
        </SheetFooter>
      </SheetContent>
    </Sheet>
  );
}
