import { UserRound } from 'lucide-react';
import { useState } from 'react';
import type { LibraryTemplate, PublicPersona, StudioFileSummary } from '#common/ugc.ts';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import {
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Skeleton } from '#renderer/ui/states.tsx';
import { usePersonas } from '../data/queries.ts';
import { UGC_CREATORS_HREF, UgcLink } from '../navigation.tsx';

type PersonaPickerProps = {
  /** The dialog is open while there is one. */
  template: LibraryTemplate | null;
  pending: boolean;
  error: Error | null;
  onClose: () => void;
  onCreate: (personaId?: string) => void;
};

export function PersonaPickerDialog({
  template,
  pending,
  error,
  onClose,
  onCreate,
}: PersonaPickerProps) {
  const [personaId, setPersonaId] = useState<string>();
  const personas = usePersonas(template !== null);
  const close = () => {
    setPersonaId(undefined);
    onClose();
  };
  return (
    <Dialog open={template !== null} onOpenChange={close}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{template?.name}: pick a creator</DialogTitle>
          <DialogDescription>
            The creator's look and voice are used in every photo and clip of this file.
          </DialogDescription>
        </DialogHeader>
        <QueryView
          dense
          query={personas}
          failure="Couldn't load personas"
          loading={
            <div className="grid gap-2">
              <Skeleton className="h-14" />
              <Skeleton className="h-14" />
            </div>
          }
        >
          {(all) => (
            <PersonaList
              personas={all.filter(({ status }) => status !== 'archived')}
              chosen={personaId}
              onChoose={setPersonaId}
            />
          )}
        </QueryView>
        <Failure error={error} />
        <DialogFooter>
          <Button variant="outline" disabled={pending} onClick={() => onCreate()}>
            Continue without
          </Button>
          <Button disabled={pending || !personaId} onClick={() => onCreate(personaId)}>
            Create file
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

type PersonaListProps = {
  personas: readonly PublicPersona[];
  chosen: string | undefined;
  onChoose: (personaId: string) => void;
};

function PersonaList({ personas, chosen, onChoose }: PersonaListProps) {
  if (personas.length === 0) {
    return (
      <p className="text-muted">
        No creators yet.{' '}
        <UgcLink href={UGC_CREATORS_HREF} className="text-info hover:underline">
          Create a persona in UGC
        </UgcLink>{' '}
        first, or continue and pick one later.
      </p>
    );
  }
  return (
    <div className="-mx-2 grid max-h-80 grid-cols-1 gap-0.5 overflow-y-auto px-2 py-0.5">
      {personas.map(({ id, name, bio, coverUrl, referenceAssetIds }) => {
        const isReady = referenceAssetIds.length > 0;
        return (
          <button
            key={id}
            type="button"
            disabled={!isReady}
            aria-pressed={chosen === id}
            onClick={() => onChoose(id)}
            className={cx(
              'flex items-center gap-3 rounded-control p-2 text-left transition-colors hover:bg-muted disabled:opacity-50',
              chosen === id && 'bg-selected',
            )}
          >
            <span className="grid size-10 shrink-0 place-items-center overflow-hidden rounded-control bg-muted text-muted">
              {coverUrl ? (
                <img src={coverUrl} alt="" className="size-full object-cover" />
              ) : (
                <UserRound aria-hidden className="size-4" />
              )}
            </span>
            <span className="min-w-0">
              <span title={name} className="block truncate font-medium">
                {name}
              </span>
              <span className="block truncate text-label text-muted">
                {isReady ? bio || 'Ready' : "Pick this persona's look in UGC first"}
              </span>
            </span>
          </button>
        );
      })}
    </div>
  );
}

type RenameProps = {
  /** The dialog is open while there is one. */
  file: StudioFileSummary | null;
  pending: boolean;
  error: Error | null;
  onClose: () => void;
  onSave: (name: string) => void;
};

export const RenameDialog = ({ file, onClose, ...form }: RenameProps) => (
  <Dialog open={file !== null} onOpenChange={onClose}>
    <DialogContent className="max-w-sm">
      <DialogHeader>
        <DialogTitle>Rename file</DialogTitle>
      </DialogHeader>
      {file && <RenameForm key={file.id} initial={file.name} {...form} />}
    </DialogContent>
  </Dialog>
);

type RenameFormProps = Pick<RenameProps, 'pending' | 'error' | 'onSave'> & { initial: string };

function RenameForm({ initial, pending, error, onSave }: RenameFormProps) {
  const [name, setName] = useState(initial);
  const trimmed = name.trim();
  return (
    <form
      className="grid gap-4"
      onSubmit={(event) => {
        event.preventDefault();
        if (trimmed && !pending) onSave(trimmed);
      }}
    >
      <Input
        autoFocus
        aria-label="Name"
        value={name}
        onChange={(event) => setName(event.target.value)}
        onFocus={({ currentTarget }) => currentTarget.select()}
      />
      <Failure error={error} />
      <DialogFooter>
        <DialogClose asChild>
          <Button variant="outline">Cancel</Button>
        </DialogClose>
        <Button type="submit" disabled={!trimmed || pending}>
          Save
        </Button>
      </DialogFooter>
    </form>
  );
}
