import { Message, MessageContent } from '#renderer/ui/chat/message.tsx';
import { Reasoning, ReasoningContent, ReasoningTrigger } from '#renderer/ui/chat/reasoning.tsx';
import { formatRelativeTime } from '#renderer/ui/formatters.ts';
import { Spinner } from '#renderer/ui/spinner.tsx';
import type { ShownMessage } from './conversation.ts';
import { LocalLlmModelLabel } from './model-label.tsx';
import { splitReasoningContent } from './reasoning-text.ts';

export function MessageRow({ message }: { message: ShownMessage }) {
  const { role, content, model, createdAt, isPending = false } = message;
  const isQuestion = role === 'user';
  return (
    <div
      className={
        isQuestion ? 'ml-auto grid w-fit max-w-[82%] justify-items-end gap-1' : 'grid gap-2'
      }
    >
      {isQuestion && (
        <Message>
          <MessageContent className="bg-muted px-3 py-2 whitespace-pre-wrap">
            {content}
          </MessageContent>
        </Message>
      )}
      {!isQuestion && content && (
        <AssistantMessageContent content={content} isStreaming={isPending} />
      )}
      {!isQuestion && !content && (
        <p role="status" className="flex items-center gap-2 text-muted">
          <Spinner />
          Thinking…
        </p>
      )}
      <p className="flex min-w-0 items-center gap-1.5 text-caption text-faint">
        <time dateTime={createdAt}>{formatRelativeTime(createdAt)}</time>
        {model && (
          <>
            ·
            <LocalLlmModelLabel model={model} />
          </>
        )}
      </p>
    </div>
  );
}

type AssistantMessageContentProps = { content: string; isStreaming: boolean };

function AssistantMessageContent({ content, isStreaming }: AssistantMessageContentProps) {
  const { reasoning, answer } = splitReasoningContent(content);
  const isThinking = isStreaming && !answer;
  return (
    <>
      {reasoning && (
        <Reasoning isStreaming={isThinking}>
          <ReasoningTrigger>{isThinking ? 'Reasoning…' : 'Reasoning'}</ReasoningTrigger>
          <ReasoningContent markdown contentClassName="pt-2 text-label">
            {reasoning}
          </ReasoningContent>
        </Reasoning>
      )}
      {answer && <MessageContent markdown>{answer}</MessageContent>}
    </>
  );
}
