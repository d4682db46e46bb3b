/** A tab bar whose last tabs fold into a menu where they don't fit. */

import { Check, ChevronDown } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import { sumOf } from '#common/figures.ts';
import { cx } from '#renderer/ui/cx.ts';
import { TabsList, TabsTrigger } from '#renderer/ui/layout/tabs.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#renderer/ui/overlays/menu.tsx';

type TabDescriptor = {
  value: string;
  label: React.ReactNode;
  /** In the menu, and on its button. */
  text: string;
};

/** The room that the menu's button needs. */
export const MORE_WIDTH = 120;

/** How many tabs show, each with the space before it; the first always does. */
export function fittingTabs(widths: readonly number[], available: number): number {
  const total = sumOf(widths);
  if (total <= available) return widths.length;
  let taken = MORE_WIDTH;
  const tooMany = widths.findIndex((width) => {
    taken += width;
    return taken > available;
  });
  return Math.max(1, tooMany);
}

type OverflowTabsListProps = {
  tabs: readonly TabDescriptor[];
  value: string;
  onValueChange: (value: string) => void;
  variant?: 'line' | 'default';
  className?: string;
};

export function OverflowTabsList({
  tabs,
  value,
  onValueChange,
  variant = 'line',
  className,
}: OverflowTabsListProps) {
  const bar = useRef<HTMLDivElement>(null);
  const signature = tabs.map((tab) => `${tab.value} ${tab.text}`).join('\n');
  const [measured, setMeasured] = useState<{ signature: string; widths: number[] } | null>(null);
  const [available, setAvailable] = useState(Number.POSITIVE_INFINITY);
  const widths = measured?.signature === signature ? measured.widths : null;

  useLayoutEffect(() => {
    if (widths || !bar.current) return;
    const shown = [...bar.current.querySelectorAll('[role="tab"]')];
    if (shown.length !== tabs.length) return;
    const ends = [bar.current.getBoundingClientRect().left];
    for (const tab of shown) ends.push(tab.getBoundingClientRect().right);
    setMeasured({ signature, widths: ends.slice(1).map((end, at) => end - (ends[at] ?? 0)) });
  }, [widths, signature, tabs.length]);

  useLayoutEffect(() => {
    const element = bar.current;
    if (!element) return;
    const observer = new ResizeObserver(() => setAvailable(element.clientWidth));
    setAvailable(element.clientWidth);
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  const count = widths ? fittingTabs(widths, available) : tabs.length;
  const folded = tabs.slice(count);
  const activeFolded = folded.find((tab) => tab.value === value);
  return (
    <div ref={bar} className={cx('min-w-0', className)}>
      <TabsList variant={variant} className="w-full">
        {tabs.slice(0, count).map((tab) => (
          <TabsTrigger key={tab.value} value={tab.value}>
            {tab.label}
          </TabsTrigger>
        ))}
        {folded.length > 0 && (
          <DropdownMenu>
            <DropdownMenuTrigger
              className="ui-tab max-w-30 min-w-0"
              data-state={activeFolded ? 'active' : 'inactive'}
            >
              <span className="truncate">{activeFolded?.text ?? 'More'}</span>
              <ChevronDown aria-hidden />
            </DropdownMenuTrigger>
            <DropdownMenuContent align="end">
              {folded.map((tab) => (
                <DropdownMenuItem key={tab.value} onSelect={() => onValueChange(tab.value)}>
                  {tab.text}
                  {tab.value === value && <Check aria-hidden className="ml-auto" />}
                </DropdownMenuItem>
              ))}
            </DropdownMenuContent>
          </DropdownMenu>
        )}
      </TabsList>
    </div>
  );
}
