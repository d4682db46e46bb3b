/** Where the changes of a competitor stand in its lane of the timeline, and what they are called there. */

import { DAY_MS } from '#common/times.ts';
import { formatMonthName } from '#renderer/ui/formatters.ts';
import type { StatusTone } from '#renderer/ui/states.tsx';
import { TIMELINE_DAYS } from '../timeline-events.ts';
import type { CompetitorTimelineEvent } from './watch-list.ts';

const PIXELS_A_DAY = 8;

/** The newest changes need room behind them. */
const DAYS_AHEAD = 12;

/** What lies further outside isn't drawn. */
const MARGIN = 120;

/** So much room a badge takes, about. */
const BADGE_WIDTH = 84;
const LEVELS = 2;

export const TIMELINE_WIDTH = (TIMELINE_DAYS + DAYS_AHEAD) * PIXELS_A_DAY;

export const offsetOf = (time: string | number | Date, now: number): number =>
  ((new Date(time).getTime() - now) / DAY_MS + TIMELINE_DAYS) * PIXELS_A_DAY;

type Labelled = Pick<CompetitorTimelineEvent, 'kind' | 'field' | 'title'>;

const LABELS: Readonly<Record<string, (event: Labelled) => string>> = {
  version_release: ({ title }) => title ?? '',
  metadata_update: ({ field }) => field || 'Meta',
  promotional_content: () => 'Promo',
  rating_change: () => 'Rating',
  price_change: () => 'Price',
  apple_ads: () => 'Apple Ads',
};

export const eventBadgeLabel = (event: Labelled): string =>
  LABELS[event.kind]?.(event) ?? (event.title ?? '').slice(0, 12);

const TONES: Readonly<Record<string, StatusTone>> = {
  version_release: 'muted',
  metadata_update: 'info',
  promotional_content: 'warning',
  price_change: 'warning',
};

export const eventTone = ({ kind }: Pick<CompetitorTimelineEvent, 'kind'>): StatusTone =>
  TONES[kind] ?? 'success';

type PlacedEvent<Event> = { event: Event; x: number; level: number };

/** Those that would cover each other stand on different levels. */
export function placeEvents<Event extends Pick<CompetitorTimelineEvent, 'occurred_at'>>(
  events: readonly Event[],
  now: number,
): PlacedEvent<Event>[] {
  const ends = new Array<number>(LEVELS).fill(Number.NEGATIVE_INFINITY);
  return events
    .map((event) => ({ event, x: offsetOf(event.occurred_at, now) }))
    .filter(({ x }) => x >= -MARGIN && x <= TIMELINE_WIDTH + MARGIN)
    .sort((one, other) => one.x - other.x)
    .map(({ event, x }) => {
      const free = ends.findIndex((end) => end <= x);
      const level = free < 0 ? ends.indexOf(Math.min(...ends)) : free;
      ends[level] = x + BADGE_WIDTH;
      return { event, x, level };
    });
}

type MonthMark = { label: string; x: number };

/** The first day of each month in sight. */
export function monthMarks(now: number): MonthMark[] {
  const marks: MonthMark[] = [];
  const month = new Date(now);
  month.setDate(1);
  month.setHours(0, 0, 0, 0);
  for (let x = offsetOf(month, now); x >= 0; x = offsetOf(month, now)) {
    marks.unshift({ label: formatMonthName(month), x });
    month.setMonth(month.getMonth() - 1);
  }
  return marks;
}
