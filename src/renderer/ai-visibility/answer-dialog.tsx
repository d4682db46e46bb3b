/** One answer of an assistant in full, with what it recommended and on which sources. */

import { Children, type ReactNode, useMemo } from 'react';
import {
  type AiVisibilityAnswer,
  type AiVisibilityMention,
  assistantLabel,
  type Citation,
} from '#common/ai-visibility.ts';
import { aiVisibilityRoutes } from '#common/api/ai-visibility.ts';
import { capitalized } from '#common/capitalized.ts';
import { MINUTE_MS } from '#common/times.ts';
import { useApiQuery } from '#renderer/data/api/hooks.ts';
import { INITIAL_COMPONENTS, Markdown } from '#renderer/ui/chat/markdown.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { formatDate } from '#renderer/ui/formatters.ts';
import { Properties } from '#renderer/ui/layout/bar.tsx';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import {
  Sheet,
  SheetContent,
  SheetDescription,
  SheetHeader,
  SheetTitle,
} from '#renderer/ui/overlays/sheet.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge, LoadingState } from '#renderer/ui/states.tsx';
import { highlightMentions, type MentionSegment, summarizeOwnerPosition } from './answer-text.ts';
import { MODEL_BADGE_VARIANT } from './reference/marks.tsx';

type AnswerDialogProps = {
  appId: string;
  /** Null while it is closed. */
  answerId: string | null;
  onClose: () => void;
};

export function AnswerDialog({ appId, answerId, onClose }: AnswerDialogProps) {
  const answer = useApiQuery(
    aiVisibilityRoutes.getAnswer,
    answerId === null ? null : { appId, answerId },
    { staleTime: MINUTE_MS },
  );
  return (
    <Sheet open={answerId !== null} onOpenChange={(open) => !open && onClose()}>
      <SheetContent className="w-full max-w-170 overflow-y-auto">
        <SheetHeader>
          <SheetTitle>Response details</SheetTitle>
          <SheetDescription>
            The verbatim model output behind this prompt's ranking. Use it to verify why your app
            did or didn't make the list.
          </SheetDescription>
        </SheetHeader>
        <div className="grid gap-5 p-5">
          <QueryView
            dense
            query={answer}
            loading={<LoadingState size="sm" label="Loading answer…" />}
            failure="Couldn't load this answer"
          >
            {(found) => <AnswerDetails {...found} />}
          </QueryView>
        </div>
      </SheetContent>
    </Sheet>
  );
}

function AnswerDetails({ answer, mentions }: AiVisibilityAnswer) {
  const { promptText, intentLabel, modelSlug, modelId, status, fetchedAt, rawText } = answer;
  const { citations } = answer;
  const isOk = status === 'ok';
  return (
    <>
      {promptText && (
        <div className="rounded-panel border border-border p-3">
          <p className="text-label text-muted">Asked{intentLabel && ` · ${intentLabel}`}</p>
          <p>“{promptText}”</p>
        </div>
      )}
      {isOk && <PositionSummary mentions={mentions} />}
      <Properties
        values={[
          [
            'Model',
            <span key="model" className="flex items-center gap-2">
              <Badge size="sm" variant={MODEL_BADGE_VARIANT(modelSlug)}>
                {assistantLabel(modelSlug)}
              </Badge>
              {modelId && <span className="font-mono text-caption text-muted">{modelId}</span>}
            </span>,
          ],
          ['Fetched', formatDate(fetchedAt)],
          [
            'Status',
            <span key="status" className={isOk ? 'text-success' : 'text-warning'}>
              {capitalized(status.replace('_', ' '))}
            </span>,
          ],
        ]}
      />
      <DashboardSection title="Model response">
        {rawText ? (
          <HighlightedResponse text={rawText} mentions={mentions} />
        ) : (
          <p className="text-muted italic">(Empty response from model.)</p>
        )}
        {mentions.length > 0 && (
          <p className="flex gap-4 text-caption text-muted">
            <span className={OWN_MARK}>Your app</span>
            <span className={OTHER_MARK}>Other recommended apps</span>
          </p>
        )}
      </DashboardSection>
      <DashboardSection title={`Apps the model recommended (${mentions.length})`}>
        {mentions.length === 0 ? (
          <p className="text-muted">No app mentions were extracted from this response.</p>
        ) : (
          <ul className="divide-y divide-border border-y border-border">
            {mentions.map((mention, place) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: an answer may name an app twice
              <MentionRow key={place} mention={mention} citations={citations} />
            ))}
          </ul>
        )}
      </DashboardSection>
      {citations.length > 0 && (
        <DashboardSection title={`Citations (${citations.length})`}>
          <ol className="grid gap-1 text-label">
            {citations.map((citation) => (
              <li key={citation.url} className="truncate">
                <CitationLink citation={citation}>{citation.title || citation.url}</CitationLink>
              </li>
            ))}
          </ol>
        </DashboardSection>
      )}
    </>
  );
}

function CitationLink({ citation, children }: { citation: Citation; children: ReactNode }) {
  if (!citation.url) return children;
  return (
    <a
      href={citation.url}
      target="_blank"
      rel="noreferrer"
      title={citation.title || citation.url}
      className="text-info hover:underline"
    >
      {children}
    </a>
  );
}

function PositionSummary({ mentions }: { mentions: readonly AiVisibilityMention[] }) {
  const { position, label } = summarizeOwnerPosition(mentions);
  return (
    <p
      className={cx(
        'rounded-control px-3 py-2 font-medium',
        position === null ? 'bg-muted text-muted' : 'bg-success/12 text-success',
      )}
    >
      {label}
    </p>
  );
}

const OWN_MARK = 'rounded-[4px] bg-success/16 px-0.5 font-semibold text-success';
const OTHER_MARK = 'bg-muted underline decoration-strong';

type HighlightedResponseProps = { text: string; mentions: readonly AiVisibilityMention[] };

function HighlightedResponse({ text, mentions }: HighlightedResponseProps) {
  const components = useMemo(() => highlighting(mentions), [mentions]);
  return (
    <div className="max-h-80 overflow-y-auto rounded-panel bg-card p-3">
      <Markdown components={components}>{text}</Markdown>
    </div>
  );
}

/** Marks the apps wherever an answer's text stands. */
function highlighting(mentions: readonly AiVisibilityMention[]): typeof INITIAL_COMPONENTS {
  const apps = mentions.map(({ name, isOwnerApp }) => ({ name, isOwner: isOwnerApp }));
  const marked = (children: ReactNode) =>
    Children.map(children, (child) =>
      typeof child === 'string' ? highlightMentions(child, apps).map(drawSegment) : child,
    );
  return {
    ...INITIAL_COMPONENTS,
    p: ({ children }) => <p>{marked(children)}</p>,
    li: ({ children }) => <li>{marked(children)}</li>,
    td: ({ children }) => <td>{marked(children)}</td>,
    strong: ({ children }) => <strong>{marked(children)}</strong>,
    em: ({ children }) => <em>{marked(children)}</em>,
  };
}

const drawSegment = (segment: MentionSegment, place: number) =>
  segment.kind === 'text' ? (
    segment.text
  ) : (
    <mark key={place} className={segment.isOwner ? OWN_MARK : cx(OTHER_MARK, 'text-foreground')}>
      {segment.text}
    </mark>
  );

function sentimentLabel(sentiment: number | null): { word: string; tone: string } {
  if (sentiment !== null && sentiment >= 0.33) return { word: 'positive', tone: 'text-success' };
  if (sentiment !== null && sentiment <= -0.33) {
    return { word: 'negative', tone: 'text-destructive' };
  }
  return { word: 'neutral', tone: 'text-muted' };
}

type MentionRowProps = { mention: AiVisibilityMention; citations: readonly Citation[] };

function MentionRow({ mention, citations }: MentionRowProps) {
  const { name, position, isOwnerApp, citationIndex, sentiment } = mention;
  const citation = citationIndex === null ? null : citations[citationIndex];
  const { word, tone } = sentimentLabel(sentiment);
  return (
    <li className={cx('flex items-center gap-2.5 px-1 py-1.5', isOwnerApp && 'bg-selected')}>
      <span className="w-6 shrink-0 text-muted tabular-nums">
        {position ? `#${position}` : '—'}
      </span>
      <span className={cx('truncate', isOwnerApp && 'font-medium')}>{name}</span>
      {isOwnerApp && (
        <Badge size="sm" variant="outline">
          Your app
        </Badge>
      )}
      {citation && (
        <span className="text-caption">
          <CitationLink citation={citation}>[{(citationIndex ?? 0) + 1}]</CitationLink>
        </span>
      )}
      <span className={cx('ml-auto w-16 shrink-0 text-right text-label', tone)}>{word}</span>
    </li>
  );
}
