/** A creator of one's own, described from scratch. */

import { useState } from 'react';
import type { PersonaFields, PublicPersona } from '#bridge/studio.ts';
import { Button, Input, Textarea } from '#renderer/ui/controls.tsx';
import { Field } from '#renderer/ui/field.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { DialogAnswers } from '#renderer/ui/overlays/dialog-answers.tsx';
import { InlineError } from '#renderer/ui/states.tsx';
import { CreatorLockFields } from '../creator-lock/lock-fields.tsx';
import { useUgcMutations } from '../data/mutations.ts';
import { VoiceSelect } from './voice-select.tsx';

type Draft = PersonaFields & { setting?: string; wardrobe?: string };

type TextKey = 'name' | 'bio' | 'appearance' | 'voice' | 'personality' | 'setting' | 'wardrobe';

type TextSpec = {
  key: TextKey;
  label: string;
  hint?: string;
  placeholder?: string;
  long?: boolean;
};

const ABOUT: readonly TextSpec[] = [
  { key: 'name', label: 'Name', hint: 'e.g. Maya' },
  {
    ...{ key: 'bio', label: 'Who they are', long: true },
    hint: 'Job, life situation, why they use your app',
  },
  {
    ...{ key: 'appearance', label: 'Appearance', long: true },
    hint: 'Age range, hair, face, build — be concrete',
  },
  { key: 'voice', label: 'Voice', hint: 'Accent, pace, energy' },
];

const MANNER: readonly TextSpec[] = [
  { key: 'personality', label: 'Personality', hint: 'Tone and quirks' },
];

const STYLE: readonly TextSpec[] = [
  { key: 'setting', label: 'Usual setting', placeholder: 'Small apartment' },
  { key: 'wardrobe', label: 'Usual outfit', placeholder: 'Oversized hoodie' },
];

type PersonaDialogProps = {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  onCreated: (persona: PublicPersona) => void;
};

/** What was entered is there again after closing, until the persona is made. */
export function PersonaDialog({ open, onOpenChange, onCreated }: PersonaDialogProps) {
  const { createPersona } = useUgcMutations();
  const [draft, setDraft] = useState<Draft>({});
  const [hasLock, setHasLock] = useState(false);
  const change = (patch: Draft) => setDraft((now) => ({ ...now, ...patch }));
  const create = () => {
    const { setting, wardrobe, ...fields } = draft;
    const style = {
      ...(setting !== undefined && { setting }),
      ...(wardrobe !== undefined && { wardrobe }),
    };
    createPersona.mutate(
      { ...fields, style },
      {
        onSuccess: (persona) => {
          setDraft({});
          setHasLock(false);
          onCreated(persona);
        },
      },
    );
  };
  const text = ({ key, ...spec }: TextSpec) => (
    <TextEntry
      key={key}
      {...spec}
      value={draft[key] ?? ''}
      maxLength={key === 'name' ? 60 : undefined}
      onChange={(value) => change({ [key]: value })}
    />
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
        <div className="grid gap-3">
          {ABOUT.map(text)}
          <Field
            label="Speaking voice"
            hint="ElevenLabs voice for every clip and voiceover — keeps them sounding the same"
          >
            {(described) => (
              <VoiceSelect
                {...described}
                className="w-full"
                value={draft.voiceId ?? null}
                onChange={(voiceId) => change({ voiceId })}
              />
            )}
          </Field>
          {MANNER.map(text)}
          <div className="grid gap-3 sm:grid-cols-2">{STYLE.map(text)}</div>
        </div>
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
        {error && <InlineError className="justify-start">{error.message}</InlineError>}
        <DialogAnswers isPending={isPending} disabled={!draft.name?.trim()} onConfirm={create}>
          Create persona
        </DialogAnswers>
      </DialogContent>
    </Dialog>
  );
}

type TextEntryProps = Omit<TextSpec, 'key'> & {
  value: string;
  maxLength?: number;
  onChange: (value: string) => void;
};

const TextEntry = ({ label, hint, long = false, onChange, ...rest }: TextEntryProps) => (
  <Field label={label} hint={hint}>
    {(described) =>
      long ? (
        <Textarea
          {...described}
          {...rest}
          rows={2}
          onChange={({ target }) => onChange(target.value)}
        />
      ) : (
        <Input {...described} {...rest} onChange={({ target }) => onChange(target.value)} />
      )
    }
  </Field>
);
