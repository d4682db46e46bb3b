/** The owner's own text about the business, from which the profiles' fields are read. */

import { BookOpen, RefreshCw, X } from 'lucide-react';
import type { ReactNode } from 'react';
import type { ExtractedField, ProfileExtraction } from '#common/api/company.ts';
import { BUSINESS_CONTEXT_PATH } from '#common/api/documents.ts';
import { counted } from '#common/counted.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { formatNumber } from '#renderer/ui/formatters.ts';
import { Panel, type PanelTone } from '#renderer/ui/layout/panel.tsx';
import { Tooltip, TooltipContent, TooltipTrigger } from '#renderer/ui/overlays/tooltip.tsx';
import { Badge, Skeleton } from '#renderer/ui/states.tsx';
import { useDocuments } from '../../data/documents.ts';
import { CofounderLink, cofounderPath } from '../../navigation.tsx';
import { labelOfField } from './profile-fields.ts';

type BusinessContextSourceProps = { onExtractFields: () => void; isExtracting: boolean };

export function BusinessContextSource({
  onExtractFields,
  isExtracting,
}: BusinessContextSourceProps) {
  const { data } = useDocuments();
  if (!data) return <Skeleton className="h-20 rounded-panel" />;
  const document = data.documents.find(({ path }) => path === BUSINESS_CONTEXT_PATH);
  const library = cofounderPath({ section: 'library', search: { path: BUSINESS_CONTEXT_PATH } });
  return (
    <Panel className="flex flex-wrap items-center gap-3 bg-card">
      <BookOpen aria-hidden className="size-4 shrink-0 text-muted" />
      <div className="min-w-60 flex-1">
        <h3 className="flex flex-wrap items-center gap-2 font-medium">
          Business context
          <code className="text-label font-normal text-muted">{BUSINESS_CONTEXT_PATH}</code>
          {document?.alwaysInject && (
            <Badge variant="warning" size="sm">
              Always injected
            </Badge>
          )}
        </h3>
        <p className="text-label text-muted">
          {document
            ? `The prose your fields are derived from — ${formatNumber(document.size)} characters, edited in the Library.`
            : 'Not written yet. Describe the business in your own words in the Library, then come back and derive the fields from it.'}
        </p>
      </div>
      <Button asChild variant="ghost" size="sm">
        <CofounderLink href={library}>{document ? 'Edit' : 'Write it'}</CofounderLink>
      </Button>
      <Tooltip>
        <TooltipTrigger asChild>
          {/* A disabled button tells nothing to whoever points at it. */}
          <span>
            <Button
              variant="outline"
              size="sm"
              disabled={!document}
              isBusy={isExtracting}
              onClick={onExtractFields}
            >
              <RefreshCw aria-hidden />
              Update fields
            </Button>
          </span>
        </TooltipTrigger>
        <TooltipContent>
          {document
            ? 'Read the structured fields back out of the document'
            : 'Write the document first'}
        </TooltipContent>
      </Tooltip>
    </Panel>
  );
}

type ExtractionResultProps = {
  result: ProfileExtraction | undefined;
  error: Error | null;
  onDismiss: () => void;
};

/** What came of the last reading. */
export function ExtractionResult({ result, error, onDismiss }: ExtractionResultProps) {
  if (error) {
    return (
      <Callout tone="destructive" onDismiss={onDismiss}>
        Couldn't read the fields out of your document: {error.message}
      </Callout>
    );
  }
  if (!result) return null;
  const { status, reason, filled, proposed, unchanged } = result;
  if (status === 'skipped' || filled.length + proposed.length === 0) {
    const nothing =
      unchanged > 0
        ? `Your fields already match the document — nothing to change in ${unchanged} of them.`
        : 'Nothing new to take from the document yet.';
    return (
      <Callout tone="muted" onDismiss={onDismiss}>
        {status === 'skipped' ? (reason ?? 'Nothing to read yet.') : nothing}
      </Callout>
    );
  }
  return (
    <Callout tone="success" onDismiss={onDismiss}>
      {filled.length > 0 && (
        <p>
          <b className="font-medium">Filled in {counted(filled.length, 'empty field')}:</b>{' '}
          {namesOf(filled)}. Saved as a draft — confirm them below once they look right.
        </p>
      )}
      {proposed.length > 0 && (
        <p>
          <b className="font-medium">
            {counted(proposed.length, 'field')} already said something different:
          </b>{' '}
          {namesOf(proposed)}. Waiting for you at the top of the page — nothing was overwritten.
        </p>
      )}
    </Callout>
  );
}

const namesOf = (fields: readonly ExtractedField[]) =>
  fields.map(({ field }) => labelOfField(field)).join(', ');

type CalloutProps = { tone: PanelTone; onDismiss: () => void; children: ReactNode };

function Callout({ tone, onDismiss, children }: CalloutProps) {
  return (
    <Panel
      tone={tone}
      padding="sm"
      role={tone === 'destructive' ? 'alert' : 'status'}
      className="flex items-start gap-3"
    >
      <div className="grid min-w-0 flex-1 gap-1 wrap-anywhere">{children}</div>
      <Button variant="ghost" size="icon-xs" aria-label="Dismiss" onClick={onDismiss}>
        <X aria-hidden />
      </Button>
    </Panel>
  );
}
