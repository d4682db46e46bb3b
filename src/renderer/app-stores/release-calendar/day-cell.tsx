import type { KeyboardEvent } from 'react';
import { cx } from '#renderer/ui/cx.ts';
import type { CalendarFeature } from './entries.ts';
import { EventBlock } from './event-block.tsx';

export type CalendarView = 'week' | 'month';

const SHOWN = { week: 8, month: 3 };

type DayCellProps = {
  day: string;
  view: CalendarView;
  features: readonly CalendarFeature[];
  isInPeriod: boolean;
  isToday: boolean;
  isSelected: boolean;
  onSelect: () => void;
  onOpen: (feature: CalendarFeature) => void;
};

export function DayCell({
  day,
  view,
  features,
  isInPeriod,
  isToday,
  isSelected,
  onSelect,
  onOpen,
}: DayCellProps) {
  const shown = features.slice(0, SHOWN[view]);
  const rest = features.length - shown.length;
  const selectByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    event.preventDefault();
    onSelect();
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a button can't hold the buttons of its entries
    <div
      role="button"
      tabIndex={0}
      aria-label={day}
      aria-pressed={isSelected}
      onClick={onSelect}
      onKeyDown={selectByKey}
      className={cx(
        'flex min-w-0 flex-col gap-1 border-r border-b border-border p-1.5 -outline-offset-2',
        view === 'month' ? 'min-h-[110px]' : 'min-h-[420px]',
        !isInPeriod && 'bg-muted/30',
        isToday && 'bg-info/5',
        isSelected && 'inset-ring inset-ring-faint',
      )}
    >
      <span
        className={cx(
          'grid size-5 place-items-center rounded-[4px] text-caption tabular-nums',
          isToday && 'bg-primary font-semibold text-on-primary',
          !isToday && (isInPeriod ? 'text-muted' : 'text-faint'),
        )}
      >
        {Number(day.slice(8))}
      </span>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: keeps presses on entries from the day */}
      <div
        className="grid gap-1"
        onClick={(event) => event.stopPropagation()}
        onKeyDown={(event) => event.stopPropagation()}
      >
        {shown.map((feature) => (
          <EventBlock key={feature.id} compact feature={feature} onClick={() => onOpen(feature)} />
        ))}
      </div>
      {rest > 0 && <span className="px-1.5 text-caption text-muted">+{rest} more</span>}
    </div>
  );
}
