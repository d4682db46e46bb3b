/** Who is in the app right now. */

import { lazy, type ReactNode, Suspense, useState } from 'react';
import type { LiveSnapshot } from '#common/analytics.ts';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { formatNumber, formatRelativeTime } from '#renderer/ui/formatters.ts';
import {
  Sheet,
  SheetContent,
  SheetDescription,
  SheetHeader,
  SheetTitle,
} from '#renderer/ui/overlays/sheet.tsx';
import { QueryView, useLoadError } from '#renderer/ui/query-view.tsx';
import { Badge, EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import { LIVE_REFRESH_MS, useAnalyticsLive } from '../data/views.ts';
import { countryName, countryText, shortId } from '../figures.ts';
import { stepLabel } from '../funnel-shapes.ts';
import { EmptyNote, Section } from '../view-kit.tsx';
import { UserAvatar } from './user-avatar.tsx';

/** Its map comes with the first look at it. */
const Globe = lazy(async () => ({ default: (await import('./globe.tsx')).Globe }));

const REFRESHES = `Refreshes every ${LIVE_REFRESH_MS / 1000}s.`;
const SHOWN_COUNTRIES = 5;
const SHOWN_EVENTS = 30;

type LiveEvent = LiveSnapshot['recent'][number];

const eventKey = ({ installId, at, name }: LiveEvent) => `${installId} ${at} ${name}`;

export function LiveButton({ appId }: { appId: string }) {
  const [isOpen, setOpen] = useState(false);
  const query = useAnalyticsLive(appId);
  const online = query.data?.online ?? 0;
  const hasFailed = useLoadError(query) !== null;
  return (
    <>
      <Button variant="outline" size="xs" onClick={() => setOpen(true)}>
        <span className="relative size-1.5">
          {online > 0 && (
            <span className="absolute inset-0 animate-ping rounded-full bg-success motion-reduce:hidden" />
          )}
          <span
            className={cx('absolute inset-0 rounded-full', online > 0 ? 'bg-success' : 'bg-faint')}
          />
        </span>
        Live
        <span className="tabular-nums">{hasFailed ? '—' : formatNumber(online)}</span>
      </Button>
      <LiveGlobeSheet appId={appId} open={isOpen} onOpenChange={setOpen} />
    </>
  );
}

type LiveGlobeSheetProps = {
  appId: string;
  open: boolean;
  onOpenChange: (open: boolean) => void;
};

function LiveGlobeSheet({ appId, open, onOpenChange }: LiveGlobeSheetProps) {
  const query = useAnalyticsLive(appId, open);
  const online = query.data?.online ?? 0;
  const hasFailed = useLoadError(query) !== null;
  return (
    <Sheet open={open} onOpenChange={onOpenChange}>
      <SheetContent side="bottom" className="h-dvh max-h-none!">
        <SheetHeader>
          <SheetTitle className="flex items-center gap-2">
            Live
            {!hasFailed && (
              <Badge size="sm" variant={online > 0 ? 'success' : 'muted'}>
                {formatNumber(online)} online
              </Badge>
            )}
          </SheetTitle>
          <SheetDescription>
            Installs active in the last 30 minutes by approximate location (about 10 km).{' '}
            {REFRESHES}
          </SheetDescription>
        </SheetHeader>
        <QueryView query={query} loading={<Skeleton className="m-5 flex-1" />} className="m-5">
          {(live) => (
            <div className="flex min-h-0 flex-1 flex-col gap-4 p-5 lg:flex-row">
              <GlobeArea points={live.points ?? null} />
              <RecentActivity live={live} />
            </div>
          )}
        </QueryView>
      </SheetContent>
    </Sheet>
  );
}

function GlobeArea({ points }: { points: LiveSnapshot['points'] }) {
  return (
    <div className="relative min-h-64 min-w-0 flex-1">
      <Suspense>
        <Globe points={points ?? []} className="absolute inset-0" />
      </Suspense>
      <div className="pointer-events-none absolute inset-x-0 bottom-0 grid justify-items-center">
        {!points && (
          <EmptyState
            dense
            title="Locations aren't available yet"
            description="They appear once the analytics service records where sessions come from."
            className="bg-card"
          />
        )}
        {points?.length === 0 && (
          <p className="text-muted">Nobody has been in the app in the last 30 minutes.</p>
        )}
      </div>
    </div>
  );
}

function RecentActivity({ live }: { live: LiveSnapshot }) {
  return (
    <Section
      title="Recent activity"
      className="h-auto! lg:w-85 lg:shrink-0"
      bodyClassName="overflow-y-auto"
    >
      {live.recent.length === 0 && <EmptyNote title="No events yet." />}
      <ul className="grid gap-3 px-4 pb-4">
        {live.recent.slice(0, SHOWN_EVENTS).map((event) => {
          const { installId, alias, name, city, country, at } = event;
          return (
            <li key={eventKey(event)} className="flex min-w-0 items-center gap-2 text-label">
              <UserAvatar seed={alias ?? installId} size={24} />
              <div className="min-w-0 flex-1">
                <p className="truncate">
                  <span className="font-medium">{alias ?? shortId(installId)}</span> ·{' '}
                  {stepLabel(name).text}
                </p>
                <p className="flex items-center gap-1.5 text-muted">
                  {country && <CountryFlag code={country} />}
                  <span className="truncate">
                    {city ?? countryName(country) ?? 'Unknown place'}
                  </span>
                </p>
              </div>
              <time className="shrink-0 text-muted">{formatRelativeTime(at)}</time>
            </li>
          );
        })}
      </ul>
    </Section>
  );
}

export function LiveStrip({ appId }: { appId: string }) {
  const query = useAnalyticsLive(appId);
  const live = query.data;
  return (
    <Section
      title="Live"
      description={`Who is in the app right now. ${REFRESHES}`}
      actions={<LiveButton appId={appId} />}
      className="h-auto!"
    >
      <QueryView query={query} dense loading={<LiveCells live={undefined} />} className="mx-4 mb-4">
        {() => <LiveCells live={live} />}
      </QueryView>
    </Section>
  );
}

/** Nothing is known before the first snapshot. */
function LiveCells({ live }: { live: LiveSnapshot | undefined }) {
  return (
    <div className="grid border-t border-border md:grid-cols-[10rem_1fr_1.6fr] md:divide-x md:divide-border">
      <LiveCell title="Online now">
        <p className={cx('text-figure tabular-nums', live && live.online > 0 && 'text-success')}>
          {live ? formatNumber(live.online) : '…'}
        </p>
        <p className="text-label text-muted">Active in the last 5 minutes</p>
      </LiveCell>
      <LiveCell title="Top countries">
        {live?.countries.length === 0 && (
          <p className="text-label text-muted">Nobody is in the app right now.</p>
        )}
        <ul className="grid gap-1 text-label">
          {live?.countries.slice(0, SHOWN_COUNTRIES).map(({ country, online }) => (
            <li key={country} className="flex items-center gap-2">
              {country && <CountryFlag code={country} />}
              <span className="min-w-0 flex-1 truncate">{countryText(country)}</span>
              <span className="tabular-nums">{formatNumber(online)}</span>
            </li>
          ))}
        </ul>
        {!live && <Skeleton className="h-20" />}
      </LiveCell>
      <LiveCell title="Recent activity">
        {live?.recent.length === 0 && <p className="text-label text-muted">No events yet.</p>}
        <ul className="grid max-h-24 gap-1 overflow-y-auto text-label">
          {live?.recent.slice(0, SHOWN_EVENTS).map((event) => (
            <RecentLine key={eventKey(event)} event={event} />
          ))}
        </ul>
        {!live && <Skeleton className="h-20" />}
      </LiveCell>
    </div>
  );
}

const LiveCell = ({ title, children }: { title: string; children: ReactNode }) => (
  <div className="min-w-0 px-4 py-3">
    <h4 className="mb-1 text-label text-muted">{title}</h4>
    {children}
  </div>
);

function RecentLine({ event: { at, type, alias, name, city, country } }: { event: LiveEvent }) {
  return (
    <li className="flex min-w-0 items-center gap-2">
      <time className="w-14 shrink-0 text-muted">{formatRelativeTime(at)}</time>
      <Badge size="sm" variant="muted">
        {type}
      </Badge>
      <span className="min-w-0 flex-1 truncate">
        {alias && `${alias} · `}
        {stepLabel(name).text}
      </span>
      <span className="hidden shrink-0 items-center gap-1.5 text-muted lg:flex">
        {country && <CountryFlag code={country} />}
        {city ?? country}
      </span>
    </li>
  );
}
