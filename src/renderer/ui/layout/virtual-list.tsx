/** A list of any length, of which only what is in sight is drawn. */

import { useVirtualizer } from '@tanstack/react-virtual';
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';

type VirtualListProps<Item> = {
  items: readonly Item[];
  keyOf: (item: Item) => string;
  /** How high an entry probably is: each is measured once it is drawn. */
  estimatedHeight: number;
  /** Opens at its end and stays there as it grows, as a conversation does. */
  startsAtEnd?: boolean;
  'aria-label'?: string;
  className?: string;
  /** Keeps its distance to the next by padding: margins aren't measured. */
  children: (item: Item, index: number) => ReactNode;
};

/** The part of the page that scrolls the list, and how far down in it the list begins. */
type Place = { scroller: HTMLElement | null; top: number };

/** Drawn before the window is known. */
const FIRST_SIGHT = { width: 0, height: 800 };

export function VirtualList<Item>({
  items,
  keyOf,
  estimatedHeight,
  startsAtEnd = false,
  className,
  children,
  ...rest
}: VirtualListProps<Item>) {
  const list = useRef<HTMLDivElement>(null);
  const [{ scroller, top }, setPlace] = useState<Place>({ scroller: null, top: 0 });
  // What stands above the list may have changed its height at any time.
  useLayoutEffect(() => {
    const next = placeOf(list.current);
    if (next.scroller !== scroller || next.top !== top) setPlace(next);
  });
  const virtualizer = useVirtualizer({
    count: items.length,
    getItemKey: (index) => keyOf(items[index] as Item),
    getScrollElement: () => scroller,
    estimateSize: () => estimatedHeight,
    initialRect: FIRST_SIGHT,
    scrollMargin: top,
    overscan: 5,
    anchorTo: startsAtEnd ? 'end' : 'start',
    followOnAppend: startsAtEnd,
  });
  useLayoutEffect(() => {
    if (scroller && startsAtEnd) virtualizer.scrollToEnd();
  }, [scroller, startsAtEnd, virtualizer]);
  const drawn = virtualizer.getVirtualItems();
  return (
    // biome-ignore lint/a11y/useSemanticElements: an entry may be a list itself
    <div ref={list} role="list" className={className} {...rest}>
      <div
        role="presentation"
        style={{ height: virtualizer.getTotalSize(), paddingTop: (drawn[0]?.start ?? top) - top }}
      >
        {drawn.map(({ key, index }) => (
          // biome-ignore lint/a11y/useSemanticElements: as above
          <div
            key={String(key)}
            ref={virtualizer.measureElement}
            data-index={index}
            role="listitem"
            aria-setsize={items.length}
            aria-posinset={index + 1}
          >
            {children(items[index] as Item, index)}
          </div>
        ))}
      </div>
    </div>
  );
}

function placeOf(list: HTMLElement | null): Place {
  let scroller = list?.parentElement ?? null;
  while (scroller && !/auto|scroll/.test(getComputedStyle(scroller).overflowY)) {
    scroller = scroller.parentElement;
  }
  if (!list || !scroller) return { scroller: null, top: 0 };
  const distance = list.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
  return { scroller, top: Math.round(distance + scroller.scrollTop - scroller.clientTop) };
}
