import { useState } from 'react';
import { estimateSpeechSeconds, MAX_SCRIPT_CHARS } from '#common/media-models/costs.ts';
import type { PublicPersona } from '#common/ugc.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { TextAreaField } from '#renderer/ui/field.tsx';
import {
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { useUgcMutations } from '../data/mutations.ts';
import { useCostLabel } from '../data/prices.ts';

type NewClipDialogProps = {
  persona: PublicPersona;
  open: boolean;
  onOpenChange: (open: boolean) => void;
};

export const NewClipDialog = ({ persona, open, onOpenChange }: NewClipDialogProps) => (
  <Dialog open={open} onOpenChange={onOpenChange}>
    <DialogContent className="max-w-md">
      <DialogHeader>
        <DialogTitle>New clip</DialogTitle>
        <DialogDescription>{persona.name} says your line on camera.</DialogDescription>
      </DialogHeader>
      <NewClipForm persona={persona} onCreated={() => onOpenChange(false)} />
    </DialogContent>
  </Dialog>
);

const MODEL_SECONDS = 8;

const NOTHING = { script: '', scene: '', caption: '' };

/** Where the owner pays, the price is shown before anything is made. */
function NewClipForm({
  persona: { id: personaId, voiceId },
  onCreated,
}: {
  persona: PublicPersona;
  onCreated: () => void;
}) {
  const { quoteClip, createClip } = useUgcMutations();
  const costLabel = useCostLabel();
  const [request, setRequest] = useState(NOTHING);
  const price = costLabel(quoteClip.data);
  const change = (patch: Partial<typeof NOTHING>) => {
    setRequest((now) => ({ ...now, ...patch }));
    quoteClip.reset();
  };
  const input = { ...request, personaId };
  const { length } = request.script;
  /** A voice takes the time that it needs; a video model's own has one length. */
  const seconds = voiceId ? estimateSpeechSeconds(request.script) : MODEL_SECONDS;
  const create = () => createClip.mutate(input, { onSuccess: onCreated });
  const proceed = () =>
    price
      ? create()
      : quoteClip.mutate(input, {
          onSuccess: (quote) => {
            if (!costLabel(quote)) create();
          },
        });
  const isPending = quoteClip.isPending || createClip.isPending;
  const error = quoteClip.error ?? createClip.error;
  return (
    <>
      <div className="grid gap-3">
        <TextAreaField
          label="Script"
          hint={`What they say: ${length} of ${MAX_SCRIPT_CHARS} characters${length > 0 ? `, about ${seconds} seconds` : ''}`}
          rows={3}
          maxLength={MAX_SCRIPT_CHARS}
          value={request.script}
          onChange={(text) => change({ script: text })}
        />
        <TextAreaField
          label="Scene"
          hint="Where they are and what they do"
          rows={2}
          maxLength={600}
          placeholder="at the kitchen table, making coffee"
          value={request.scene}
          onChange={(text) => change({ scene: text })}
        />
        <TextAreaField
          label="Caption"
          hint="Goes with the post"
          rows={2}
          maxLength={2200}
          value={request.caption}
          onChange={(text) => change({ caption: text })}
        />
      </div>
      <Failure error={error} />
      <DialogFooter className="items-center">
        {price && <p className="mr-auto text-label text-muted">This clip costs {price}.</p>}
        <DialogClose asChild>
          <Button variant="outline">Cancel</Button>
        </DialogClose>
        <Button disabled={!request.script.trim()} isBusy={isPending} onClick={proceed}>
          {price ? 'Generate clip' : 'Continue'}
        </Button>
      </DialogFooter>
    </>
  );
}
