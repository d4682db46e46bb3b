/** A lane for each competitor, with a badge for each change of its store page. */

import { Trash2 } from 'lucide-react';
import { type CSSProperties, useState } from 'react';
import { counted } from '#common/counted.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { formatDateLong } from '#renderer/ui/formatters.ts';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import { Badge, Status, type StatusTone } from '#renderer/ui/states.tsx';
import { AppPicture } from '../local-keyword-tracker/marks.tsx';
import { eventBadgeLabel, eventTone, monthMarks, placeEvents, TIMELINE_WIDTH } from './timeline.ts';
import type { Competitor, CompetitorTimelineEvent } from './watch-list.ts';

/** Row and lane line up. */
const ROW = 'h-14 border-t border-border';

const BADGE_LOOK: Record<StatusTone, string> = {
  success: 'border-success/40 text-success',
  warning: 'border-warning/40 text-warning',
  info: 'border-info/40 text-info',
  destructive: 'border-destructive/40 text-destructive',
  muted: 'border-strong text-muted',
};

type CompetitorTimelinePanelProps = {
  competitors: readonly Competitor[];
  /** By the competitor's row id; none while they aren't read. */
  events: ReadonlyMap<string, readonly CompetitorTimelineEvent[]> | undefined;
  onRemoveCompetitor: (competitorId: string) => void;
  isRemovingCompetitor: boolean;
};

export function CompetitorTimelinePanel({
  competitors,
  events,
  onRemoveCompetitor,
  isRemovingCompetitor,
}: CompetitorTimelinePanelProps) {
  const [now] = useState(Date.now);
  const [selected, setSelected] = useState<CompetitorTimelineEvent | null>(null);
  return (
    <DashboardPanel title="Store changes">
      <div className="flex">
        <div className="w-56 shrink-0 border-r border-border">
          <div className="h-8" />
          {competitors.map((competitor) => (
            <CompetitorRow
              key={competitor.id}
              competitor={competitor}
              eventCount={events && (events.get(competitor.id)?.length ?? 0)}
              isRemoving={isRemovingCompetitor}
              onRemove={() => onRemoveCompetitor(competitor.id)}
            />
          ))}
        </div>
        <section
          aria-label="Timeline"
          // The newest changes are in sight at first.
          ref={(element) => element?.scrollTo({ left: element.scrollWidth })}
          className="min-w-0 flex-1 overflow-x-auto"
        >
          <div className="relative" style={{ minWidth: TIMELINE_WIDTH }}>
            <div className="h-8" />
            {monthMarks(now).map(({ label, x }) => (
              <span
                key={x}
                className="absolute inset-y-0 border-l border-border py-2 pl-1.5 text-caption text-faint"
                style={{ left: x }}
              >
                {label}
              </span>
            ))}
            {competitors.map(({ id }) => (
              <div key={id} className={cx('relative', ROW)}>
                {placeEvents(events?.get(id) ?? [], now).map(({ event, x, level }) => (
                  <EventBadge
                    key={event.id}
                    event={event}
                    isSelected={event === selected}
                    onSelect={() => setSelected(event === selected ? null : event)}
                    style={{ left: x, top: 6 + level * 23 }}
                  />
                ))}
              </div>
            ))}
          </div>
        </section>
      </div>
      {selected && <EventDetail event={selected} />}
    </DashboardPanel>
  );
}

type CompetitorRowProps = {
  competitor: Competitor;
  eventCount: number | undefined;
  isRemoving: boolean;
  onRemove: () => void;
};

function CompetitorRow({ competitor, eventCount, isRemoving, onRemove }: CompetitorRowProps) {
  const { name, competitor_icon_url: icon, lastError, isScanned } = competitor;
  const withoutEvents = isScanned ? 'No changes yet' : 'Awaiting scan';
  const changes = eventCount ? counted(eventCount, 'event') : withoutEvents;
  return (
    <div className={cx('flex items-center gap-2.5 px-4', ROW)}>
      {icon ? (
        <AppPicture src={icon} className="size-8" />
      ) : (
        <span
          aria-hidden
          className="grid size-8 shrink-0 place-items-center rounded-[4px] bg-muted text-muted"
        >
          {name.charAt(0).toUpperCase()}
        </span>
      )}
      <span className="grid min-w-0 flex-1">
        <span className="truncate font-medium" title={name}>
          {name}
        </span>
        {eventCount === 0 && lastError ? (
          <span className="truncate text-label text-warning" title={lastError}>
            Scan failed
          </span>
        ) : (
          <span className="text-label text-muted">{eventCount === undefined ? '—' : changes}</span>
        )}
      </span>
      <Button
        variant="ghost"
        size="icon-xs"
        aria-label={`Remove ${name}`}
        disabled={isRemoving}
        onClick={onRemove}
      >
        <Trash2 aria-hidden />
      </Button>
    </div>
  );
}

type EventBadgeProps = {
  event: CompetitorTimelineEvent;
  isSelected: boolean;
  onSelect: () => void;
  style: CSSProperties;
};

function EventBadge({ event, isSelected, onSelect, style }: EventBadgeProps) {
  return (
    <button
      type="button"
      aria-pressed={isSelected}
      title={`${formatDateLong(event.occurred_at)}: ${event.summary ?? event.title}`}
      onClick={onSelect}
      style={style}
      className={cx(
        'absolute h-5 rounded-[4px] border bg-card px-1.5 font-mono text-caption whitespace-nowrap hover:bg-raised',
        BADGE_LOOK[eventTone(event)],
        isSelected && 'bg-muted',
      )}
    >
      {eventBadgeLabel(event)}
    </button>
  );
}

function EventDetail({ event }: { event: CompetitorTimelineEvent }) {
  const { title, summary, body, before_value: before, after_value: after } = event;
  const isRelease = event.kind === 'version_release';
  return (
    <section aria-label="Change" className="grid gap-1.5 border-t border-border p-4">
      <header className="flex items-center gap-3">
        <h4 className="font-semibold">{isRelease ? `Version ${title}` : title}</h4>
        <Status tone={eventTone(event)}>{formatDateLong(event.occurred_at)}</Status>
        <Badge variant="outline" size="sm">
          {event.country.toUpperCase()}
        </Badge>
      </header>
      {isRelease || !before ? (
        <p className="max-w-prose whitespace-pre-line text-muted">{body ?? summary}</p>
      ) : (
        <dl className="grid max-w-prose gap-1">
          <div className="flex gap-3">
            <dt className="w-12 shrink-0 text-muted">Before</dt>
            <dd className="whitespace-pre-line text-muted">{before}</dd>
          </div>
          <div className="flex gap-3">
            <dt className="w-12 shrink-0 text-muted">After</dt>
            <dd className="whitespace-pre-line">{after}</dd>
          </div>
        </dl>
      )}
    </section>
  );
}
