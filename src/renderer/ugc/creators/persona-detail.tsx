import { Archive, Clapperboard, Fingerprint, Pencil } from 'lucide-react';
import { useState } from 'react';
import type { PublicPersona } from '#common/ugc.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { LoadFailure } from '#renderer/ui/query-view.tsx';
import { CreatorLockSheet } from '../creator-lock/lock-sheet.tsx';
import { useUgcMutations } from '../data/mutations.ts';
import { useStudioFiles } from '../data/queries.ts';
import { useStudioMutations } from '../data/studio-files.ts';
import { studioFileHref, useUgcNav } from '../navigation.tsx';
import { VoiceSelect } from '../new-creator/voice-select.tsx';
import { ClipsSection } from './clips-section.tsx';
import { LookSection } from './look-section.tsx';
import { PersonaApp } from './persona-app.tsx';
import { PersonaHeader } from './persona-header.tsx';

const isLocked = ({ identity, signatureDetails }: PublicPersona): boolean =>
  signatureDetails.length > 0 || Object.values(identity).some(Boolean);

export function PersonaDetail({ persona }: { persona: PublicPersona }) {
  const { updatePersona } = useUgcMutations();
  const { updatePersona: archive } = useUgcMutations();
  const [isEditing, setEditing] = useState(false);
  const [startsAtLock, setStartsAtLock] = useState(false);
  const studio = useStudioFileOf(persona);
  const edit = (atLock: boolean) => {
    setStartsAtLock(atLock);
    setEditing(true);
  };
  const failure = studio.error ?? updatePersona.error;
  return (
    <>
      <PersonaHeader
        persona={persona}
        actions={
          <>
            <Button
              variant="outline"
              size="sm"
              title="Name, bio, appearance, camera and voice habits"
              onClick={() => edit(false)}
            >
              <Pencil aria-hidden />
              Edit creator
            </Button>
            {!isLocked(persona) && (
              <Button
                variant="outline"
                size="sm"
                title="Face, signature details, camera and voice habits"
                onClick={() => edit(true)}
              >
                <Fingerprint aria-hidden />
                Set up creator lock
              </Button>
            )}
            <Button
              variant="outline"
              size="sm"
              title={
                studio.hasFile
                  ? "Open this creator's latest Studio file"
                  : 'Build a script → still → talking clip flow on a canvas'
              }
              disabled={!studio.isReady}
              isBusy={studio.isCreating}
              onClick={studio.open}
            >
              <Clapperboard aria-hidden />
              Open in Studio
            </Button>
            <ConfirmDialog
              trigger={
                <Button
                  variant="ghost"
                  size="icon-sm"
                  aria-label={`Archive ${persona.name}`}
                  title="Archive"
                >
                  <Archive aria-hidden />
                </Button>
              }
              title={`Archive ${persona.name}?`}
              description="Briefings and pickers leave this creator out. The clips stay, and you can bring the creator back."
              confirmLabel="Archive"
              run={() => archive.mutateAsync({ personaId: persona.id, status: 'archived' })}
            />
          </>
        }
      >
        <div className="mt-2 grid grid-cols-[max-content_minmax(0,18rem)] items-center justify-start gap-x-3 gap-y-2">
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
          <PersonaApp
            appId={persona.appId}
            onChoose={(appId) => updatePersona.mutate({ personaId: persona.id, appId })}
          />
        </div>
      </PersonaHeader>
      <LoadFailure query={studio.files} what="your Studio files" />
      <Failure error={failure} />
      <CreatorLockSheet
        persona={persona}
        startsAtLock={startsAtLock}
        open={isEditing}
        onOpenChange={setEditing}
      />
      {persona.referenceAssetIds.length > 0 && <ClipsSection persona={persona} />}
      <LookSection persona={persona} />
    </>
  );
}

/** The latest file in which the persona appears; without one, a new one is made. */
function useStudioFileOf({ id, name }: PublicPersona) {
  const files = useStudioFiles();
  const { createFile } = useStudioMutations();
  const { navigateHref } = useUgcNav();
  const file = files.data?.find(({ personaIds }) => personaIds.includes(id));
  const show = (fileId: string) => navigateHref(studioFileHref(fileId));
  return {
    files,
    hasFile: file !== undefined,
    isCreating: createFile.isPending,
    /** Whoever can't see the files would get a second one. */
    isReady: files.data !== undefined && !createFile.isPending,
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
