/** One user from the first sight on: where they came from, and all that they did. */

import type { ReactNode } from 'react';
import {
  type AnalyticsUser,
  CLICK_IDS,
  type UserDetail,
  type UserEvent,
} from '#common/analytics.ts';
import { capitalized } from '#common/capitalized.ts';
import { counted } from '#common/counted.ts';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { formatDate, formatNumber, formatUsd } from '#renderer/ui/formatters.ts';
import { Properties } from '#renderer/ui/layout/bar.tsx';
import {
  Sheet,
  SheetContent,
  SheetDescription,
  SheetHeader,
  SheetTitle,
} from '#renderer/ui/overlays/sheet.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge, type BadgeVariant, LoadingState, Status } from '#renderer/ui/states.tsx';
import { useAnalyticsUser } from '../data/views.ts';
import { countryText } from '../figures.ts';
import { stepLabel } from '../funnel-shapes.ts';
import { channelLabel, rowLabel } from '../labels.ts';
import { ActivityStrip } from '../live-users/activity-strip.tsx';
import { UserAvatar } from '../live-users/user-avatar.tsx';
import {
  deviceText,
  nameOf,
  placeOf,
  platformName,
  saleKindLabel,
  seedOf,
  statusOf,
} from './user-texts.ts';

type UserSheetProps = {
  appId: string;
  /** Null while none is open. */
  row: AnalyticsUser | null;
  onClose: () => void;
};

export function UserSheet({ appId, row, onClose }: UserSheetProps) {
  return (
    <Sheet open={row !== null} onOpenChange={(open) => !open && onClose()}>
      {row && (
        <SheetContent className="w-full overflow-y-auto sm:max-w-xl">
          <UserHeader row={row} />
          <Timeline appId={appId} installId={row.installId} />
        </SheetContent>
      )}
    </Sheet>
  );
}

function UserHeader({ row }: { row: AnalyticsUser }) {
  const { sessions, revenueUsd, country, appUserId, alias, installId, activity7d } = row;
  const status = statusOf(row.status);
  return (
    <SheetHeader>
      <SheetTitle className="flex items-center gap-2.5">
        <UserAvatar seed={seedOf(row)} size={32} />
        {nameOf(row)}
        <Status tone={status.tone}>{status.text}</Status>
      </SheetTitle>
      <SheetDescription asChild>
        <div className="grid gap-1">
          <p className="flex flex-wrap items-center gap-x-1.5">
            {counted(sessions, 'session')} · {formatUsd(revenueUsd)} proceeds ·
            {country && <CountryFlag code={country} />}
            {placeOf(row).primary}
            {appUserId && alias && ` · user ${appUserId}`}
          </p>
          {activity7d && (
            <p className="flex items-center gap-2">
              Last 7 days <ActivityStrip values={activity7d} />
            </p>
          )}
          <p className="font-mono text-label">install {installId}</p>
        </div>
      </SheetDescription>
    </SheetHeader>
  );
}

function Timeline({ appId, installId }: { appId: string; installId: string }) {
  const query = useAnalyticsUser(appId, installId);
  return (
    <QueryView
      query={query}
      dense
      loading={<LoadingState label="Loading timeline…" />}
      className="m-5"
    >
      {(detail) => <UserTimeline detail={detail} />}
    </QueryView>
  );
}

type Pair = readonly [label: string, value: string];

function attributionPairs({ user, attribution }: UserDetail): Pair[] {
  const { source, campaign, city, region, country, platform, deviceModel } = user;
  const device = deviceModel ? deviceText(user) : null;
  return [
    ['Source', rowLabel('source', source).text],
    ['Campaign', campaign || '—'],
    ['Location', [city, region, countryText(country)].filter(Boolean).join(', ')],
    ['Device', [platformName(platform), device].filter(Boolean).join(' · ') || '—'],
    ['First seen', formatDate(user.firstSeenAt)],
    ['Last seen', formatDate(user.lastSeenAt)],
    ...Object.entries(attribution)
      .filter(([name]) => name !== 'source' && name !== 'campaign')
      .map(([name, value]): Pair => [capitalized(name.replaceAll('_', ' ')), value]),
  ];
}

function linkPairs({ link, click }: UserDetail): Pair[] {
  const pairs: (readonly [string, string | null | undefined])[] = [
    ['Link', link?.name || link?.slug],
    ['Slug', link?.slug],
    ['Channel', channelLabel(link?.channel) ?? link?.channel],
    ['External id', link?.externalId],
    ['Clicked', click && formatDate(click.at)],
    ['Click id', click?.clickId],
    ...CLICK_IDS.map((name) => [name, click?.[name]] as const),
  ];
  return pairs.filter((pair): pair is Pair => Boolean(pair[1]));
}

function UserTimeline({ detail }: { detail: UserDetail }) {
  const { link, click, events } = detail;
  return (
    <div className="grid gap-6 p-5">
      <Part title="Attribution">
        <Properties values={attributionPairs(detail)} />
      </Part>
      {(link || click) && (
        <Part title="Smart link and click">
          <Properties values={linkPairs(detail)} />
        </Part>
      )}
      <Part title={`Events (${formatNumber(events.length)})`}>
        {events.length === 0 && <p className="text-muted">No events yet.</p>}
        <ol className="grid text-label">
          {events.map((event, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the same may happen twice at once
            <EventLine key={`${event.at} ${place}`} event={event} />
          ))}
        </ol>
      </Part>
    </div>
  );
}

const Part = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="grid gap-2">
    <h3 className="font-semibold">{title}</h3>
    {children}
  </section>
);

const EVENT_TONES: Readonly<Record<string, BadgeVariant>> = { sale: 'success', install: 'info' };

function EventLine({ event }: { event: UserEvent }) {
  const { at, type, kind, name, valueUsd } = event;
  return (
    <li className="flex items-center gap-3 border-b border-border py-1.5 last:border-b-0">
      <time className="w-28 shrink-0 text-muted tabular-nums">{formatDate(at)}</time>
      <span className="flex min-w-0 flex-1 items-center gap-2">
        <Badge size="sm" variant={EVENT_TONES[type] ?? 'muted'}>
          {type}
        </Badge>
        <span className="truncate">
          {type === 'sale' && kind ? saleKindLabel(kind) : stepLabel(name).text}
        </span>
      </span>
      {typeof valueUsd === 'number' && (
        <span className="shrink-0 tabular-nums">{formatUsd(valueUsd)}</span>
      )}
    </li>
  );
}
