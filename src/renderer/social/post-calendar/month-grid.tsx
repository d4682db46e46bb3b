import type { SocialPost } from '#common/social.ts';
import { dayKey } from '#renderer/app-stores/calendar-days.ts';
import { cx } from '#renderer/ui/cx.ts';
import { formatWeekday } from '#renderer/ui/formatters.ts';
import { CalendarEventChip } from './event-chip.tsx';
import type { SocialCalendarFeature } from './features.ts';
import { getSocialPostCover } from './post-look.ts';
import { ComposeOnDay, DayNumber, type GridProps } from './week-grid.tsx';

type MonthGridProps = GridProps & {
  /** Any day of the month. */
  cursor: string;
  /** Where a day shows all of its posts. */
  onOpenWeek: (day: string) => void;
};

export function MonthGrid({
  days,
  cursor,
  now,
  featuresOf,
  onSelectPost,
  onScheduleDay,
  onOpenWeek,
}: MonthGridProps) {
  const today = dayKey(now);
  return (
    <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">
      <div className="sticky top-0 z-2 grid grid-cols-7 border-b border-border bg-window">
        {days.slice(0, 7).map((day) => (
          <span key={day} className="px-2 py-2 text-caption text-muted uppercase">
            {formatWeekday(day)}
          </span>
        ))}
      </div>
      <div className="grid flex-1 auto-rows-fr grid-cols-7">
        {days.map((day) => {
          const isOutside = day.slice(0, 7) !== cursor.slice(0, 7);
          return (
            <div
              key={day}
              ref={day === today ? reveal : undefined}
              className={cx(
                'group min-h-36 min-w-0 border-r border-b border-border p-1.5',
                isOutside && 'bg-muted/30',
              )}
            >
              <div
                className={cx('mb-1 flex text-caption', isOutside && day !== today && 'text-faint')}
              >
                <DayNumber day={day} isToday={day === today} />
                <ComposeOnDay day={day} onPress={() => onScheduleDay(day)} />
              </div>
              <MonthDayEvents
                features={featuresOf(day)}
                onSelectPost={onSelectPost}
                onMore={() => onOpenWeek(day)}
              />
            </div>
          );
        })}
      </div>
    </div>
  );
}

/** A month is often higher than the window. */
const reveal = (cell: HTMLElement | null) => cell?.scrollIntoView({ block: 'nearest' });

type DayEventsProps = {
  features: readonly SocialCalendarFeature[];
  onSelectPost: (post: SocialPost) => void;
  onMore: () => void;
};

/** Beside pictures there is less room for words. */
const SHOWN_TEXTS = { alone: 4, besidePictures: 2 };

function MonthDayEvents({ features, onSelectPost, onMore }: DayEventsProps) {
  const pictured = features.filter(({ post }) => getSocialPostCover(post));
  const texts = features.filter((feature) => !pictured.includes(feature));
  const shown = texts.slice(
    0,
    pictured.length > 0 ? SHOWN_TEXTS.besidePictures : SHOWN_TEXTS.alone,
  );
  const rest = texts.length - shown.length;
  return (
    <div className="grid gap-1">
      {pictured.length > 0 && <PicturedStack {...{ onSelectPost, onMore }} features={pictured} />}
      {shown.map((feature) => (
        <CalendarEventChip
          key={feature.id}
          compact
          feature={feature}
          onClick={() => onSelectPost(feature.post)}
        />
      ))}
      {rest > 0 && (
        <button
          type="button"
          onClick={onMore}
          className="px-1 text-left text-caption text-muted hover:text-foreground"
        >
          +{rest} more
        </button>
      )}
    </div>
  );
}

const STACK_POSE = ['', 'rotate-6 translate-x-2', '-rotate-6 -translate-x-2'];

function PicturedStack({ features, onSelectPost, onMore }: DayEventsProps) {
  const shown = features.slice(0, STACK_POSE.length);
  const rest = features.length - shown.length;
  return (
    <div className="relative mx-auto size-16">
      {shown.map((feature, index) => (
        <div
          key={feature.id}
          className={cx(
            'absolute inset-0 transition-transform ease-out hover:z-1',
            shown.length > 1 && STACK_POSE[index],
          )}
        >
          <CalendarEventChip fill feature={feature} onClick={() => onSelectPost(feature.post)} />
        </div>
      ))}
      {rest > 0 && (
        <button
          type="button"
          aria-label={`${rest} more`}
          onClick={onMore}
          className="absolute -right-2 -bottom-1 z-1 rounded-full bg-primary px-1.5 text-caption text-on-primary"
        >
          +{rest}
        </button>
      )}
    </div>
  );
}
