/** An app's planned and past releases on the days on which they fall, in a week or a month. */

import { ChevronLeft, ChevronRight } from 'lucide-react';
import { useState } from 'react';
import { addDays } from '#common/days.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { useKeptChoice } from '#renderer/data/kept-choice.ts';
import { Button, SegmentedControl } from '#renderer/ui/controls.tsx';
import { formatMonthLong, formatWeekday } from '#renderer/ui/formatters.ts';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import type { AppTimelineEvent, AppVersion } from '../app-versions-store.ts';
import { dayKey, monthDays, monthFrom, weekOf } from '../calendar-days.ts';
import { type CalendarView, DayCell } from './day-cell.tsx';
import {
  buildCalendarFeatures,
  type CalendarFeature,
  featuresByDay,
  type StoreLastRelease,
} from './entries.ts';
import { EventBlock } from './event-block.tsx';
import { ReleaseEventDialog } from './event-dialog.tsx';
import { MiniMonth } from './mini-month.tsx';
import { ReleaseVersionsSidebar } from './versions-sidebar.tsx';

const VIEWS = [
  { value: 'week', label: 'Week' },
  { value: 'month', label: 'Month' },
] as const;

type ReleaseCalendarProps = {
  platform: StorePlatform;
  events: readonly AppTimelineEvent[];
  versions: readonly AppVersion[];
  onOpenVersion: (version: AppVersion) => void;
  loading: boolean;
  scanning: boolean;
  storeLastRelease: StoreLastRelease | null;
};

export function ReleaseCalendar({
  platform,
  events,
  versions,
  onOpenVersion,
  loading,
  scanning,
  storeLastRelease,
}: ReleaseCalendarProps) {
  const today = dayKey(new Date());
  const [view, setView] = useKeptChoice<CalendarView>('releases view', 'month');
  /** The shown week and month are those of this day. */
  const [shownDay, setShownDay] = useState(today);
  const [selectedDay, setSelectedDay] = useState<string | null>(null);
  const [opened, setOpened] = useState<CalendarFeature | null>(null);

  const byDay = featuresByDay(buildCalendarFeatures(events, versions, { storeLastRelease }));
  const week = weekOf(shownDay);
  const isInPeriod = (day: string) => view === 'week' || day.slice(0, 7) === shownDay.slice(0, 7);
  const move = (by: number) =>
    setShownDay(view === 'week' ? addDays(shownDay, 7 * by) : monthFrom(shownDay, by));
  const ofSelected = selectedDay ? (byDay.get(selectedDay) ?? []) : [];
  return (
    <Panel tone="default" padding="none" className="flex overflow-hidden">
      <div className="min-w-0 flex-1">
        <header className="flex h-11 items-center gap-1 border-b border-border px-3">
          <Button
            variant="ghost"
            size="icon-sm"
            aria-label={`Previous ${view}`}
            onClick={() => move(-1)}
          >
            <ChevronLeft aria-hidden />
          </Button>
          <Button
            variant="ghost"
            size="icon-sm"
            aria-label={`Next ${view}`}
            onClick={() => move(1)}
          >
            <ChevronRight aria-hidden />
          </Button>
          <h3 className="px-1 font-semibold">{formatMonthLong(shownDay)}</h3>
          {(loading || scanning) && (
            <span role="status" className="flex items-center gap-1.5 text-label text-muted">
              <Spinner />
              {scanning ? 'Reading the store history…' : 'Loading…'}
            </span>
          )}
          <span className="ml-auto flex items-center gap-2">
            <Button variant="outline" size="sm" onClick={() => setShownDay(today)}>
              Today
            </Button>
            <SegmentedControl
              aria-label="View"
              options={VIEWS}
              value={view}
              onValueChange={setView}
            />
          </span>
        </header>
        <div className="grid grid-cols-7 border-b border-border text-caption text-muted">
          {week.map((day) => (
            <span key={day} className="px-2.5 py-1.5">
              {formatWeekday(day)}
            </span>
          ))}
        </div>
        <div className="-mr-px -mb-px grid grid-cols-7">
          {(view === 'week' ? week : monthDays(shownDay)).map((day) => (
            <DayCell
              key={day}
              {...{ day, view }}
              features={byDay.get(day) ?? []}
              isInPeriod={isInPeriod(day)}
              isToday={day === today}
              isSelected={day === selectedDay}
              onSelect={() => setSelectedDay(day)}
              onOpen={setOpened}
            />
          ))}
        </div>
      </div>
      <aside className="flex w-52 shrink-0 flex-col gap-5 border-l border-border p-4">
        <MiniMonth
          month={shownDay}
          weekStart={week[0] ?? shownDay}
          weekEnd={week[6] ?? shownDay}
          onSelectDay={setShownDay}
        />
        {ofSelected.length > 0 && (
          <section aria-label="Selected day" className="grid gap-1">
            {ofSelected.map((feature) => (
              <EventBlock key={feature.id} feature={feature} onClick={() => setOpened(feature)} />
            ))}
          </section>
        )}
        <ReleaseVersionsSidebar versions={versions} onOpenVersion={onOpenVersion} />
      </aside>
      <ReleaseEventDialog
        platform={platform}
        feature={opened}
        open={opened !== null}
        onOpenChange={(isOpen) => !isOpen && setOpened(null)}
        onOpenVersion={(version) => {
          setOpened(null);
          onOpenVersion(version);
        }}
      />
    </Panel>
  );
}
