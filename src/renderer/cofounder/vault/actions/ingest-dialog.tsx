import { type FormEvent, useState } from 'react';
import { type IngestResult, MAX_SOURCE_CHARS } from '#common/api/knowledge-sources.ts';
import { counted } from '#common/counted.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { Button, Checkbox, Input, Label, SegmentedControl } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Field, TextAreaField, TextField } from '#renderer/ui/field.tsx';
import { formatNumber } from '#renderer/ui/formatters.ts';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { FeedbackBanner } from '#renderer/ui/states.tsx';
import { type Material, useIngestKnowledge } from '../../data/knowledge-sources.ts';
import { AppField } from '../../settings/app-choice.tsx';
import { NotionPagePicker } from './notion-page-picker.tsx';
import { SourceList } from './source-list.tsx';

const MODES = [
  { value: 'text', label: 'Text' },
  { value: 'url', label: 'Web page' },
  { value: 'file', label: 'File' },
  { value: 'notion', label: 'Notion' },
] as const satisfies { value: Material['kind']; label: string }[];

type Draft = {
  mode: Material['kind'];
  text: string;
  url: string;
  file: File | null;
  pageId: string | null;
  isWatched: boolean;
};

const EMPTY: Draft = {
  mode: 'text',
  text: '',
  url: '',
  file: null,
  pageId: null,
  isWatched: false,
};

/** Null until there is something to read. */
function materialOf({ mode, text, url, file, pageId, isWatched }: Draft): Material | null {
  if (mode === 'text') return text.trim() ? { kind: mode, text: text.trim() } : null;
  if (mode === 'url') return url.trim() ? { kind: mode, url: url.trim(), isWatched } : null;
  if (mode === 'file') return file && { kind: mode, file };
  return pageId ? { kind: mode, pageId, isWatched } : null;
}

type IngestDialogProps = {
  apps: readonly UserApp[];
  defaultAppId: string | null;
  onClose: () => void;
};

export function IngestDialog({ apps, defaultAppId, onClose }: IngestDialogProps) {
  const [draft, setDraft] = useState(EMPTY);
  const [appId, setAppId] = useState(defaultAppId);
  const [title, setTitle] = useState('');
  const { mutate, reset, isPending, data: result, error } = useIngestKnowledge();
  const material = materialOf(draft);
  const change = (part: Partial<Draft>) => setDraft((now) => ({ ...now, ...part }));

  function run(event: FormEvent) {
    event.preventDefault();
    if (!material || isPending) return;
    const clear = () => {
      setDraft({ ...EMPTY, mode: draft.mode });
      setTitle('');
    };
    mutate({ material, appId, title: title.trim() || null }, { onSuccess: clear });
  }

  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent className="max-w-xl">
        <DialogHeader>
          <DialogTitle>Teach from a source</DialogTitle>
          <DialogDescription>
            Your co-founder reads it and keeps up to 8 facts. Of a long text it reads the first{' '}
            {formatNumber(MAX_SOURCE_CHARS)} characters.
          </DialogDescription>
        </DialogHeader>
        <form onSubmit={run} className="grid gap-4">
          <SegmentedControl
            aria-label="What to read"
            options={MODES}
            value={draft.mode}
            disabled={isPending}
            onValueChange={(mode) => {
              reset();
              change({ mode });
            }}
          />
          <MaterialField draft={draft} onChange={change} />
          <div className="grid grid-cols-2 items-start gap-4">
            <TextField label="Title (optional)" value={title} onChange={setTitle} />
            <AppField
              label="Is about"
              apps={apps}
              value={appId}
              onChange={setAppId}
              none={['All apps', 'All apps']}
            />
          </div>
          <div className="flex items-center justify-between gap-4">
            {material && 'isWatched' in material ? (
              <Label>
                <Checkbox
                  checked={draft.isWatched}
                  onCheckedChange={(isWatched) => change({ isWatched })}
                />
                Read it again every day
              </Label>
            ) : (
              <span />
            )}
            <Button type="submit" disabled={!material} isBusy={isPending}>
              {isPending ? 'Reading…' : 'Read it'}
            </Button>
          </div>
          <Failure error={error} />
          {result && !isPending && <Learned result={result} />}
        </form>
        <SourceList />
      </DialogContent>
    </Dialog>
  );
}

type MaterialFieldProps = { draft: Draft; onChange: (part: Partial<Draft>) => void };

function MaterialField({ draft, onChange }: MaterialFieldProps) {
  const { mode, text, url, pageId } = draft;
  if (mode === 'notion') {
    return <NotionPagePicker value={pageId} onChange={(id) => onChange({ pageId: id })} />;
  }
  if (mode === 'url') {
    return (
      <TextField
        label="Address"
        type="url"
        placeholder="https://"
        value={url}
        onChange={(text) => onChange({ url: text })}
      />
    );
  }
  if (mode === 'file') {
    return (
      <Field
        label="Text file"
        hint=".txt, .md, .csv or .json, up to 2 MB. Paste the text of a PDF."
      >
        {(described) => (
          <Input
            {...described}
            type="file"
            accept=".txt,.md,.markdown,.mdx,.csv,.json,.text,text/*"
            onChange={(event) => onChange({ file: event.target.files?.[0] ?? null })}
          />
        )}
      </Field>
    );
  }
  const surplus = text.trim().length - MAX_SOURCE_CHARS;
  return (
    <TextAreaField
      label="Text"
      hint={surplus > 0 && `The last ${counted(surplus, 'character')} won't be read.`}
      rows={6}
      placeholder="Notes, an interview, what a customer wrote…"
      value={text}
      onChange={(next) => onChange({ text: next })}
    />
  );
}

function Learned({ result: { alreadyIngested, facts, summary } }: { result: IngestResult }) {
  return (
    <FeedbackBanner tone="success">
      <p className="font-medium">
        {alreadyIngested ? 'It knows this already.' : `${counted(facts.length, 'fact')} learned.`}
      </p>
      {summary && <p className="text-foreground">{summary}</p>}
    </FeedbackBanner>
  );
}
