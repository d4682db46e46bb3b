/** The dialogs for intents and prompts, and the menu of their rows. */

import { Archive, Ellipsis, Pause, Pencil, Play } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type {
  AiVisibilityIntent,
  AiVisibilityPrompt,
  PromptStyle,
  TrackedStatus,
} from '#common/ai-visibility.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { TextAreaField, TextField } from '#renderer/ui/field.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#renderer/ui/overlays/menu.tsx';
import { RadioGrid } from '#renderer/ui/settings-page.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import {
  useCreateIntent,
  useCreatePrompt,
  useUpdateIntent,
  useUpdatePrompt,
} from './data/changes.ts';

const MIN_LABEL = 8;
const MAX_LABEL = 80;
const MAX_DESCRIPTION = 500;
const MIN_TEXT = 15;
const MAX_TEXT = 400;

const STYLES: readonly { value: PromptStyle; title: string; blurb: string }[] = [
  { value: 'branded', title: 'Branded', blurb: 'Mentions an app by name' },
  { value: 'unbranded', title: 'Unbranded', blurb: 'Pure category query' },
  { value: 'problem', title: 'Problem', blurb: 'Problem-first framing' },
  { value: 'use_case', title: 'Use case', blurb: 'Scenario / situation' },
  { value: 'comparison', title: 'Comparison', blurb: 'Versus / alternative to' },
];

export type EditedIntent = Pick<AiVisibilityIntent, 'intentId' | 'label' | 'description'>;
export type EditedPrompt = Pick<AiVisibilityPrompt, 'promptId' | 'text' | 'style'>;

type OpenDialog = { open: boolean; onOpenChange: (open: boolean) => void };

type IntentFormDialogProps = OpenDialog & {
  appId: string;
  country: string;
  /** Null to add one. */
  intent: EditedIntent | null;
};

/** A new intent goes on with its first prompt: without one nobody is asked. */
export function IntentFormDialog({ open, onOpenChange, ...form }: IntentFormDialogProps) {
  const { appId, country, intent } = form;
  const [added, setAdded] = useState<{ intentId: string; label: string } | null>(null);
  const close = () => {
    setAdded(null);
    onOpenChange(false);
  };
  return (
    <Dialog open={open} onOpenChange={close}>
      <DialogContent>
        {added ? (
          <PromptForm
            {...{ appId, country }}
            intentId={added.intentId}
            intentLabel={added.label}
            prompt={null}
            onDone={close}
          />
        ) : (
          <IntentForm key={intent?.intentId} onDone={close} onAdded={setAdded} {...form} />
        )}
      </DialogContent>
    </Dialog>
  );
}

type Form = { onDone: () => void };

function IntentForm({
  appId,
  country,
  intent,
  onDone,
  onAdded,
}: Omit<IntentFormDialogProps, keyof OpenDialog> &
  Form & { onAdded: (intent: { intentId: string; label: string }) => void }) {
  const [label, setLabel] = useState(intent?.label ?? '');
  const [description, setDescription] = useState(intent?.description ?? '');
  const create = useCreateIntent();
  const update = useUpdateIntent();
  const save = () => {
    const texts = { label: label.trim(), description: description.trim() || null };
    if (intent) {
      update.mutate({ appId, intentId: intent.intentId, ...texts }, { onSuccess: onDone });
    } else {
      const onSuccess = ({ intentId }: { intentId: string }) =>
        onAdded({ intentId, label: texts.label });
      create.mutate({ appId, country, ...texts }, { onSuccess });
    }
  };
  return (
    <FormFrame
      title={intent ? 'Edit intent' : 'Add intent'}
      description={
        <>
          An intent is a user goal you want to track in AI answers — e.g.{' '}
          <span className="font-mono">"Find specific screenshots quickly"</span>. Add prompts to it
          after saving.
        </>
      }
      saveLabel={intent ? 'Save changes' : 'Create intent'}
      isReady={label.trim().length >= MIN_LABEL}
      isSaving={create.isPending || update.isPending}
      error={create.error ?? update.error}
      onSave={save}
      onCancel={onDone}
    >
      <TextField
        label="Label"
        hint={
          <Length text={label} min={MIN_LABEL} max={MAX_LABEL}>
            Short, user-meaningful goal in sentence-case.
          </Length>
        }
        value={label}
        maxLength={MAX_LABEL}
        placeholder="Build a regular meditation practice"
        onChange={setLabel}
      />
      <TextAreaField
        label="Description (optional)"
        value={description}
        maxLength={MAX_DESCRIPTION}
        rows={3}
        placeholder="What does this intent cover? Used by the LLM generator and for your own reference."
        onChange={setDescription}
      />
    </FormFrame>
  );
}

type PromptFormDialogProps = OpenDialog & {
  appId: string;
  intentId: string;
  intentLabel?: string;
  country: string;
  /** Null to add one. */
  prompt: EditedPrompt | null;
};

export function PromptFormDialog({ open, onOpenChange, ...form }: PromptFormDialogProps) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent>
        <PromptForm key={form.prompt?.promptId} onDone={() => onOpenChange(false)} {...form} />
      </DialogContent>
    </Dialog>
  );
}

function PromptForm({
  appId,
  intentId,
  intentLabel,
  country,
  prompt,
  onDone,
}: Omit<PromptFormDialogProps, keyof OpenDialog> & Form) {
  const [text, setText] = useState(prompt?.text ?? '');
  const [style, setStyle] = useState<PromptStyle>(prompt?.style ?? 'unbranded');
  const create = useCreatePrompt();
  const update = useUpdatePrompt();
  const save = () => {
    const written = { text: text.trim(), style };
    const done = { onSuccess: onDone };
    if (prompt) update.mutate({ appId, promptId: prompt.promptId, ...written }, done);
    else create.mutate({ appId, intentId, country, ...written }, done);
  };
  return (
    <FormFrame
      title={prompt ? 'Edit prompt' : 'Add prompt'}
      description={
        <>
          Prompts are the literal user messages we send to ChatGPT, Claude, Gemini, and Perplexity
          to test how often they recommend your app.
          {intentLabel && (
            <>
              {' '}
              Intent: <span className="font-mono">{intentLabel}</span>
            </>
          )}
        </>
      }
      saveLabel={prompt ? 'Save changes' : 'Create prompt'}
      isReady={text.trim().length >= MIN_TEXT}
      isSaving={create.isPending || update.isPending}
      error={create.error ?? update.error}
      onSave={save}
      onCancel={onDone}
    >
      <TextAreaField
        label="Prompt text"
        autoFocus
        hint={
          <Length text={text} min={MIN_TEXT} max={MAX_TEXT}>
            Write it the way a real user would type it.
          </Length>
        }
        value={text}
        maxLength={MAX_TEXT}
        rows={3}
        placeholder="What's the best app to ease anxiety and feel calmer?"
        onChange={setText}
      />
      <fieldset className="grid gap-1.5">
        <legend className="ui-label mb-1.5">Style</legend>
        <RadioGrid options={STYLES} columns={3} value={style} onChange={setStyle} />
      </fieldset>
    </FormFrame>
  );
}

type FormFrameProps = {
  title: string;
  description: ReactNode;
  saveLabel: string;
  isReady: boolean;
  isSaving: boolean;
  error: Error | null;
  onSave: () => void;
  onCancel: () => void;
  children: ReactNode;
};

function FormFrame(props: FormFrameProps) {
  const { title, description, saveLabel, isReady, isSaving, error, children } = props;
  return (
    <form
      className="contents"
      onSubmit={(event) => {
        event.preventDefault();
        if (isReady && !isSaving) props.onSave();
      }}
    >
      <DialogHeader>
        <DialogTitle>{title}</DialogTitle>
        <DialogDescription>{description}</DialogDescription>
      </DialogHeader>
      <div className="grid gap-4">
        {children}
        <Failure error={error} otherwise="Couldn't save." />
      </div>
      <DialogFooter>
        <Button variant="ghost" disabled={isSaving} onClick={() => props.onCancel()}>
          Cancel
        </Button>
        <Button type="submit" disabled={!isReady || isSaving}>
          {isSaving ? (
            <>
              <Spinner /> Saving…
            </>
          ) : (
            saveLabel
          )}
        </Button>
      </DialogFooter>
    </form>
  );
}

type LengthProps = { text: string; min: number; max: number; children: ReactNode };

function Length({ text, min, max, children }: LengthProps) {
  const { length } = text.trim();
  return (
    <>
      {children} {length}/{max}
      {length < min && <span className="text-warning"> (need at least {min} characters)</span>}
    </>
  );
}

type RowActionMenuProps = {
  /** What the row is about. */
  name: string;
  status: TrackedStatus;
  isPending: boolean;
  onEdit: () => void;
  onPause: () => void;
  onResume: () => void;
  /** Asked about first. */
  onArchive: () => Promise<unknown>;
};

/** Presses in it don't reach the row. */
export function RowActionMenu({ name, status, isPending, ...actions }: RowActionMenuProps) {
  const isArchived = status === 'archived';
  const [isArchiving, setIsArchiving] = useState(false);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the controls are within
    // biome-ignore lint/a11y/useKeyWithClickEvents: as above
    <span className="contents" onClick={(event) => event.stopPropagation()}>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button variant="ghost" size="icon-xs" aria-label="Row actions" isBusy={isPending}>
            <Ellipsis aria-hidden />
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <DropdownMenuItem disabled={isArchived} onSelect={() => actions.onEdit()}>
            <Pencil aria-hidden />
            Edit
          </DropdownMenuItem>
          {status === 'active' && (
            <DropdownMenuItem onSelect={() => actions.onPause()}>
              <Pause aria-hidden />
              Pause
            </DropdownMenuItem>
          )}
          {status === 'paused' && (
            <DropdownMenuItem onSelect={() => actions.onResume()}>
              <Play aria-hidden />
              Resume
            </DropdownMenuItem>
          )}
          <DropdownMenuSeparator />
          <DropdownMenuItem
            variant="destructive"
            disabled={isArchived}
            onSelect={() => setIsArchiving(true)}
          >
            <Archive aria-hidden />
            Archive
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      <ConfirmDialog
        isOpen={isArchiving}
        onClose={() => setIsArchiving(false)}
        title={`Archive "${name}"?`}
        description="No scan asks about it any more, and it can't be brought back. To leave it out for a while, pause it."
        confirmLabel="Archive"
        run={() => actions.onArchive()}
      />
    </span>
  );
}
