import { Undo2 } from 'lucide-react';
import type { PublicPersona } from '#common/ugc.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { useUgcMutations } from '../data/mutations.ts';
import { ClipsSection } from './clips-section.tsx';
import { PersonaHeader } from './persona-header.tsx';

/** A creator who is no longer wanted: the clips stay, and so does the way back. */
export function ArchivedPersona({ persona }: { persona: PublicPersona }) {
  const { mutate, isPending, error } = useUgcMutations().updatePersona;
  const hasLook = persona.referenceAssetIds.length > 0;
  return (
    <>
      <PersonaHeader
        persona={persona}
        actions={
          <Button
            variant="outline"
            size="sm"
            isBusy={isPending}
            onClick={() => mutate({ personaId: persona.id, status: hasLook ? 'active' : 'draft' })}
          >
            <Undo2 aria-hidden />
            Bring back
          </Button>
        }
      >
        <p className="text-label text-muted">
          Archived: no briefing proposes a clip, and no picker offers this creator.
        </p>
      </PersonaHeader>
      <Failure error={error} />
      {hasLook && <ClipsSection persona={persona} />}
    </>
  );
}
