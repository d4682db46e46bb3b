import { Plus } from 'lucide-react';
import { type Ref, useLayoutEffect, useRef } from 'react';
import type { SocialPost } from '#common/social.ts';
import { dayKey } from '#renderer/app-stores/calendar-days.ts';
import { cx } from '#renderer/ui/cx.ts';
import { formatDay, formatHour, formatWeekday } from '#renderer/ui/formatters.ts';
import { CalendarEventChip } from './event-chip.tsx';
import { isAllDay, layoutDayEvents, type SocialCalendarFeature } from './features.ts';

const HOURS = Array.from({ length: 24 }, (_, hour) => hour);
/** Three lines of text fit into the three quarters that a post takes. */
const HOUR_HEIGHT = 72;
/** Where a week without today begins. */
const SCROLL_HOUR = 9;
const MIN_EVENT_HEIGHT = 32;
const COLUMNS = 'grid grid-cols-[3.5rem_repeat(7,minmax(0,1fr))]';

/** Leaves the room of the hours' scroll bar free. */
const HEAD = 'overflow-hidden border-b border-border [scrollbar-gutter:stable]';

export type GridProps = {
  days: readonly string[];
  now: Date;
  featuresOf: (day: string) => readonly SocialCalendarFeature[];
  onSelectPost: (post: SocialPost) => void;
  onScheduleDay: (day: string) => void;
};

type WeekGridProps = GridProps & { onScheduleAt: (time: Date) => void };

export function WeekGrid({
  days,
  now,
  featuresOf,
  onSelectPost,
  onScheduleDay,
  onScheduleAt,
}: WeekGridProps) {
  const hours = useRef<HTMLDivElement>(null);
  const today = dayKey(now);
  const [monday] = days;
  // biome-ignore lint/correctness/useExhaustiveDependencies: only another week scrolls, not the clock
  useLayoutEffect(() => {
    const hour = days.includes(today) ? now.getHours() : SCROLL_HOUR;
    hours.current?.scrollTo({ top: Math.max(0, hour - 1) * HOUR_HEIGHT });
  }, [monday]);
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <div className={cx(COLUMNS, HEAD)}>
        <span />
        {days.map((day) => (
          <div key={day} className="group flex items-center gap-1 px-1 py-2 text-caption">
            <span className="text-muted uppercase">{formatWeekday(day)}</span>
            <DayNumber day={day} isToday={day === today} />
            <ComposeOnDay day={day} onPress={() => onScheduleDay(day)} />
          </div>
        ))}
      </div>
      <div className={cx(COLUMNS, HEAD)}>
        <span className="py-1.5 pr-2 text-right text-caption text-muted">All day</span>
        {days.map((day) => (
          <div key={day} className="grid min-h-8 content-start gap-1 border-l border-border p-1">
            {featuresOf(day)
              .filter(isAllDay)
              .map((feature) => (
                <CalendarEventChip
                  key={feature.id}
                  compact
                  feature={feature}
                  onClick={() => onSelectPost(feature.post)}
                />
              ))}
          </div>
        ))}
      </div>
      <HourArea ref={hours}>
        <div className={COLUMNS}>
          <div className="relative">
            {HOURS.slice(1).map((hour) => (
              <span
                key={hour}
                style={{ top: hour * HOUR_HEIGHT }}
                className="absolute right-2 -translate-y-1/2 text-caption text-muted tabular-nums"
              >
                {formatHour(new Date(2024, 0, 1, hour))}
              </span>
            ))}
          </div>
          {days.map((day) => (
            <div
              key={day}
              style={{ height: HOURS.length * HOUR_HEIGHT }}
              className={cx('relative border-l border-border', day === today && 'bg-info/5')}
            >
              {HOURS.map((hour) => (
                <HourSlot key={hour} day={day} hour={hour} onPress={onScheduleAt} />
              ))}
              {layoutDayEvents(featuresOf(day).filter((feature) => !isAllDay(feature))).map(
                ({ feature, startMin, endMin, col, cols }) => (
                  <div
                    key={feature.id}
                    className="absolute"
                    style={{
                      top: (startMin / 60) * HOUR_HEIGHT,
                      height: Math.max(MIN_EVENT_HEIGHT, ((endMin - startMin) / 60) * HOUR_HEIGHT),
                      width: `calc((100% - 6px) / ${cols})`,
                      left: `calc(3px + ${col} * (100% - 6px) / ${cols})`,
                    }}
                  >
                    <CalendarEventChip
                      fill
                      feature={feature}
                      onClick={() => onSelectPost(feature.post)}
                    />
                  </div>
                ),
              )}
              {day === today && <NowLine now={now} column={days.indexOf(day)} />}
            </div>
          ))}
        </div>
      </HourArea>
    </div>
  );
}

function HourArea({ ref, children }: { ref: Ref<HTMLDivElement>; children: React.ReactNode }) {
  return (
    <div ref={ref} className="relative min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]">
      {children}
    </div>
  );
}

/** Across the whole week, with a dot at today. */
function NowLine({ now, column }: { now: Date; column: number }) {
  const top = ((now.getHours() * 60 + now.getMinutes()) / 60) * HOUR_HEIGHT;
  return (
    <div
      style={{ top, left: `${-100 * column}%`, width: '700%' }}
      className="pointer-events-none absolute z-1 h-px bg-destructive"
    >
      <span
        style={{ left: `${(100 / 7) * column}%` }}
        className="absolute -top-1 size-2.5 -translate-x-1/2 rounded-full bg-destructive"
      />
    </div>
  );
}

type HourSlotProps = { day: string; hour: number; onPress: (time: Date) => void };

function HourSlot({ day, hour, onPress }: HourSlotProps) {
  const time = new Date(`${day}T${String(hour).padStart(2, '0')}:00`);
  return (
    <button
      type="button"
      aria-label={`Compose at ${formatHour(time)} on ${formatDay(time)}`}
      onClick={() => onPress(time)}
      style={{ top: hour * HOUR_HEIGHT, height: HOUR_HEIGHT }}
      className="group absolute inset-x-0 grid place-items-center border-t border-border -outline-offset-2 hover:bg-muted/50"
    >
      <Plus aria-hidden className="size-3.5 text-muted opacity-0 group-hover:opacity-100" />
    </button>
  );
}

export function DayNumber({ day, isToday }: { day: string; isToday: boolean }) {
  return (
    <span
      className={cx(
        'grid size-5 shrink-0 place-items-center rounded-full tabular-nums',
        isToday && 'bg-primary font-semibold text-on-primary',
      )}
    >
      {Number(day.slice(-2))}
    </span>
  );
}

/** Shown while the day is looked at. */
export function ComposeOnDay({ day, onPress }: { day: string; onPress: () => void }) {
  return (
    <button
      type="button"
      aria-label={`Compose on ${formatDay(day)}`}
      onClick={onPress}
      className="ml-auto grid size-5 place-items-center rounded-control text-muted opacity-0 group-focus-within:opacity-100 group-hover:opacity-100 hover:bg-muted"
    >
      <Plus aria-hidden className="size-3.5" />
    </button>
  );
}
