/** The personas that all photos and clips are made of. */

import { Plus, UserRound } from 'lucide-react';
import { useState } from 'react';
import type { PublicPersona } from '#common/ugc.ts';
import { Button, SegmentedControl } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, Status } from '#renderer/ui/states.tsx';
import { PersonaPortrait } from '../creator-lock/portrait.tsx';
import { UgcBalance, UgcModeSwitch } from '../data/mode.tsx';
import { usePersonas, useWaitingClips } from '../data/queries.ts';
import { useUgcNav } from '../navigation.tsx';
import { CreatorLibraryDialog } from '../new-creator/creator-library.tsx';
import { PersonaDialog } from '../new-creator/persona-dialog.tsx';
import { ArchivedPersona } from './archived-persona.tsx';
import { PersonaDetail } from './persona-detail.tsx';

export function UgcTab() {
  const personas = usePersonas();
  const { personaId } = useUgcNav().nav;
  /** As it was then: a creator archived since leaves the list, one brought back returns to it. */
  const [picked, setPicked] = useState<PublicPersona | null>(null);
  const [isBrowsing, setBrowsing] = useState(false);
  const [isCreating, setCreating] = useState(false);
  usePageHeaderExtension({
    extraActions: (
      <>
        <UgcModeSwitch />
        <UgcBalance />
      </>
    ),
  });
  const browse = () => setBrowsing(true);
  const showCreated = (persona: PublicPersona) => {
    setPicked(persona);
    setBrowsing(false);
    setCreating(false);
  };
  return (
    <>
      <QueryView
        query={personas}
        failure="Couldn't load personas"
        isEmpty={({ length }) => length === 0}
        empty={
          <EmptyState
            tone="plain"
            icon={UserRound}
            title="No personas yet"
            description="Create a persona — who they are, how they look and sound — then generate their look and first clips."
            action={
              <Button size="sm" onClick={browse}>
                New persona
              </Button>
            }
          />
        }
      >
        {(all) => (
          <Personas
            all={all}
            picked={picked ?? all.find(({ id }) => id === personaId) ?? null}
            onPick={setPicked}
            onNew={browse}
          />
        )}
      </QueryView>
      <CreatorLibraryDialog
        open={isBrowsing}
        onOpenChange={setBrowsing}
        onScratch={() => {
          setBrowsing(false);
          setCreating(true);
        }}
        onCreated={showCreated}
      />
      <PersonaDialog open={isCreating} onOpenChange={setCreating} onCreated={showCreated} />
    </>
  );
}

const isArchived = ({ status }: PublicPersona): boolean => status === 'archived';

const TILE = 'relative aspect-3/4 w-32 shrink-0 overflow-hidden rounded-panel transition-colors';

type PersonasProps = {
  all: readonly PublicPersona[];
  picked: PublicPersona | null;
  onPick: (persona: PublicPersona | null) => void;
  onNew: () => void;
};

function Personas({ all, picked, onPick, onNew }: PersonasProps) {
  const archived = all.filter(isArchived);
  const wanted = all.filter((persona) => !isArchived(persona));
  const waiting = useWaitingClips().data ?? [];
  const isArchive =
    picked !== null && isArchived(picked) && archived.some(({ id }) => id === picked.id);
  const shown = isArchive ? archived : wanted;
  const selected = shown.find(({ id }) => id === picked?.id) ?? shown[0];
  return (
    <>
      <DashboardSection
        title="UGC personas"
        action={
          archived.length > 0 && (
            <SegmentedControl
              aria-label="Which personas"
              value={isArchive ? 'archived' : 'current'}
              onValueChange={(list) => onPick((list === 'archived' ? archived : wanted)[0] ?? null)}
              options={[
                { value: 'current', label: 'Current' },
                { value: 'archived', label: `Archived (${archived.length})` },
              ]}
            />
          )
        }
      >
        <section
          aria-label="Personas"
          className="-mx-6 flex gap-3 overflow-x-auto px-6 py-1 [scrollbar-width:thin]"
        >
          {shown.map((persona) => (
            <PersonaCard
              key={persona.id}
              persona={persona}
              waiting={waiting.filter(({ personaId }) => personaId === persona.id).length}
              selected={persona === selected}
              onSelect={() => onPick(persona)}
            />
          ))}
          {!isArchive && (
            <button
              type="button"
              onClick={onNew}
              className={`${TILE} grid place-items-center content-center gap-2 border border-dashed border-strong text-muted hover:bg-muted`}
            >
              <Plus aria-hidden className="size-4" />
              New persona
            </button>
          )}
        </section>
      </DashboardSection>
      {selected &&
        (isArchive ? (
          <ArchivedPersona key={selected.id} persona={selected} />
        ) : (
          <PersonaDetail key={selected.id} persona={selected} />
        ))}
    </>
  );
}

type PersonaCardProps = {
  persona: PublicPersona;
  /** Clips that wait for their review. */
  waiting: number;
  selected: boolean;
  onSelect: () => void;
};

function PersonaCard({ persona, waiting, selected, onSelect }: PersonaCardProps) {
  const isReady = persona.referenceAssetIds.length > 0;
  return (
    <button
      type="button"
      aria-pressed={selected}
      onClick={onSelect}
      className={cx(TILE, 'text-left', selected && 'outline-2 outline-offset-2 outline-foreground')}
    >
      <PersonaPortrait persona={persona} className="size-full" />
      <span className="absolute inset-x-0 bottom-0 bg-linear-to-t from-window via-window/80 to-transparent p-2.5 pt-10">
        <span title={persona.name} className="block truncate font-medium">
          {persona.name}
        </span>
        {waiting > 0 ? (
          <Status tone="warning">{waiting} to review</Status>
        ) : (
          !isArchived(persona) && (
            <Status tone={isReady ? 'success' : 'muted'}>{isReady ? 'Ready' : 'Needs look'}</Status>
          )
        )}
      </span>
    </button>
  );
}
