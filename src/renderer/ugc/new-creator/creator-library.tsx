/** Ready-made creators: a grid to pick from, and a page of each. */

import { ChevronLeft, Plus } from 'lucide-react';
import { useState } from 'react';
import { socialPlatformName } from '#common/social-platforms.ts';
import type { PublicPersona } from '#common/ugc.ts';
import { Button, SegmentedControl } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { TextField } from '#renderer/ui/field.tsx';
import { Properties } from '#renderer/ui/layout/bar.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { FACE_POINTS } from '../creator-lock/face-map.tsx';
import {
  CREATOR_CATEGORIES,
  CREATOR_TEMPLATES,
  type CreatorTemplate,
  creatorTemplateDraft,
  templatePreviewUrl,
} from '../creator-templates.ts';
import { useUgcMutations } from '../data/mutations.ts';
import { useStudioTemplates } from '../data/queries.ts';
import { voiceLabel } from '../studio/fields.tsx';

const ALL = 'all';

const CATEGORIES = [
  { value: ALL, label: 'All' },
  ...[...new Set(CREATOR_TEMPLATES.map(({ category }) => category))].map((category) => ({
    value: category,
    label: CREATOR_CATEGORIES[category],
  })),
];

const TILE =
  'group relative flex aspect-3/4 overflow-hidden rounded-panel border text-left transition-colors hover:border-strong';

type CreatorLibraryDialogProps = {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  onScratch: () => void;
  onCreated: (persona: PublicPersona) => void;
};

export function CreatorLibraryDialog({
  open,
  onOpenChange,
  onScratch,
  onCreated,
}: CreatorLibraryDialogProps) {
  const [category, setCategory] = useState<string>(ALL);
  const [picked, setPicked] = useState<CreatorTemplate | null>(null);
  const forget = () => setPicked(null);
  return (
    <Dialog
      open={open}
      onOpenChange={(isOpen) => {
        forget();
        onOpenChange(isOpen);
      }}
    >
      <DialogContent className="flex max-h-[85vh] max-w-4xl flex-col">
        {picked ? (
          <CreatorDetail
            creator={picked}
            onBack={forget}
            onCreated={(persona) => {
              forget();
              onCreated(persona);
            }}
          />
        ) : (
          <>
            <DialogHeader>
              <DialogTitle>New creator</DialogTitle>
              <DialogDescription>
                Start from a ready-made creator — face, voice and habits already set — or from
                scratch.
              </DialogDescription>
            </DialogHeader>
            <SegmentedControl
              aria-label="Creator category"
              className="self-start"
              value={category}
              onValueChange={setCategory}
              options={CATEGORIES}
            />
            <div className="-mx-2 grid min-h-0 flex-1 auto-rows-max grid-cols-2 gap-3 overflow-y-auto px-2 py-0.5 sm:grid-cols-3 md:grid-cols-4">
              <button
                type="button"
                onClick={onScratch}
                className={`${TILE} flex-col items-center justify-center gap-1 border-dashed border-strong p-4 text-center hover:bg-muted`}
              >
                <Plus aria-hidden className="mb-1 size-5 text-muted" />
                <span className="font-medium">Start from scratch</span>
                <span className="text-label text-muted">Describe your own creator</span>
              </button>
              {CREATOR_TEMPLATES.filter(
                (creator) => category === ALL || creator.category === category,
              ).map((creator) => (
                <CreatorCard key={creator.id} creator={creator} onPick={() => setPicked(creator)} />
              ))}
            </div>
          </>
        )}
      </DialogContent>
    </Dialog>
  );
}

const Preview = ({ creator }: { creator: CreatorTemplate }) => {
  const url = templatePreviewUrl(creator.preview);
  return url && <img src={url} alt="" className="absolute inset-0 size-full object-cover" />;
};

type CreatorCardProps = { creator: CreatorTemplate; onPick: () => void };

const CreatorCard = ({ creator, onPick }: CreatorCardProps) => (
  <button type="button" onClick={onPick} className={`${TILE} items-end border-border bg-muted`}>
    <Preview creator={creator} />
    <span className="relative w-full bg-linear-to-t from-window via-window/80 to-transparent p-3 pt-10">
      <span className="block truncate font-medium">
        {creator.name} · {creator.title}
      </span>
      <span title={creator.tagline} className="block truncate text-label text-muted">
        {creator.tagline}
      </span>
    </span>
  </button>
);

type CreatorDetailProps = {
  creator: CreatorTemplate;
  onBack: () => void;
  onCreated: (persona: PublicPersona) => void;
};

const SHOWN_FEATURES = 6;
const SHOWN_PLATFORMS = 3;

function CreatorDetail({ creator, onBack, onCreated }: CreatorDetailProps) {
  const { createPersona } = useUgcMutations();
  const { data: flows = [] } = useStudioTemplates();
  const [typed, setTyped] = useState(creator.name);
  const name = typed.trim() || creator.name;
  const { isPending, error } = createPersona;
  const features = FACE_POINTS.slice(0, SHOWN_FEATURES).map(
    ({ key, label }) => [label, <Line key={key} text={creator.identity[key]} />] as const,
  );
  return (
    <>
      <DialogHeader className="flex-row items-center gap-3">
        <Button variant="ghost" size="icon-sm" aria-label="Back to the library" onClick={onBack}>
          <ChevronLeft aria-hidden />
        </Button>
        <div>
          <DialogTitle>
            {creator.name} · {creator.title}
          </DialogTitle>
          <DialogDescription>{creator.tagline}</DialogDescription>
        </div>
      </DialogHeader>
      <div className="grid min-h-0 flex-1 gap-6 overflow-y-auto md:grid-cols-[16rem_1fr]">
        <div className="grid content-start gap-2">
          <div className="relative aspect-4/5 overflow-hidden rounded-panel bg-muted">
            <Preview creator={creator} />
            <Badge variant="muted" className="absolute top-2 left-2">
              Sample
            </Badge>
          </div>
          <p className="text-label text-muted">
            A sample picture. You'll generate {name}'s own look next, so no other app shares this
            face.
          </p>
        </div>
        <div className="grid content-start gap-4">
          <TextField label="Name" maxLength={60} value={typed} onChange={setTyped} />
          <p>{creator.bio}</p>
          <div className="flex flex-wrap gap-1.5">
            {[
              voiceLabel(creator.voiceId),
              CREATOR_CATEGORIES[creator.category],
              ...creator.platforms.slice(0, SHOWN_PLATFORMS).map(socialPlatformName),
            ].map((tag) => (
              <Badge key={tag} variant="outline">
                {tag}
              </Badge>
            ))}
          </div>
          <Properties
            values={[
              ...features,
              ['Signature details', creator.signatureDetails.join(' · ')],
              ['Lane', creator.lane],
            ]}
          />
          <div className="flex flex-wrap items-center gap-1.5">
            <span className="mr-1 text-label text-muted">Works well with</span>
            {creator.flows.map((id) => (
              <Badge key={id} variant="secondary">
                {flows.find((flow) => flow.id === id)?.name ?? id}
              </Badge>
            ))}
          </div>
        </div>
      </div>
      <DialogFooter className="items-center">
        {error ? (
          <Failure error={error} className="mr-auto" />
        ) : (
          <p className="mr-auto text-label text-muted">
            Everything stays editable after you add them.
          </p>
        )}
        <Button
          isBusy={isPending}
          onClick={() =>
            createPersona.mutate(creatorTemplateDraft(creator, name), { onSuccess: onCreated })
          }
        >
          Use {name}
        </Button>
      </DialogFooter>
    </>
  );
}

const Line = ({ text }: { text: string }) => (
  <span title={text} className="block truncate">
    {text}
  </span>
);
