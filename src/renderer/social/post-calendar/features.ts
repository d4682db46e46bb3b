/** The entries of the calendar: one for each account that a post goes to. */

import type { SocialPost } from '#common/social.ts';
import { DAY_MS } from '#common/times.ts';
import { dayKey } from '#renderer/app-stores/calendar-days.ts';
import { getSocialPostLinkedApp } from '../compose/linked-app.ts';
import { calendarPostCaption, getSocialPostCover, getSocialPostDisplayDate } from './post-look.ts';

export type SocialCalendarFeature = {
  id: string;
  name: string;
  date: Date;
  post: SocialPost;
  /** Null for a post without accounts. */
  platform: string | null;
  /** On this account it didn't go out, or may not have. */
  isFailed: boolean;
};

const isFailed = (status: string | undefined) => status === 'failed' || status === 'unknown';

/** Earliest first. */
export function buildSocialCalendarFeatures(posts: readonly SocialPost[]): SocialCalendarFeature[] {
  return posts
    .filter(({ status }) => status !== 'cancelled')
    .flatMap((post) => {
      const shared = {
        name: calendarPostCaption(post),
        date: getSocialPostDisplayDate(post),
        post,
      };
      const destinations = post.social_media_platform_posts;
      if (destinations.length === 0) {
        return [{ ...shared, id: post.id, platform: null, isFailed: isFailed(post.status) }];
      }
      return destinations.map(({ platform, status }, index) => ({
        ...shared,
        id: platform ? `${post.id}:${platform}:${index}` : post.id,
        platform: platform || null,
        isFailed: isFailed(status),
      }));
    })
    .sort((one, other) => one.date.getTime() - other.date.getTime());
}

/** A draft that nobody has planned yet. */
export const isAllDay = ({ post }: SocialCalendarFeature): boolean =>
  post.status === 'draft' && !post.scheduled_for;

type Agenda = Record<'today' | 'later' | 'noDate', SocialCalendarFeature[]>;

export function groupAgenda(features: readonly SocialCalendarFeature[], now: Date): Agenda {
  const today = new Date(`${dayKey(now)}T00:00`);
  const tomorrow = new Date(`${dayKey(new Date(today.getTime() + 1.5 * DAY_MS))}T00:00`);
  const timed = features.filter((feature) => !isAllDay(feature));
  return {
    today: timed.filter(({ date }) => date >= today && date < tomorrow),
    later: timed.filter(({ date }) => date >= tomorrow),
    noDate: features.filter(isAllDay),
  };
}

export const socialFeaturesByDay = (features: readonly SocialCalendarFeature[]) =>
  Map.groupBy(features, ({ date }) => dayKey(date));

const COVER_EVENT_MINUTES = 75;
const TEXT_EVENT_MINUTES = 45;

type LaidOutEvent = {
  feature: SocialCalendarFeature;
  /** After midnight. */
  startMin: number;
  endMin: number;
  /** The lane, of `cols` lanes beside each other. */
  col: number;
  cols: number;
};

/** Events that touch in time stand beside each other. */
export function layoutDayEvents(features: readonly SocialCalendarFeature[]): LaidOutEvent[] {
  const events = features
    .map((feature) => {
      const startMin = feature.date.getHours() * 60 + feature.date.getMinutes();
      const minutes = getSocialPostCover(feature.post) ? COVER_EVENT_MINUTES : TEXT_EVENT_MINUTES;
      return { feature, startMin, endMin: startMin + minutes, col: 0, cols: 1 };
    })
    .sort((one, other) => one.startMin - other.startMin || one.endMin - other.endMin);
  const clusters: LaidOutEvent[][] = [];
  let clusterEnd = Number.NEGATIVE_INFINITY;
  for (const event of events) {
    if (event.startMin < clusterEnd) clusters.at(-1)?.push(event);
    else clusters.push([event]);
    clusterEnd = Math.max(event.startMin < clusterEnd ? clusterEnd : 0, event.endMin);
  }
  for (const cluster of clusters) {
    const laneEnds: number[] = [];
    for (const event of cluster) {
      const free = laneEnds.findIndex((end) => end <= event.startMin);
      event.col = free < 0 ? laneEnds.length : free;
      laneEnds[event.col] = event.endMin;
    }
    for (const event of cluster) event.cols = laneEnds.length;
  }
  return events;
}

const PLATFORM_TONE: Readonly<Record<string, string>> = {
  twitter: 'var(--color-series-1)',
  linkedin: 'var(--color-series-6)',
  instagram: 'var(--color-series-5)',
  tiktok: 'var(--color-series-3)',
  pinterest: 'var(--color-series-4)',
  reddit: 'var(--color-series-2)',
};

const FAILURE_TONE = '#ef4444';
const FALLBACK_TONE = 'var(--color-strong)';

export const toneFor = (feature: SocialCalendarFeature): string =>
  feature.isFailed ? FAILURE_TONE : (PLATFORM_TONE[feature.platform ?? ''] ?? FALLBACK_TONE);

/** As the post remembers it. */
export const appOf = ({ post }: SocialCalendarFeature) => getSocialPostLinkedApp(post, []);
