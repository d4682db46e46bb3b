/** A list of any length, of which only what is in sight is drawn. */

import {
  defaultRangeExtractor,
  observeElementRect,
  type Range,
  useVirtualizer,
  type VirtualItem,
} from '@tanstack/react-virtual';
import { memo, type ReactNode, useLayoutEffect, useRef, useState } from 'react';

type VirtualListProps<Item> = {
  items: readonly Item[];
  keyOf: (item: Item) => string;
  /** How high an entry probably is: each is measured once it is drawn. */
  estimatedHeight: number;
  /** Opens at its end and stays there as it grows, as a conversation does. */
  startsAtEnd?: boolean;
  'aria-label'?: string;
  className?: string;
  /** For a list without a search of its own: what the browser's finds of an entry that isn't drawn. */
  textOf?: (item: Item) => string;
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
  textOf,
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
    observeElementRect: startsAtEnd ? observeWithEndInSight : observeElementRect,
  });
  useLayoutEffect(() => {
    if (scroller && startsAtEnd) virtualizer.scrollToEnd();
  }, [scroller, startsAtEnd, virtualizer]);
  // The browser itself keeps what is in sight in place: a correction from here would end its scrolling.
  virtualizer.shouldAdjustScrollPositionOnItemSizeChange = () => false;
  const drawn = virtualizer.getVirtualItems();
  const heightOf = (first: number, last = first) =>
    (virtualizer.measurementsCache[last]?.end ?? 0) -
    (virtualizer.measurementsCache[first]?.start ?? 0);
  /** For the entries from one place up to another, which aren't drawn. */
  const gaps = (from: number, to: number) => {
    if (from >= to) return [];
    if (!textOf) return [<Gap key={`before ${to}`} height={heightOf(from, to - 1)} />];
    return items
      .slice(from, to)
      .map((item, place) => (
        <Gap key={keyOf(item)} height={heightOf(from + place)} text={textOf(item)} />
      ));
  };
  const after = (entry: VirtualItem | undefined) => (entry ? entry.index + 1 : 0);
  return (
    // biome-ignore lint/a11y/useSemanticElements: an entry may be a list itself
    <div ref={list} role="list" className={className} {...rest}>
      {drawn.flatMap(({ key, index }, place) => [
        ...gaps(after(drawn[place - 1]), index),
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
        </div>,
      ])}
      {gaps(after(drawn.at(-1)), items.length)}
    </div>
  );
}

/** An end that is in sight stays there when the window becomes lower, as by a question of several lines. */
const observeWithEndInSight: typeof observeElementRect<HTMLElement> = (virtualizer, report) =>
  observeElementRect(virtualizer, (rect) => {
    const lost = (virtualizer.scrollRect?.height ?? rect.height) - rect.height;
    report(rect);
    if (lost > 0 && virtualizer.isAtEnd(lost + 1)) virtualizer.scrollToEnd();
  });

type GapProps = { height: number; text?: string };

/**
 * The browser shows its text when it finds something there, and scrolls to it: then the entry is drawn. React
 * doesn't write that value, and thousands that became hidden later would hold up the page for a second.
 */
const Gap = memo(({ height, text }: GapProps) => (
  <div
    ref={(gap) => {
      if (text) gap?.setAttribute('hidden', 'until-found');
    }}
    hidden={Boolean(text)}
    role="presentation"
    style={{ height }}
  >
    {text}
  </div>
));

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
