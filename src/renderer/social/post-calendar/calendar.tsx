/** The owner's posts in time: by week with its hours, or by month, beside what is due next. */

import { ChevronLeft, ChevronRight } from 'lucide-react';
import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import { addDays } from '#common/days.ts';
import type { SocialPost } from '#common/social.ts';
import { DAY_MS, MINUTE_MS } from '#common/times.ts';
import { dayKey, monthDays, monthFrom, weekOf } from '#renderer/app-stores/calendar-days.ts';
import { Button, SegmentedControl } from '#renderer/ui/controls.tsx';
import { formatMonth } from '#renderer/ui/formatters.ts';
import { LoadingState } from '#renderer/ui/states.tsx';
import type { SocialAgenda } from '../api/posts.ts';
import { SocialCalendarAgenda } from './agenda.tsx';
import { buildSocialCalendarFeatures, socialFeaturesByDay } from './features.ts';
import { MonthGrid } from './month-grid.tsx';
import { WeekGrid } from './week-grid.tsx';

type CalendarView = 'week' | 'month';

type SocialPostCalendarProps = {
  /** Of the range on show. */
  posts: readonly SocialPost[];
  /** For the list of what is due, whatever the range. */
  agenda: SocialAgenda;
  isLoading: boolean;
  onSelectPost: (post: SocialPost) => void;
  onComposeForDay: (day: string) => void;
  onComposeAt: (time: Date) => void;
  /** Told the first day of the week or month on show. */
  onMonthChange: (anchor: string) => void;
};

/** The Monday of the day's week, or the first day of its month. */
const startOf = (view: CalendarView, day: string): string =>
  view === 'week' ? (weekOf(day)[0] ?? day) : monthFrom(day);

export const firstAnchor = (): string => startOf('week', dayKey(new Date()));

export function SocialPostCalendar({
  posts,
  agenda,
  isLoading,
  onSelectPost,
  onComposeForDay,
  onComposeAt,
  onMonthChange,
}: SocialPostCalendarProps) {
  const [view, setView] = useState<CalendarView>('week');
  const [cursor, setCursor] = useState(firstAnchor);
  const now = useNow();
  const today = dayKey(now);
  const composeToday = () => onComposeForDay(today);
  useComposeKey(composeToday);

  const show = (next: CalendarView, day: string) => {
    const anchor = startOf(next, day);
    setView(next);
    setCursor(anchor);
    onMonthChange(anchor);
  };
  const move = (step: -1 | 1) =>
    show(view, view === 'week' ? addDays(cursor, 7 * step) : monthFrom(cursor, step));

  const features = useMemo(() => buildSocialCalendarFeatures(posts), [posts]);
  const due = useMemo(() => buildSocialCalendarFeatures(agenda.posts), [agenda.posts]);
  const byDay = useMemo(() => socialFeaturesByDay(features), [features]);
  if (isLoading) return <LoadingState label="Loading calendar…" />;
  const grid = {
    days: view === 'week' ? weekOf(cursor) : monthDays(cursor),
    now,
    featuresOf: (day: string) => byDay.get(day) ?? [],
    onSelectPost,
    onScheduleDay: onComposeForDay,
  };
  return (
    <div className="flex min-h-0 flex-1">
      <SocialCalendarAgenda
        features={due}
        agenda={agenda}
        now={now}
        onSelectPost={onSelectPost}
        onCompose={composeToday}
      />
      <div className="flex min-w-0 flex-1 flex-col">
        <div className="flex h-11 shrink-0 items-center gap-2 border-b border-border px-3">
          <p className="mr-auto flex gap-1.5 truncate text-muted">
            <span>Calendar</span>/<span className="text-foreground">{formatMonth(cursor)}</span>
            {view === 'week' && (
              <>
                /<span>W{isoWeek(cursor)}</span>
              </>
            )}
          </p>
          <Button size="icon-sm" variant="ghost" aria-label="Previous" onClick={() => move(-1)}>
            <ChevronLeft aria-hidden />
          </Button>
          <Button size="icon-sm" variant="ghost" aria-label="Next" onClick={() => move(1)}>
            <ChevronRight aria-hidden />
          </Button>
          <Button size="sm" variant="outline" onClick={() => show(view, today)}>
            Today
          </Button>
          <SegmentedControl
            aria-label="Calendar view"
            value={view}
            onValueChange={(next) => show(next, cursor)}
            options={[
              { value: 'week', label: 'Week' },
              { value: 'month', label: 'Month' },
            ]}
          />
        </div>
        {view === 'week' ? (
          <WeekGrid {...grid} onScheduleAt={onComposeAt} />
        ) : (
          <MonthGrid {...grid} cursor={cursor} onOpenWeek={(day) => show('week', day)} />
        )}
      </div>
    </div>
  );
}

/** The number of the week that begins on this Monday: the first one holds the year's first Thursday. */
function isoWeek(monday: string): number {
  const thursday = addDays(monday, 3);
  const days = (Date.parse(thursday) - Date.parse(`${thursday.slice(0, 4)}-01-01`)) / DAY_MS;
  return Math.floor(days / 7) + 1;
}

function useNow(): Date {
  const [now, setNow] = useState(() => new Date());
  useEffect(() => {
    const timer = setInterval(() => setNow(new Date()), MINUTE_MS);
    return () => clearInterval(timer);
  }, []);
  return now;
}

const TYPED_INTO = 'input, textarea, select, [contenteditable]';
const OPEN_DIALOG = '[role="dialog"], [role="alertdialog"]';

/** N begins a new post, unless it is a letter or belongs to a dialog. */
function useComposeKey(onCompose: () => void): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    const isOther = event.metaKey || event.ctrlKey || event.altKey;
    if (event.key.toLowerCase() !== 'n' || isOther) return;
    if (document.activeElement?.closest(TYPED_INTO) || document.querySelector(OPEN_DIALOG)) return;
    event.preventDefault();
    onCompose();
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => press(event);
    window.addEventListener('keydown', listener);
    return () => window.removeEventListener('keydown', listener);
  }, []);
}
