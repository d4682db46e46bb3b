/** A creator of one's own, described from scratch. */

import { useState } from 'react';
import type { PersonaFields, PublicPersona } from '#common/ugc.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { DialogAnswers } from '#renderer/ui/overlays/dialog-answers.tsx';
import { CreatorLockFields } from '../creator-lock/lock-fields.tsx';
import { useUgcMutations } from '../data/mutations.ts';
import { ProfileFields } from './profile-fields.tsx';

type PersonaDialogProps = {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  onCreated: (persona: PublicPersona) => void;
};

/** What was entered is there again after closing, until the persona is made. */
export function PersonaDialog({ open, onOpenChange, onCreated }: PersonaDialogProps) {
  const { createPersona } = useUgcMutations();
  const [draft, setDraft] = useState<PersonaFields>({});
  const [hasLock, setHasLock] = useState(false);
  const change = (patch: PersonaFields) => setDraft((now) => ({ ...now, ...patch }));
  const create = () =>
    createPersona.mutate(
      { style: {}, ...draft },
      {
        onSuccess: (persona) => {
          setDraft({});
          setHasLock(false);
          onCreated(persona);
        },
      },
    );
  const { isPending, error } = createPersona;
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-h-[85vh] max-w-lg overflow-y-auto">
        <DialogHeader>
          <DialogTitle>New persona</DialogTitle>
          <DialogDescription>
            A consistent character who talks about your app. Be specific — every image and clip is
            generated from this.
          </DialogDescription>
        </DialogHeader>
        <ProfileFields value={draft} onChange={change} />
        {hasLock ? (
          <CreatorLockFields value={draft} onChange={change} />
        ) : (
          <Button
            variant="outline"
            size="sm"
            className="justify-self-start"
            onClick={() => setHasLock(true)}
          >
            Add a creator lock (face, signature details, camera habits)
          </Button>
        )}
        <Failure error={error} />
        <DialogAnswers isPending={isPending} disabled={!draft.name?.trim()} onConfirm={create}>
          Create persona
        </DialogAnswers>
      </DialogContent>
    </Dialog>
  );
}
