/** What a model thinks before it answers: open while it thinks, closed when it has stopped. */

import { ChevronDown } from 'lucide-react';
import { createContext, type ReactNode, use, useEffect, useId, useRef, useState } from 'react';
import { cx } from '../cx.ts';
import { Markdown } from './markdown.tsx';

type ReasoningState = {
  isOpen: boolean;
  onOpenChange: (open: boolean) => void;
  contentId: string;
};

const ReasoningContext = createContext<ReasoningState | null>(null);

export function useReasoningContext(): ReasoningState {
  const state = use(ReasoningContext);
  if (!state) throw new Error('useReasoningContext must be used within a Reasoning provider');
  return state;
}

type ReasoningProps = {
  /** With `open` the caller decides, and nothing opens or closes by itself. */
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  isStreaming?: boolean;
  className?: string;
  children: ReactNode;
};

export function Reasoning({
  open,
  onOpenChange,
  isStreaming = false,
  className,
  children,
}: ReasoningProps) {
  const [ownOpen, setOwnOpen] = useState(false);
  const hasOpenedItself = useRef(false);
  const contentId = useId();
  useEffect(() => {
    if (isStreaming === hasOpenedItself.current) return;
    hasOpenedItself.current = isStreaming;
    setOwnOpen(isStreaming);
  }, [isStreaming]);
  const state = {
    isOpen: open ?? ownOpen,
    onOpenChange: (next: boolean) => {
      setOwnOpen(next);
      onOpenChange?.(next);
    },
    contentId,
  };
  return (
    <ReasoningContext value={state}>
      <div className={className}>{children}</div>
    </ReasoningContext>
  );
}

export function ReasoningTrigger({
  className,
  children,
}: {
  className?: string;
  children: ReactNode;
}) {
  const { isOpen, onOpenChange, contentId } = useReasoningContext();
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      aria-controls={contentId}
      onClick={() => onOpenChange(!isOpen)}
      className={cx(
        'flex items-center gap-1.5 rounded-control text-label text-muted hover:text-foreground',
        className,
      )}
    >
      {children}
      <ChevronDown
        aria-hidden
        className={cx('size-3.5 transition-transform', isOpen && 'rotate-180')}
      />
    </button>
  );
}

type ReasoningContentProps = { className?: string; contentClassName?: string } & (
  | { markdown?: false; children: ReactNode }
  | { markdown: true; children: string }
);

export function ReasoningContent({
  className,
  contentClassName,
  ...content
}: ReasoningContentProps) {
  const { isOpen, contentId } = useReasoningContext();
  return (
    <div
      id={contentId}
      inert={!isOpen}
      className={cx('ui-reasoning', className)}
      data-state={isOpen ? 'open' : 'closed'}
    >
      <div className={cx('min-h-0 overflow-hidden text-muted', contentClassName)}>
        {content.markdown ? <Markdown>{content.children}</Markdown> : content.children}
      </div>
    </div>
  );
}
