/** What was read before, to be checked against the memory or taken back. */

import type { KnowledgeSource, ListedSource } from '#common/api/knowledge-sources.ts';
import { counted } from '#common/counted.ts';
import { Button, Label, Switch } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatRelativeTime } from '#renderer/ui/formatters.ts';
import { SectionTitle } from '#renderer/ui/layout/panel.tsx';
import { DeleteButton } from '#renderer/ui/overlays/delete-button.tsx';
import {
  useAuditKnowledgeSource,
  useDeleteKnowledgeSource,
  useKnowledgeSources,
  useToggleKnowledgeSync,
} from '../../data/knowledge-sources.ts';

/** Draws nothing before there is a first one. */
export function SourceList() {
  const sources = useKnowledgeSources().data?.sources ?? [];
  if (sources.length === 0) return null;
  return (
    <section className="grid gap-1 border-t border-border pt-4">
      <SectionTitle>What it has read</SectionTitle>
      <ul className="divide-y divide-border">
        {sources.map((source) => (
          <SourceRow key={source.id} source={source} />
        ))}
      </ul>
    </section>
  );
}

/** One that takes longer has ended with its process. */
const LONGEST_READING_MS = 600_000;

function factsOf({ status, factsExtracted, error, updatedAt }: KnowledgeSource): string {
  if (status === 'failed') return error ?? 'Could not be read';
  if (status === 'ingested') return counted(factsExtracted, 'fact');
  const isLost = Date.now() - Date.parse(updatedAt) > LONGEST_READING_MS;
  return isLost ? 'Interrupted: add it again' : 'Is being read';
}

function SourceRow({ source }: { source: ListedSource }) {
  const { id, title, url, status, audit, createdAt, sync } = source;
  const check = useAuditKnowledgeSource();
  const remove = useDeleteKnowledgeSource();
  return (
    <li className="grid gap-1 py-2">
      <div className="flex items-center gap-2">
        <div className="min-w-0 flex-1">
          <p className="truncate font-medium" title={url ?? undefined}>
            {title || 'Untitled'}
          </p>
          <p className="truncate text-label text-muted">
            {factsOf(source)} · {formatRelativeTime(createdAt)}
          </p>
        </div>
        {status === 'ingested' && (
          <Button
            variant="ghost"
            size="xs"
            isBusy={check.isPending}
            title="Compare it with what your co-founder remembers"
            onClick={() => check.mutate({ id })}
          >
            Check
          </Button>
        )}
        <DeleteButton
          label="Remove"
          confirmLabel="Remove"
          title="Remove this source?"
          description="Your co-founder forgets what it learned from it, but for what you have approved or changed, and doesn't read it again."
          run={() => remove.mutateAsync({ id })}
        />
      </div>
      {sync && <DailyReading sync={sync} />}
      {audit && (
        <div className="text-label">
          <p className={audit.verdict === 'holds' ? 'text-success' : 'text-warning'}>
            {audit.verdict === 'holds' ? 'Goes together: ' : 'Needs a look: '}
            {audit.summary}
          </p>
          <ul className="list-disc pl-4 text-muted">
            {audit.changes.map(({ existingFactKey, detail }) => (
              <li key={`${existingFactKey} ${detail}`}>
                {existingFactKey && <code className="font-mono">{existingFactKey}</code>} {detail}
              </li>
            ))}
          </ul>
        </div>
      )}
      <Failure error={check.error} />
    </li>
  );
}

function DailyReading({ sync }: { sync: NonNullable<ListedSource['sync']> }) {
  const { id, enabled, lastSyncedAt, lastError } = sync;
  const toggle = useToggleKnowledgeSync();
  return (
    <>
      <Label className="text-label text-muted">
        <Switch
          size="sm"
          checked={enabled}
          disabled={toggle.isPending}
          onCheckedChange={(isOn) => toggle.mutate({ id, enabled: isOn })}
        />
        Read again every day
        {lastSyncedAt &&
          ` · last ${lastError ? 'tried' : 'read'} ${formatRelativeTime(lastSyncedAt)}`}
      </Label>
      <Failure error={toggle.error ?? lastError} className="text-label" />
    </>
  );
}
