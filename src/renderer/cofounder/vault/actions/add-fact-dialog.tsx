import { type FormEvent, useState } from 'react';
import { FACT_KINDS, type FactKind } from '#common/api/memory.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { Choice } from '#renderer/ui/choice.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Field, TextAreaField, TextField } from '#renderer/ui/field.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { DialogAnswers } from '#renderer/ui/overlays/dialog-answers.tsx';
import { useCreateMemoryFact } from '../../data/memory.ts';
import { AppField } from '../../settings/app-choice.tsx';
import { KIND_LABELS } from '../fact-kinds.ts';

const KINDS = FACT_KINDS.map((value) => ({ value, label: KIND_LABELS[value].label }));

type AddFactDialogProps = {
  apps: readonly UserApp[];
  /** The scope to begin with; null for all apps. */
  defaultAppId: string | null;
  onClose: () => void;
};

export function AddFactDialog({ apps, defaultAppId, onClose }: AddFactDialogProps) {
  const [appId, setAppId] = useState(defaultAppId);
  const [kind, setKind] = useState<FactKind>('observation');
  const [key, setKey] = useState('');
  const [value, setValue] = useState('');
  const { mutate, isPending, error } = useCreateMemoryFact();
  const isValid = key.trim() !== '' && value.trim() !== '';

  function save(event: FormEvent) {
    event.preventDefault();
    if (!isValid || isPending) return;
    // As the co-founder writes its own: one fact under two spellings would be two.
    const name = key.trim().replaceAll(/\s+/g, '_');
    mutate({ appId, kind, key: name, value: value.trim() }, { onSuccess: onClose });
  }

  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>Add a memory fact</DialogTitle>
          <DialogDescription>
            Anything the agent should always remember about this app or your portfolio. Examples:
            target audience, brand voice, never localize to.
          </DialogDescription>
        </DialogHeader>
        <form onSubmit={save} className="grid gap-4">
          <div className="grid grid-cols-2 items-start gap-4">
            <AppField
              label="Scope"
              apps={apps}
              value={appId}
              onChange={setAppId}
              none={['Global (all apps)', 'Global (all apps)']}
            />
            <Field label="Kind">
              {({ id }) => (
                <Choice
                  id={id}
                  options={KINDS}
                  value={kind}
                  onChange={setKind}
                  className="w-full"
                />
              )}
            </Field>
            <p className="col-span-2 -mt-2 text-label text-muted">{KIND_LABELS[kind].hint}</p>
          </div>
          <TextField
            label="Key"
            className="font-mono"
            placeholder="brand_voice"
            value={key}
            onChange={setKey}
          />
          <TextAreaField
            label="Value"
            rows={4}
            placeholder="Minimal, premium, no exclamation marks"
            value={value}
            onChange={setValue}
          />
          <Failure error={error} />
          <DialogAnswers isPending={isPending} disabled={!isValid}>
            Save fact
          </DialogAnswers>
        </form>
      </DialogContent>
    </Dialog>
  );
}
