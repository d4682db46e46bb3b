import { AppWindow, Check, CircleAlert, Eye, Lock, TriangleAlert } from 'lucide-react';
import { lazy, type ReactNode, Suspense, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import {
  AGENTS_MD_PATH,
  ALWAYS_ON_CHAR_BUDGET,
  type CofounderDocument,
  isProtectedPath,
  RULES_CHAR_BUDGET,
  sharingItsPrompts,
} from '#common/api/documents.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { formatNumber } from '#renderer/ui/formatters.ts';
import { useLoadError } from '#renderer/ui/query-view.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { ErrorState, Skeleton } from '#renderer/ui/states.tsx';
import { useDocument, useDocuments, useWriteDocument } from '../../data/documents.ts';
import { AlwaysInjected } from './document-tree.tsx';
import { createDraft, type Draft, findDraft, keepDraft, type SaveState } from './draft.ts';
import { appNameOf, VISIBILITY_OPTIONS } from './readers.ts';

const MarkdownEditorLoader = lazy(async () => {
  const { MarkdownEditor } = await import('../markdown-editor.tsx');
  return { default: MarkdownEditor };
});

type DocumentEditorProps = { path: string; apps: readonly UserApp[] };

/** Of one document for its whole life: another one gets another editor. */
export function DocumentEditor({ path, apps }: DocumentEditorProps) {
  const query = useDocument(path);
  const loadError = useLoadError(query);
  const { mutateAsync: write } = useWriteDocument();
  const [draft, setDraft] = useState(() => findDraft(path));
  const document = query.data?.document;
  if (!draft && document) {
    setDraft(createDraft(document.content, (content, base) => write({ path, content, base })));
  }
  useEffect(() => (draft ? keepDraft(path, draft) : undefined), [path, draft]);
  if (loadError) {
    return (
      <ErrorState
        title={`Couldn't load ${path}`}
        description={null}
        error={loadError}
        onRetry={() => void query.refetch()}
        retrying={query.isFetching}
        dense
        className="m-6"
      />
    );
  }
  if (!draft || !document) return <EditorPlaceholder />;
  return <DraftEditor draft={draft} document={document} apps={apps} />;
}

const EditorPlaceholder = () => (
  <div className="grid w-full max-w-3xl gap-4 px-8 py-8">
    <Skeleton className="h-7 w-1/2" />
    <Skeleton className="h-5" />
    <Skeleton className="h-5 w-3/4" />
  </div>
);

type DraftEditorProps = {
  draft: Draft;
  document: CofounderDocument;
  apps: readonly UserApp[];
};

function DraftEditor({ draft, document, apps }: DraftEditorProps) {
  const { text, save, error } = useStore(draft);
  const budget = useBudget(document);
  return (
    <div className="ui-fill flex-1">
      {text.length > budget && (
        <p
          role="status"
          className="flex items-start gap-2 border-b border-warning/30 bg-warning/5 px-4 py-2 text-label text-warning"
        >
          <TriangleAlert aria-hidden className="mt-px size-3.5 shrink-0" />
          This is longer than the always-on budget. Your Co-founder will read it down to the last
          heading that fits and be told which sections were dropped.
        </p>
      )}
      <div className="min-h-0 flex-1">
        <Suspense fallback={<EditorPlaceholder />}>
          <MarkdownEditorLoader value={text} onChange={draft.change} chrome="flush" />
        </Suspense>
      </div>
      <footer className="flex min-h-9 shrink-0 items-center gap-4 border-t border-border px-4 py-2 text-label whitespace-nowrap text-muted tabular-nums">
        <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-4 gap-y-1">
          <span>
            {formatNumber(text.length)} chars · ~{formatNumber(estimateTokens(text.length))} tokens
            · revision {document.revision}
          </span>
          <Facts document={document} apps={apps} />
        </div>
        <span role="status">
          <SaveStatus state={save} error={error} />
        </span>
      </footer>
    </div>
  );
}

/** The characters of it that every prompt has room for: those that always enter share it. */
function useBudget(document: CofounderDocument): number {
  const documents = useDocuments().data?.documents ?? [];
  if (document.path === AGENTS_MD_PATH) return RULES_CHAR_BUDGET;
  if (!document.alwaysInject) return Number.POSITIVE_INFINITY;
  const others = sharingItsPrompts(document, documents).filter(({ size }) => size > 0);
  return Math.floor(ALWAYS_ON_CHAR_BUDGET / (others.length + 1));
}

const CHARS_A_TOKEN = 4;

const estimateTokens = (characters: number) => Math.ceil(characters / CHARS_A_TOKEN);

function Facts({ document, apps }: Omit<DraftEditorProps, 'draft'>) {
  const { path, appId, alwaysInject, visibility } = document;
  return (
    <>
      {alwaysInject && (
        <Fact className="text-warning">
          <AlwaysInjected />
          Always injected
        </Fact>
      )}
      {visibility !== 'agents' && (
        <Fact>
          <Eye aria-hidden className="size-3.5" />
          {VISIBILITY_OPTIONS.find(({ value }) => value === visibility)?.label ?? visibility}
        </Fact>
      )}
      {appId && (
        <Fact>
          <AppWindow aria-hidden className="size-3.5" />
          {appNameOf(appId, apps)} only
        </Fact>
      )}
      {isProtectedPath(path) && (
        <Fact>
          <Lock aria-hidden className="size-3.5" />
          Yours only — the agent can't edit this
        </Fact>
      )}
    </>
  );
}

const Fact = ({ className = '', children }: { className?: string; children: ReactNode }) => (
  <span className={`flex items-center gap-1.5 ${className}`}>{children}</span>
);

function SaveStatus({ state, error }: { state: SaveState; error: string | null }) {
  switch (state) {
    case 'idle':
      return null;
    case 'dirty':
      return 'Unsaved changes';
    case 'saving':
      return (
        <Fact>
          <Spinner />
          Saving…
        </Fact>
      );
    case 'saved':
      return (
        <Fact className="text-success">
          <Check aria-hidden className="size-3.5" />
          Saved
        </Fact>
      );
    case 'error':
      return (
        <Fact className="text-destructive">
          <CircleAlert aria-hidden className="size-3.5" />
          {error ?? 'Save failed'}
        </Fact>
      );
  }
}
