import { type FormEvent, type ReactNode, useState } from 'react';
import { useUnsaved } from '#renderer/data/unsaved.ts';
import {
  Button,
  Input,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
  Textarea,
} from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Field } from '#renderer/ui/field.tsx';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import { getErrorMessage } from '#renderer/ui/states.tsx';
import { SavedMark, useSavedMark } from '../saved-mark.tsx';
import { changesIn, type Edits, type FormField, toControl } from './profile-fields.ts';

const NO_EDITS: Edits = {};

type ProfilePanelProps = {
  /** Whose profile it is: "company", or an app's id. */
  id: string;
  title: string;
  description: string;
  action?: ReactNode;
  fields: readonly FormField[];
  profile: object | null;
  save: (changes: Record<string, unknown>) => Promise<unknown>;
};

/** Fields that the owner leaves alone follow the stored profile, whoever changes it. */
export function ProfilePanel({
  id,
  title,
  description,
  action,
  fields,
  profile,
  save,
}: ProfilePanelProps) {
  const [edits, setEdits] = useUnsaved(`profile ${id}`, NO_EDITS);
  const [isSaving, setSaving] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const [isSaved, showSaved] = useSavedMark();
  const changes = changesIn(fields, profile, edits);
  const isDirty = Object.keys(changes).length > 0;

  async function submit(event: FormEvent) {
    event.preventDefault();
    setSaving(true);
    setFailure(null);
    try {
      await save(changes);
      // What was typed meanwhile, and in other panels, waits for its own save.
      setEdits((now) => {
        const unsaved = Object.entries(now).filter(
          ([name, text]) => !(name in changes) || edits[name] !== text,
        );
        return Object.fromEntries(unsaved);
      });
      showSaved();
    } catch (error) {
      setFailure(getErrorMessage(error) ?? 'Save failed');
    }
    setSaving(false);
  }

  return (
    <DashboardPanel title={title} description={description} action={action} className="bg-card">
      <form onSubmit={submit}>
        <div className="grid gap-4 p-4 sm:grid-cols-2">
          {fields.map((field) => (
            <div key={field.name} className={field.isWide ? 'sm:col-span-2' : undefined}>
              <ProfileControl
                field={field}
                value={edits[field.name] ?? toControl(profile, field)}
                onChange={(text) => setEdits((now) => ({ ...now, [field.name]: text }))}
              />
            </div>
          ))}
        </div>
        <footer className="flex items-center justify-end gap-3 border-t border-border px-4 py-3">
          <Failure error={failure} />
          {isSaved && !isDirty && <SavedMark />}
          <Button type="submit" disabled={!isDirty} isBusy={isSaving}>
            Save
          </Button>
        </footer>
      </form>
    </DashboardPanel>
  );
}

type ProfileControlProps = { field: FormField; value: string; onChange: (text: string) => void };

function ProfileControl({ field, value, onChange }: ProfileControlProps) {
  const { kind, label, hint, placeholder } = field;
  return (
    <Field label={label} hint={hint}>
      {(described) => {
        if (kind === 'choice') {
          return <ChoiceControl {...described} {...{ field, value, onChange }} />;
        }
        const control = {
          ...described,
          value,
          placeholder,
          onChange: (event: { target: { value: string } }) => onChange(event.target.value),
        };
        return kind === 'list' || kind === 'text' ? (
          <Textarea rows={3} {...control} />
        ) : (
          <Input {...control} {...(kind === 'number' && { type: 'number', min: 0 })} />
        );
      }}
    </Field>
  );
}

/** A select has no empty value. */
const NONE = 'none';

function ChoiceControl({
  field,
  value,
  onChange,
  ...described
}: ProfileControlProps & { id: string }) {
  const options = field.kind === 'choice' ? field.options : [];
  return (
    <Select
      value={value || NONE}
      onValueChange={(chosen) => onChange(chosen === NONE ? '' : chosen)}
    >
      <SelectTrigger {...described} className="w-full">
        <SelectValue>{options.find((one) => one.value === value)?.label ?? 'Not set'}</SelectValue>
      </SelectTrigger>
      <SelectContent>
        <SelectItem value={NONE}>Not set</SelectItem>
        {options.map((option) => (
          <SelectItem key={option.value} value={option.value}>
            {option.label}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  );
}
