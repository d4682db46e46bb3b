import { type ClipboardEvent, useMemo, useState } from 'react';
import type { ImportPreview, ImportResult, MemoryImport } from '#common/api/memory.ts';
import { counted } from '#common/counted.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { Button, SegmentedControl, Textarea } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { ChooseFile, Field } from '#renderer/ui/field.tsx';
import { formatBytes } from '#renderer/ui/formatters.ts';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { useImportMemory, useUndoMemoryImport } from '../../data/memory.ts';
import { AppField } from '../../settings/app-choice.tsx';
import { describePreview, readPack } from './memory-pack.ts';

type Mode = NonNullable<MemoryImport['mode']>;

const MODES = [
  { value: 'pending', label: 'After my approval' },
  { value: 'active', label: 'At once' },
] as const satisfies { value: Mode; label: string }[];

/** A whole memory is more than a text field can lay out in time. */
const MOST_IN_FIELD = 20_000;

type ImportDialogProps = { apps: readonly UserApp[]; onClose: () => void };

export function ImportDialog({ apps, onClose }: ImportDialogProps) {
  const [text, setText] = useState('');
  const [fileName, setFileName] = useState<string | null>(null);
  const [targetAppId, setTargetAppId] = useState<string | null>(null);
  const [mode, setMode] = useState<Mode>('pending');
  const { mutate, reset, isPending, variables, data: result, error } = useImportMemory();
  const pack = useMemo(() => (text.trim() ? readPack(text) : undefined), [text]);
  const run = (dryRun: boolean) => pack && mutate({ ...pack, targetAppId, mode, dryRun });
  /** What was previewed is no longer what would be imported. */
  const changing =
    <Value,>(change: (value: Value) => void) =>
    (value: Value) => {
      reset();
      change(value);
    };
  const take = (content: string, name: string | null) => {
    changing(setText)(content);
    setFileName(name);
  };
  const readFile = async (file: File) => take(await file.text(), file.name);
  const readPasted = (event: ClipboardEvent) => {
    const pasted = event.clipboardData.getData('text');
    if (pasted.length <= MOST_IN_FIELD) return;
    event.preventDefault();
    take(pasted, 'What you pasted');
  };

  if (result && 'batchId' in result) return <Imported result={result} onClose={onClose} />;
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent className="max-w-xl">
        <DialogHeader>
          <DialogTitle>Import memory</DialogTitle>
          <DialogDescription>
            Facts and episodes from a JSON export, of this vault or of another one.
          </DialogDescription>
        </DialogHeader>
        <Field
          label="JSON pack"
          action={<ChooseFile accept=".json,application/json" onChoose={readFile} />}
        >
          {(described) =>
            fileName ? (
              <div className="flex items-center gap-2 rounded-control bg-muted py-1 pr-1 pl-3">
                <span className="min-w-0 flex-1 truncate">{fileName}</span>
                <span className="text-label text-muted">{formatBytes(text.length)}</span>
                <Button variant="ghost" size="xs" onClick={() => take('', null)}>
                  Remove
                </Button>
              </div>
            ) : (
              <Textarea
                {...described}
                rows={7}
                wrap="off"
                spellCheck={false}
                aria-invalid={pack === null}
                placeholder='{ "facts": […], "episodes": […] }'
                className="font-mono text-label"
                value={text}
                onPaste={readPasted}
                onChange={(event) => changing(setText)(event.target.value)}
              />
            )
          }
        </Field>
        <Failure error={pack === null && "This isn't JSON. Paste the whole file."} />
        <div className="grid grid-cols-2 items-start gap-4">
          <AppField
            label="Belongs to"
            apps={apps}
            value={targetAppId}
            onChange={changing(setTargetAppId)}
            none={['The apps that it names', 'The apps that it names']}
          />
          <Field label="Your co-founder uses it">
            {() => (
              <SegmentedControl
                aria-label="When your co-founder uses it"
                options={MODES}
                value={mode}
                onValueChange={changing(setMode)}
              />
            )}
          </Field>
        </div>
        <Failure error={error} />
        {result && <Preview preview={result} />}
        <DialogFooter>
          <Button
            variant="outline"
            disabled={!pack || isPending}
            isBusy={isPending && variables.dryRun}
            onClick={() => run(true)}
          >
            Preview
          </Button>
          <Button
            disabled={!pack || isPending}
            isBusy={isPending && !variables.dryRun}
            onClick={() => run(false)}
          >
            Import
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

const ACTION_WORDS = { insert: 'new', update: 'changed', noop: 'the same' };

function Preview({ preview }: { preview: ImportPreview }) {
  return (
    <Panel tone="muted" padding="sm" className="grid min-h-0 gap-2">
      <p role="status" className="font-medium">
        {describePreview(preview)}
      </p>
      <ul className="max-h-40 overflow-y-auto text-label">
        {preview.preview.map(({ key, appId, action }) => (
          <li key={`${appId} ${key}`} className="flex justify-between gap-4">
            <code className="truncate font-mono">{key}</code>
            <span className="text-muted">{ACTION_WORDS[action]}</span>
          </li>
        ))}
      </ul>
    </Panel>
  );
}

function Imported({ result, onClose }: { result: ImportResult; onClose: () => void }) {
  const { factsWritten, episodesWritten, batchId, mode } = result;
  const { mutate, isPending, error } = useUndoMemoryImport();
  const isNew = factsWritten + episodesWritten > 0;
  const waits = mode === 'pending' && factsWritten > 0;
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{isNew ? 'Imported' : 'Nothing new'}</DialogTitle>
          <DialogDescription>
            {isNew
              ? `${counted(factsWritten, 'fact')} and ${counted(episodesWritten, 'episode')}.`
              : 'Your co-founder remembers all of it already.'}
            {waits && ' The facts wait for your approval: they are the yellow boxes of the graph.'}
          </DialogDescription>
        </DialogHeader>
        <Failure error={error} />
        <DialogFooter>
          {isNew && (
            <Button
              variant="outline"
              isBusy={isPending}
              onClick={() => mutate({ batchId }, { onSuccess: onClose })}
            >
              Take it back
            </Button>
          )}
          <Button onClick={onClose}>Done</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
