/** Single users of an app, and who is in it just now. */

import type {
  AnalyticsRange,
  AnalyticsSettings,
  AnalyticsUser,
  LiveSnapshot,
  SmartLink,
  UserDetail,
  UserEvent,
  UsersPage,
} from '#common/analytics.ts';
import { DAY_MS } from '#common/times.ts';
import { noise } from '../noise.ts';
import type { Install } from './installs.ts';
import { isWithin, periodsOf } from './periods.ts';
import { ONLINE_MS, revenueOf } from './views.ts';

const ACTIVE_MS = 30 * 60_000;

function statusOf({ sales, trialAt }: Install): string {
  if (sales.some(({ kind }) => kind === 'refund')) return 'refunded';
  if (sales.length > 0) return 'paid';
  return trialAt && trialAt > Date.now() - 3 * DAY_MS ? 'trial' : 'free';
}

const lastSeenOf = (install: Install) =>
  Math.max(install.firstSeenAt, ...install.visits.map(({ at }) => at));

function eventsOf(install: Install): UserEvent[] {
  const event = (at: number, type: string, name: string): UserEvent => ({
    at: new Date(at).toISOString(),
    type,
    name,
  });
  const visits = install.visits.flatMap(({ at, screens }) => [
    event(at, 'session', 'session_start'),
    ...screens.map((screen, place) => event(at + (place + 1) * 9_000, 'screen', screen)),
  ]);
  return [
    event(install.firstSeenAt, 'install', 'first_open'),
    ...visits,
    ...(install.trialAt ? [event(install.trialAt, 'event', 'trial_started')] : []),
    ...install.sales.map(({ at, kind, usd }) => ({
      ...event(at, 'sale', kind),
      kind,
      valueUsd: usd,
    })),
  ].sort((one, other) => one.at.localeCompare(other.at));
}

function userOf(install: Install): AnalyticsUser {
  const { visits, country, region, city, platform, source, appUserId } = install;
  const now = Date.now();
  return {
    installId: install.id,
    alias: install.alias,
    appUserId,
    status: statusOf(install),
    sessions: visits.length,
    revenueUsd: revenueOf(install),
    lastSeenAt: new Date(lastSeenOf(install)).toISOString(),
    country,
    region,
    city,
    platform,
    deviceModel: install.device,
    source,
    activity7d: Array.from({ length: 7 }, (_, place) => {
      const until = now - (6 - place) * DAY_MS;
      const day = { since: until - DAY_MS + 1, until };
      return visits.filter(({ at }) => isWithin(day, at)).length * 3;
    }),
  };
}

type UsersQuery = {
  installs: readonly Install[];
  settings: AnalyticsSettings;
  range: AnalyticsRange;
  status: string;
  limit: number;
  cursor: string | undefined;
};

/** Newest first; the cursor is the last install of the page before. */
export function usersPage(query: UsersQuery): UsersPage {
  const { period } = periodsOf(query.range, query.settings.timeZone);
  const matching = query.installs
    .filter(({ firstSeenAt }) => isWithin(period, firstSeenAt))
    .filter((install) => query.status === 'all' || statusOf(install) === query.status)
    .toReversed();
  const from = query.cursor ? matching.findIndex(({ id }) => id === query.cursor) + 1 : 0;
  const page = matching.slice(from, from + query.limit);
  const hasMore = from + query.limit < matching.length;
  return { users: page.map(userOf), nextCursor: hasMore ? (page.at(-1)?.id ?? null) : null };
}

export function userDetail(install: Install, links: readonly SmartLink[]): UserDetail {
  const { source, campaign, adgroup, keyword, firstSeenAt } = install;
  const link = source === 'smart_link' ? links.find((one) => one.campaign === campaign) : undefined;
  const isFromTikTok = link?.channel === 'tiktok_ads';
  const known = { source, campaign, ad_group_id: adgroup, keyword_id: keyword };
  return {
    user: {
      ...userOf(install),
      campaign,
      firstSeenAt: new Date(firstSeenAt).toISOString(),
    },
    attribution: Object.fromEntries(
      Object.entries(known).filter((entry): entry is [string, string] => entry[1] !== null),
    ),
    link: link ?? null,
    click: link
      ? {
          at: new Date(firstSeenAt - 4 * 60_000).toISOString(),
          clickId: `clk_${install.id.slice(4, 12)}`,
          ...(isFromTikTok && { ttclid: `E.C.P.${install.id.slice(4)}` }),
        }
      : null,
    events: eventsOf(install),
  };
}

export function liveSnapshot(installs: readonly Install[]): LiveSnapshot {
  const now = Date.now();
  const active = installs.filter((install) => lastSeenOf(install) > now - ACTIVE_MS);
  const isOnline = (install: Install) => lastSeenOf(install) > now - ONLINE_MS;
  const online = active.filter(isOnline);
  const byCity = Map.groupBy(active, ({ country, city }) => `${country} ${city}`);
  const byCountry = Map.groupBy(online, ({ country }) => country);
  return {
    online: online.length,
    points: [...byCity.values()].flatMap((there) => {
      const [first] = there;
      if (!first) return [];
      const { lat, lon, city, country, alias } = first;
      return [{ lat, lon, online: there.filter(isOnline).length, city, country, alias }];
    }),
    countries: [...byCountry]
      .map(([country, there]) => ({ country, online: there.length }))
      .sort((one, other) => other.online - one.online),
    recent: active
      .flatMap((install) =>
        eventsOf(install)
          .filter(({ at }) => Date.parse(at) > now - ACTIVE_MS && Date.parse(at) <= now)
          .map(({ at, name, type }) => {
            const { id, alias, city, country } = install;
            return { at, name, type, installId: id, alias, city, country };
          }),
      )
      .sort((one, other) => other.at.localeCompare(one.at))
      .slice(0, 50),
  };
}

/** As iOS reports them: by network and campaign, and never by user. */
export function skanRows(range: AnalyticsRange) {
  const size = { today: 1, '7d': 7, '30d': 30 }[range];
  const networks = [
    ['skan', 'Meta', 'v9wttpbfk9.skadnetwork', '4820'],
    ['skan', 'TikTok', '22mmun2rn5.skadnetwork', '1177'],
    ['aak', null, 'cstr6suwn9.adattributionkit', null],
  ] as const;
  return networks.flatMap(([kind, network, networkId, sourceIdentifier], place) => {
    const installs = Math.round(size * (4 - place) * (0.7 + noise(`skan|${networkId}|${size}`)));
    if (range === 'today') return [];
    const trials = Math.round(installs * 0.3);
    const sales = Math.round(installs * 0.1);
    return [
      {
        kind,
        network,
        networkId,
        sourceIdentifier,
        installs,
        conversions: [
          { label: 'Opened', count: installs - trials - sales },
          { label: 'Trial', count: trials },
          { label: 'Purchase', count: sales },
        ],
        estimatedRevenueUsd: place === 2 ? 0 : sales * 21,
        laterWindows:
          place === 0 ? [{ window: 2, high: sales, medium: trials, low: installs - trials }] : [],
      },
    ];
  });
}
