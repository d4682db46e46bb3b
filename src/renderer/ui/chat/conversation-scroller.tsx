import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { cx } from '../cx.ts';
import { VirtualList } from '../layout/virtual-list.tsx';

type ConversationScrollerProps<Entry> = {
  entries: readonly Entry[];
  keyOf: (entry: Entry) => string;
  /** What a search in the page finds of an entry. */
  textOf: (entry: Entry) => string;
  /** Shows its end again whenever this changes. */
  state: string;
  /** Stands there until something has been said. */
  beginning: ReactNode;
  children: (entry: Entry) => ReactNode;
};

/** Opens at its end, and stays there when the window or what is said changes its size. */
export function ConversationScroller<Entry>({
  entries,
  keyOf,
  textOf,
  state,
  beginning,
  children,
}: ConversationScrollerProps<Entry>) {
  const frame = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the change itself is the reason
  useLayoutEffect(() => {
    frame.current?.scrollTo({ top: frame.current.scrollHeight });
  }, [state]);
  return (
    <div ref={frame} className="flex min-h-0 flex-1 flex-col overflow-y-auto">
      <div className="mx-auto flex w-full max-w-3xl flex-1 shrink-0 flex-col px-6 pt-6">
        {entries.length === 0 ? (
          <div className="flex flex-1 flex-col pb-6">{beginning}</div>
        ) : (
          <VirtualList
            aria-label="Conversation"
            items={entries}
            keyOf={keyOf}
            textOf={textOf}
            estimatedHeight={120}
            startsAtEnd
          >
            {(entry, place) => (
              // The list stays at its end, so the space below belongs to its last entry.
              <div className={cx(place > 0 && 'pt-8', place === entries.length - 1 && 'pb-6')}>
                {children(entry)}
              </div>
            )}
          </VirtualList>
        )}
      </div>
    </div>
  );
}
