/** A list of any length, of which only what is in sight is drawn. */

import { defaultRangeExtractor, type Range, useVirtualizer } from '@tanstack/react-virtual';
import { Fragment, type ReactNode, useLayoutEffect, useRef, useState } from 'react';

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
    rangeExtractor: (range) => withFocused(range, list.current),
    anchorTo: startsAtEnd ? 'end' : 'start',
    followOnAppend: startsAtEnd,
  });
  useLayoutEffect(() => {
    if (scroller && startsAtEnd) virtualizer.scrollToEnd();
  }, [scroller, startsAtEnd, virtualizer]);
  // The browser itself keeps what is in sight in place: a correction from here would end its scrolling.
  virtualizer.shouldAdjustScrollPositionOnItemSizeChange = () => false;
  const drawn = virtualizer.getVirtualItems();
  const endBefore = (place: number) => drawn[place - 1]?.end ?? top;
  return (
    // biome-ignore lint/a11y/useSemanticElements: an entry may be a list itself
    <div ref={list} role="list" className={className} {...rest}>
      {drawn.map(({ key, index, start }, place) => (
        <Fragment key={String(key)}>
          <Gap height={start - endBefore(place)} />
          {/* biome-ignore lint/a11y/useSemanticElements: as above */}
          <div
            ref={virtualizer.measureElement}
            data-index={index}
            role="listitem"
            aria-setsize={items.length}
            aria-posinset={index + 1}
          >
            {children(items[index] as Item, index)}
          </div>
        </Fragment>
      ))}
      <Gap height={top + virtualizer.getTotalSize() - endBefore(drawn.length)} />
    </div>
  );
}

/** Stands for entries that aren't drawn. */
const Gap = ({ height }: { height: number }) =>
  height > 0 && <div role="presentation" style={{ height }} />;

/** The entry with the keyboard stays when it is scrolled away, and Tab goes on to those beside it. */
function withFocused(range: Range, list: HTMLElement | null): number[] {
  const inSight = defaultRangeExtractor(range);
  const focused = list?.querySelector<HTMLElement>(':scope > :focus-within')?.dataset.index;
  if (focused === undefined) return inSight;
  const place = Number(focused);
  const kept = [place - 1, place, place + 1].filter((index) => index >= 0 && index < range.count);
  return [...new Set([...inSight, ...kept])].sort((a, b) => a - b);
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
