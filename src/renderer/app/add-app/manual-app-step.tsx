import { Check, Plus } from 'lucide-react';
import { type ChangeEvent, type FormEvent, type ReactNode, useId } from 'react';
import type { NewUserApp } from '#renderer/data/user-apps.ts';
import {
  Button,
  Input,
  Label,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
  Textarea,
} from '#renderer/ui/controls.tsx';
import { AppIconThumb } from '#renderer/ui/states.tsx';
import { type AppDraft, manualApp } from './app-draft.ts';

const CATEGORY_OPTIONS = [
  'Games',
  'Productivity',
  'Education',
  'Utilities',
  'Finance',
  'Health & Fitness',
  'Travel',
  'Social Networking',
  'Entertainment',
  'Photo & Video',
  'Music',
  'Shopping',
  'Food & Drink',
  'Lifestyle',
  'News',
  'Sports',
  'Navigation',
  'Medical',
  'Business',
  'Books',
  'Reference',
  'Weather',
];

const LANGUAGE_OPTIONS = [
  'English',
  'Spanish',
  'French',
  'German',
  'Japanese',
  'Korean',
  'Chinese (Simplified)',
  'Portuguese',
  'Turkish',
  'Italian',
];

type ManualAppStepProps = {
  draft: AppDraft;
  onChange: (change: (now: AppDraft) => AppDraft) => void;
  isAdding: boolean;
  onAdd: (app: NewUserApp) => void;
  onError: (message: string) => void;
  /** Beside the button that adds the app. */
  back: ReactNode;
};

export function ManualAppStep({
  draft,
  onChange,
  isAdding,
  onAdd,
  onError,
  back,
}: ManualAppStepProps) {
  const change = (part: Partial<AppDraft>) => onChange((now) => ({ ...now, ...part }));
  const text = (member: 'appName' | 'subtitle' | 'developerName' | 'bundleId') => ({
    value: draft[member],
    onChange: (event: ChangeEvent<HTMLInputElement>) => change({ [member]: event.target.value }),
  });

  function submit(event: FormEvent) {
    event.preventDefault();
    if (draft.appName.trim()) onAdd(manualApp(draft));
    else onError('App name is required.');
  }

  function readIcon(event: ChangeEvent<HTMLInputElement>) {
    const file = event.target.files?.[0];
    if (!file) return;
    const reader = new FileReader();
    reader.onload = () => change({ icon: String(reader.result) });
    reader.readAsDataURL(file);
  }

  function toggleLanguage(language: string) {
    const { languages } = draft;
    change({
      languages: languages.includes(language)
        ? languages.filter((other) => other !== language)
        : [...languages, language],
    });
  }

  return (
    <form onSubmit={submit} className="grid gap-3">
      <div className="grid grid-cols-2 gap-3">
        <Field label="App name">
          {(id) => <Input id={id} autoFocus aria-required {...text('appName')} />}
        </Field>
        <Field label="Subtitle">{(id) => <Input id={id} {...text('subtitle')} />}</Field>
        <Field label="Developer">{(id) => <Input id={id} {...text('developerName')} />}</Field>
        <Field label="Bundle id">
          {(id) => <Input id={id} placeholder="com.example.app" {...text('bundleId')} />}
        </Field>
      </div>
      <Field label="Description">
        {(id) => (
          <Textarea
            id={id}
            rows={3}
            value={draft.description}
            onChange={(event) => change({ description: event.target.value })}
          />
        )}
      </Field>
      <div className="grid grid-cols-2 gap-3">
        <Field label="Category">
          {(id) => (
            <Select value={draft.category} onValueChange={(category) => change({ category })}>
              <SelectTrigger id={id} className="w-full">
                <SelectValue placeholder="Choose a category" />
              </SelectTrigger>
              <SelectContent>
                {CATEGORY_OPTIONS.map((category) => (
                  <SelectItem key={category} value={category}>
                    {category}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          )}
        </Field>
        <Field label="Icon">
          {(id) => (
            <div className="flex items-center gap-2">
              {draft.icon && <AppIconThumb src={draft.icon} isLive />}
              <Input id={id} type="file" accept="image/*" onChange={readIcon} />
            </div>
          )}
        </Field>
      </div>
      <fieldset className="grid gap-1.5">
        <legend className="ui-label mb-1.5">Languages</legend>
        <div className="flex flex-wrap gap-1.5">
          {LANGUAGE_OPTIONS.map((language) => {
            const isChosen = draft.languages.includes(language);
            return (
              <Button
                key={language}
                size="xs"
                variant={isChosen ? 'secondary' : 'outline'}
                aria-pressed={isChosen}
                onClick={() => toggleLanguage(language)}
              >
                {isChosen ? <Check aria-hidden /> : <Plus aria-hidden className="text-muted" />}
                {language}
              </Button>
            );
          })}
        </div>
      </fieldset>
      <div className="flex items-center justify-between">
        {back}
        <Button type="submit" isBusy={isAdding}>
          {isAdding ? 'Adding…' : 'Add app'}
        </Button>
      </div>
    </form>
  );
}

function Field({ label, children }: { label: string; children: (id: string) => ReactNode }) {
  const id = useId();
  return (
    <div className="grid content-start gap-1.5">
      <Label htmlFor={id}>{label}</Label>
      {children(id)}
    </div>
  );
}
