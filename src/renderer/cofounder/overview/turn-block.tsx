import type { ReactNode } from 'react';
import { Message, MessageContent } from '#renderer/ui/chat/message.tsx';
import { Button, buttonVariants } from '#renderer/ui/controls.tsx';
import { formatRelativeTime } from '#renderer/ui/formatters.ts';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { FeedbackBanner } from '#renderer/ui/states.tsx';
import { parseModelFailure } from '../error-and-action-text.ts';
import { CofounderLink } from '../navigation.tsx';
import type { Turn } from './conversation.ts';

type TurnBlockProps = {
  turn: Turn;
  canRetry: boolean;
  onRetry: () => void;
  onEdit: () => void;
  /** Follows the answer. */
  children?: ReactNode;
};

export function TurnBlock({ turn, canRetry, onRetry, onEdit, children }: TurnBlockProps) {
  return (
    <div className="grid gap-4">
      <Message className="justify-end">
        <MessageContent className="max-h-60 max-w-[85%] overflow-y-auto bg-muted px-3 py-2 whitespace-pre-wrap">
          {turn.specialist && (
            <span className="block text-caption text-muted">To the {turn.specialist}</span>
          )}
          {turn.question}
        </MessageContent>
      </Message>
      {turn.pending && (
        <p role="status" className="flex items-center gap-2 text-muted">
          <Spinner />
          Thinking — reading your data…
        </p>
      )}
      {turn.error !== undefined && (
        <FeedbackBanner tone="error">
          {modelFailureText(turn.error) ?? turn.error}
          <span className="mt-2 flex gap-2 text-foreground">
            {turn.needsKey && (
              <CofounderLink
                href="/dashboard/co-founder/settings?tab=models"
                className={buttonVariants({ variant: 'soft', size: 'xs' })}
              >
                Add a model key
              </CofounderLink>
            )}
            <Button variant="outline" size="xs" disabled={!canRetry} onClick={onRetry}>
              Try again
            </Button>
            <Button variant="ghost" size="xs" onClick={onEdit}>
              Edit
            </Button>
          </span>
        </FeedbackBanner>
      )}
      {turn.answer !== null && (
        <div className="grid gap-2">
          <MessageContent markdown>{turn.answer}</MessageContent>
          {turn.isUnsaved && (
            <FeedbackBanner tone="warning">
              This answer could not be saved and will be gone when Orvanta closes. Is the disk full?
            </FeedbackBanner>
          )}
          <time dateTime={turn.createdAt} className="text-caption text-faint">
            {formatRelativeTime(turn.createdAt)}
          </time>
          {children}
        </div>
      )}
    </div>
  );
}

export const textOfTurn = ({ question, answer }: Turn) => `${question}\n${answer ?? ''}`;

const SILENT_PROVIDER = /^Your (.+) API key is temporarily unavailable/;

function modelFailureText(error: string): string | null {
  const silent = SILENT_PROVIDER.exec(error)?.[1];
  if (silent) {
    return `${silent} doesn't answer just now. Check your internet connection, or try again in a moment.`;
  }
  const known = parseModelFailure(error);
  return known && `${known.summary} ${known.detail}`;
}
