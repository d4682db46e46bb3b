/** Everything that has a day on the release calendar. */

import { formatDateLong } from '#renderer/ui/formatters.ts';
import {
  type AppTimelineEvent,
  type AppVersion,
  DRAFT_COLOR,
  RELEASED_COLOR,
  SCHEDULED_COLOR,
  type VersionStatus,
  versionStatusKey,
} from '../app-versions-store.ts';
import { dayKey, timeOf } from '../calendar-days.ts';

/** What the store says of its newest release, whether or not the timeline knows of it. */
export type StoreLastRelease = { occurredAt: string; version: string | null };

export type CalendarFeature = {
  id: string;
  name: string;
  date: Date;
  color: string;
  kind: 'past' | VersionStatus;
  event?: AppTimelineEvent;
  version?: AppVersion;
  isStoreListingHint?: true;
};

export const STATUS_STYLES: Record<VersionStatus, { color: string; label: string }> = {
  draft: { color: DRAFT_COLOR, label: 'Draft' },
  scheduled: { color: SCHEDULED_COLOR, label: 'Scheduled' },
  released: { color: RELEASED_COLOR, label: 'Released' },
};

const STORE_COLOR = 'var(--color-series-4)';

const EVENT_COLORS: Readonly<Record<string, string>> = {
  version_release: STORE_COLOR,
  metadata_update: 'var(--color-series-6)',
  description_rewrite: 'var(--color-series-6)',
  price_change: 'var(--color-series-5)',
  rating_change: 'var(--color-series-2)',
  promotional_content: 'var(--color-series-1)',
};
const OTHER_EVENT_COLOR = '#64748b';

const eventColor = (kind: string) => EVENT_COLORS[kind] ?? OTHER_EVENT_COLOR;

/** Beside the versions of the store, which read the same. */
export const formatAppVersionLabel = ({ version_number }: AppVersion): string =>
  `Metadata version ${version_number}`;

export const formatAppVersionDisplayName = ({ version_number }: AppVersion): string =>
  `v${version_number}`;

const versionDate = (version: AppVersion): string | null =>
  version.target_date ?? version.released_at ?? version.created_at;

export function versionDateLabel(version: AppVersion): string {
  const date = versionDate(version);
  return date ? formatDateLong(date) : '';
}

const hasVersionReleaseOnDay = (events: readonly AppTimelineEvent[], day: string) =>
  events.some(
    ({ kind, occurred_at }) => kind === 'version_release' && dayKey(timeOf(occurred_at)) === day,
  );

/** Newest first. */
export function buildCalendarFeatures(
  events: readonly AppTimelineEvent[],
  versions: readonly AppVersion[],
  { storeLastRelease }: { storeLastRelease?: StoreLastRelease | null } = {},
): CalendarFeature[] {
  const features: CalendarFeature[] = events.map((event) => ({
    id: `event-${event.id}`,
    name: event.kind === 'version_release' ? `v${event.title ?? ''}` : (event.title ?? event.kind),
    date: timeOf(event.occurred_at),
    color: eventColor(event.kind),
    kind: 'past',
    event,
  }));
  for (const version of versions) {
    const date = versionDate(version);
    if (!date) continue;
    const kind = versionStatusKey(version);
    const name = formatAppVersionDisplayName(version);
    const { color } = STATUS_STYLES[kind];
    features.push({ id: `version-${version.id}`, name, date: timeOf(date), color, kind, version });
  }
  if (storeLastRelease?.occurredAt) {
    const date = timeOf(storeLastRelease.occurredAt);
    const version = storeLastRelease.version?.trim();
    if (!hasVersionReleaseOnDay(events, dayKey(date))) {
      features.push({
        id: 'store-listing-last-release',
        name: version ? `v${version} · Current store version` : 'Current store version',
        date,
        color: eventColor('version_release'),
        kind: 'past',
        isStoreListingHint: true,
      });
    }
  }
  return features
    .filter(({ date }) => !Number.isNaN(date.getTime()))
    .sort((a, b) => Number(b.date) - Number(a.date));
}

export const featuresByDay = (features: readonly CalendarFeature[]) =>
  Map.groupBy(features, ({ date }) => dayKey(date));
