import { Clapperboard, Fingerprint } from 'lucide-react';
import { useState } from 'react';
import type { PublicPersona } from '#bridge/studio.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { InlineError, Spinner } from '#renderer/ui/states.tsx';
import { CreatorLockSheet } from '../creator-lock/lock-sheet.tsx';
import { PersonaPortrait } from '../creator-lock/portrait.tsx';
import { useUgcMutations } from '../data/mutations.ts';
import { useStudioFiles } from '../data/queries.ts';
import { useStudioMutations } from '../data/studio-files.ts';
import { studioFileHref, useUgcNav } from '../navigation.tsx';
import { VoiceSelect } from '../new-creator/voice-select.tsx';
import { ClipsSection } from './clips-section.tsx';
import { LookSection } from './look-section.tsx';
import { PersonaApp } from './persona-app.tsx';

const isLocked = ({ identity, signatureDetails }: PublicPersona): boolean =>
  signatureDetails.length > 0 || Object.values(identity).some(Boolean);

export function PersonaDetail({ persona }: { persona: PublicPersona }) {
  const { updatePersona } = useUgcMutations();
  const [isEditing, setEditing] = useState(false);
  const studio = useStudioFileOf(persona);
  return (
    <>
      <header className="flex flex-wrap items-start gap-4">
        <PersonaPortrait persona={persona} className="size-16 shrink-0 rounded-panel" />
        <div className="grid min-w-0 flex-1 gap-1">
          <h2 className="text-title font-semibold">{persona.name}</h2>
          {persona.bio && <p className="max-w-2xl text-muted">{persona.bio}</p>}
          <div className="mt-2 grid grid-cols-[auto_18rem] items-center justify-start gap-x-3 gap-y-2">
            <label htmlFor={persona.id} className="text-label text-muted">
              Speaking voice
            </label>
            <VoiceSelect
              id={persona.id}
              className="w-full"
              value={persona.voiceId}
              disabled={updatePersona.isPending}
              onChange={(voiceId) => updatePersona.mutate({ personaId: persona.id, voiceId })}
            />
            <PersonaApp persona={persona} />
          </div>
        </div>
        <div className="flex gap-2">
          <Button
            variant="outline"
            size="sm"
            title="Face, signature details, camera and voice habits"
            onClick={() => setEditing(true)}
          >
            <Fingerprint aria-hidden />
            {isLocked(persona) ? 'Edit creator' : 'Set up creator lock'}
          </Button>
          <Button
            variant="outline"
            size="sm"
            title={
              studio.hasFile
                ? "Open this creator's latest Studio file"
                : 'Build a script → still → talking clip flow on a canvas'
            }
            disabled={studio.isPending}
            onClick={studio.open}
          >
            {studio.isCreating ? <Spinner /> : <Clapperboard aria-hidden />}
            Open in Studio
          </Button>
        </div>
      </header>
      {studio.error && <InlineError className="justify-start">{studio.error.message}</InlineError>}
      <CreatorLockSheet persona={persona} open={isEditing} onOpenChange={setEditing} />
      <LookSection persona={persona} />
      {persona.referenceAssetIds.length > 0 && <ClipsSection persona={persona} />}
    </>
  );
}

/** The latest file in which the persona appears; without one, a new one is made. */
function useStudioFileOf({ id, name }: PublicPersona) {
  const { data: files, isPending: isLoading } = useStudioFiles();
  const { createFile } = useStudioMutations();
  const { navigateHref } = useUgcNav();
  const file = files?.find(({ personaIds }) => personaIds.includes(id));
  const show = (fileId: string) => navigateHref(studioFileHref(fileId));
  return {
    hasFile: file !== undefined,
    isCreating: createFile.isPending,
    isPending: isLoading || createFile.isPending,
    error: createFile.error,
    open: () =>
      file
        ? show(file.id)
        : createFile.mutate(
            { templateId: 'talking-clip', personaId: id, name: `${name} story` },
            { onSuccess: (created) => show(created.id) },
          ),
  };
}
