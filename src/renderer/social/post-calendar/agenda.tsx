/** What is due today, later, and some time. */

import { ChevronDown, Plus } from 'lucide-react';
import { useState } from 'react';
import type { SocialPost } from '#common/social.ts';
import { socialPlatformName } from '#common/social-platforms.ts';
import { DAY_MS } from '#common/times.ts';
import { dayKey } from '#renderer/app-stores/calendar-days.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { formatDay, formatTime } from '#renderer/ui/formatters.ts';
import { Shortcut } from '#renderer/ui/overlays/menu.tsx';
import { LoadFailure } from '#renderer/ui/query-view.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import type { SocialAgenda } from '../api/posts.ts';
import { Picture } from '../picture.tsx';
import { PlatformBadge } from './event-chip.tsx';
import { appOf, groupAgenda, isAllDay, type SocialCalendarFeature } from './features.ts';
import { getSocialPostCover } from './post-look.ts';

type SocialCalendarAgendaProps = {
  features: readonly SocialCalendarFeature[];
  agenda: Pick<SocialAgenda, 'planned' | 'drafts'>;
  now: Date;
  onSelectPost: (post: SocialPost) => void;
  onCompose: () => void;
};

export function SocialCalendarAgenda({
  features,
  agenda: { planned, drafts },
  now,
  onSelectPost,
  onCompose,
}: SocialCalendarAgendaProps) {
  const { today, later, noDate } = groupAgenda(features, now);
  const groups = [
    { title: 'Today', items: today },
    { title: 'Later', items: later },
    { title: 'No date', items: noDate },
  ].filter(({ items }) => items.length > 0);
  return (
    <aside
      aria-label="Agenda"
      className="hidden w-72 shrink-0 flex-col gap-2 border-r border-border p-3 lg:flex"
    >
      <Button size="sm" className="w-full" onClick={onCompose}>
        <Plus aria-hidden />
        New post
        <Shortcut className="ml-auto">N</Shortcut>
      </Button>
      <div className="-mx-1 min-h-0 flex-1 overflow-y-auto px-1">
        <LoadFailure query={planned} what="what is planned" />
        <LoadFailure query={drafts} what="the drafts" />
        {groups.length === 0 && planned.data && drafts.data && (
          <p className="py-6 text-center text-label text-muted">No upcoming posts.</p>
        )}
        {groups.map(({ title, items }) => (
          <AgendaGroup key={title} title={title} items={items} now={now} onSelect={onSelectPost} />
        ))}
      </div>
    </aside>
  );
}

type AgendaGroupProps = {
  title: string;
  items: readonly SocialCalendarFeature[];
  now: Date;
  onSelect: (post: SocialPost) => void;
};

/** An agency plans hundreds. */
const ROWS_AT_ONCE = 30;

function AgendaGroup({ title, items, now, onSelect }: AgendaGroupProps) {
  const [isOpen, setIsOpen] = useState(true);
  const [length, setLength] = useState(ROWS_AT_ONCE);
  return (
    <section className="py-1">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
        className="flex h-7 w-full items-center gap-1.5 text-label text-muted"
      >
        <ChevronDown
          aria-hidden
          className={cx('size-3.5 transition-transform', !isOpen && '-rotate-90')}
        />
        {title}
        <span className="ml-auto tabular-nums">{items.length}</span>
      </button>
      {isOpen &&
        items
          .slice(0, length)
          .map((feature) => (
            <AgendaRow
              key={feature.id}
              feature={feature}
              now={now}
              onSelect={() => onSelect(feature.post)}
            />
          ))}
      {isOpen && items.length > length && (
        <Button
          size="sm"
          variant="ghost"
          className="w-full"
          onClick={() => setLength(length + ROWS_AT_ONCE)}
        >
          Show more
        </Button>
      )}
    </section>
  );
}

type AgendaRowProps = { feature: SocialCalendarFeature; now: Date; onSelect: () => void };

function AgendaRow({ feature, now, onSelect }: AgendaRowProps) {
  const cover = getSocialPostCover(feature.post);
  const app = appOf(feature);
  const when = agendaWhen(feature, now);
  return (
    <button
      type="button"
      onClick={onSelect}
      className="flex w-full items-center gap-2.5 rounded-control px-1 py-1.5 text-left transition-colors [contain-intrinsic-height:3rem] [content-visibility:auto] hover:bg-muted"
    >
      <span className="relative size-9 shrink-0 rounded-control bg-muted">
        {cover && <Picture {...cover} className="size-full rounded-control" />}
        <PlatformBadge platform={feature.platform} className="-right-1 -bottom-1" />
      </span>
      <span className="grid min-w-0 flex-1">
        <span title={feature.name} className="truncate text-label">
          {feature.name}
        </span>
        <span className="flex min-w-0 items-center gap-1 text-caption whitespace-nowrap text-muted">
          {feature.platform && socialPlatformName(feature.platform)}
          {feature.platform && app?.name && ' · '}
          {app?.iconUrl && (
            <img src={app.iconUrl} alt="" className="size-3.5 shrink-0 rounded-[3px]" />
          )}
          {app?.name && (
            <span title={app.name} className="truncate">
              {app.name}
            </span>
          )}
        </span>
      </span>
      {when && (
        <Badge variant={feature.isFailed ? 'destructive' : 'muted'} size="sm">
          {when}
        </Badge>
      )}
    </button>
  );
}

/** Null for a post without a time. */
function agendaWhen(feature: SocialCalendarFeature, now: Date): string | null {
  if (isAllDay(feature)) return null;
  const day = dayKey(feature.date);
  if (day === dayKey(now)) return formatTime(feature.date);
  if (day === dayKey(new Date(now.getTime() + DAY_MS))) return 'Tomorrow';
  return formatDay(feature.date);
}
