/** What only the hosted service knows of an app: posts, ad accounts, and conversions sent back to networks. */

import type { Context } from 'hono';
import type {
  AnalyticsRange,
  OrganicPost,
  OrganicReport,
  SignalDelivery,
  SignalPlatform,
  SignalsChange,
  SmartLinkStats,
} from '#common/analytics.ts';
import type { adSignalRoutes, hostedAnalyticsRoutes } from '#common/api/analytics.ts';
import { sumOf } from '#common/figures.ts';
import { DAY_MS, HOUR_MS } from '#common/times.ts';
import type { Handlers } from '#server/api/area.ts';
import { missing } from '#server/api/requests.ts';
import { ok } from '#server/http.ts';
import type { Company } from '../company.ts';
import { noise } from '../noise.ts';
import { linkStats, type MeasuredApp } from './app-routes.ts';
import { isWithin, type Period, periodsOf } from './periods.ts';

const EVENT_KINDS = ['trial_started', 'trial_converted', 'initial_purchase', 'renewal'];

const POSTS = [
  {
    channel: 'tiktok',
    text: 'POV: you check the tide before the coffee',
    daysAgo: 2,
    views: 48_200,
  },
  {
    channel: 'instagram',
    text: 'Three spots that only work at low tide',
    daysAgo: 4,
    views: 12_900,
  },
  {
    channel: 'tiktok',
    text: 'How we read a swell chart in 20 seconds',
    daysAgo: 11,
    views: 131_000,
  },
  {
    channel: 'reddit',
    text: 'We built a tide widget that works offline',
    daysAgo: 19,
    views: 6_400,
  },
  { channel: 'x', text: 'Version 2.1 is out: wind on the map', daysAgo: 26, views: 3_100 },
  {
    channel: 'instagram',
    text: 'Sunday session, brought to you by the moon',
    daysAgo: 47,
    views: 9_800,
  },
];

const HANDLE = 'lanternrow';

type Promotion = { links: readonly SmartLinkStats[]; period: Period; origin: string };

/** The posts are about the app that was measured first. */
function organicReport(
  { isNew }: MeasuredApp,
  { links, period, origin }: Promotion,
): OrganicReport {
  /** The same figures as in the table of links. */
  const broughtBy = (stats: SmartLinkStats | undefined) => ({
    link: stats
      ? { id: stats.link.id, name: stats.link.name, url: `${origin}/l/${stats.link.slug}` }
      : null,
    clicks: stats?.clicks.total ?? 0,
    installs: stats?.installs ?? 0,
    revenueUsd: stats?.revenueUsd ?? 0,
  });
  const own = (isNew ? [] : POSTS).map(({ channel, text, daysAgo, views }, place): OrganicPost => {
    const url = `https://${channel}.example/${HANDLE}/${place + 1}`;
    return {
      id: `post_${place + 1}`,
      channel,
      platform: channel,
      url,
      text,
      externalId: null,
      thumbnailUrl: null,
      handle: `@${HANDLE}`,
      publishedAt: new Date(Date.now() - daysAgo * DAY_MS).toISOString(),
      metrics: {
        views,
        likes: Math.round(views * 0.07),
        comments: Math.round(views * 0.004),
        shares: Math.round(views * 0.009),
      },
      ...broughtBy(links.find(({ link }) => link.externalId === url)),
    };
  });
  const known = new Set(own.map(({ url }) => url));
  const elsewhere = links
    .filter(({ link }) => link.channel === 'instagram' && !known.has(link.externalId))
    .map(
      (stats): OrganicPost => ({
        id: null,
        channel: 'instagram',
        platform: 'instagram',
        url: stats.link.externalId,
        text: null,
        externalId: stats.link.externalId,
        thumbnailUrl: null,
        handle: null,
        publishedAt: null,
        metrics: null,
        ...broughtBy(stats),
      }),
    );
  const recent = own.filter(({ publishedAt }) => isWithin(period, Date.parse(publishedAt ?? '')));
  const accounts = [...Map.groupBy(recent, ({ channel }) => channel)].map(([platform, posts]) => {
    const sum = (figure: 'views' | 'likes' | 'comments' | 'shares') =>
      sumOf(posts.map(({ metrics }) => metrics?.[figure] ?? 0));
    return {
      accountId: `acc_${platform}`,
      platform,
      handle: `@${HANDLE}`,
      name: 'Lantern Row',
      avatarUrl: null,
      followers: Math.round(2000 + noise(platform) * 30_000),
      posts: posts.length,
      views: sum('views'),
      likes: sum('likes'),
      comments: sum('comments'),
      shares: sum('shares'),
    };
  });
  return { posts: [...own, ...elsewhere], accounts };
}

type Signals = { platforms: SignalPlatform[]; deliveries: SignalDelivery[] };

function firstSignals(): Signals {
  const platform = (name: string, rest: Partial<SignalPlatform>): SignalPlatform => ({
    platform: name,
    enabled: false,
    liveVerified: true,
    connection: { state: 'not_connected', accountName: null },
    settings: {},
    eventKinds: ['trial_started', 'trial_converted'],
    minValueUsd: 0,
    ...rest,
  });
  const delivery = (place: number, rest: Partial<SignalDelivery>): SignalDelivery => ({
    id: `dlv_${place}`,
    occurredAt: new Date(Date.now() - place * 3 * HOUR_MS).toISOString(),
    platform: 'tiktok',
    kind: 'trial_started',
    eventName: 'StartTrial',
    isTest: false,
    valueUsd: 0,
    campaign: 'spring-tiktok',
    status: 'sent',
    attempts: 1,
    nextAttemptAt: null,
    lastError: null,
    reason: null,
    ...rest,
  });
  return {
    platforms: [
      platform('tiktok', {
        enabled: true,
        connection: { state: 'connected', accountName: 'Lantern Row Ads' },
        settings: { appId: '7123456789012345678' },
      }),
      platform('meta', {}),
      platform('google', { liveVerified: false, refreshTokenSet: false }),
    ],
    deliveries: [
      delivery(1, {}),
      delivery(2, { kind: 'trial_converted', eventName: 'Subscribe', valueUsd: 25.49 }),
      delivery(3, {
        status: 'pending',
        attempts: 2,
        lastError: 'TikTok is busy.',
        nextAttemptAt: new Date(Date.now() + HOUR_MS / 4).toISOString(),
      }),
      delivery(4, { status: 'failed', attempts: 5, lastError: 'The click id is not valid.' }),
      delivery(5, { status: 'skipped', attempts: 0, reason: 'no_click_id', eventName: null }),
    ],
  };
}

type Options = {
  company: Company;
  find: (c: Context) => MeasuredApp | undefined;
  /** Where smart links begin. */
  origin: string;
};

type HostedAppRoutes = typeof adSignalRoutes & Pick<typeof hostedAnalyticsRoutes, 'getOrganic'>;

export function hostedAppHandlers({ company, find, origin }: Options): Handlers<HostedAppRoutes> {
  const signals = new Map<string, Signals>();
  const signalsOf = (c: Context) =>
    signals.getOrInsertComputed(find(c)?.id ?? '', () => firstSignals());

  return {
    getOrganic: (c, given) => {
      const app = find(c);
      const range = (given.range ?? '30d') as AnalyticsRange;
      if (!app) return ok(c, { posts: [], accounts: [] });
      const links = linkStats(company, app, range);
      const { period } = periodsOf(range, app.timeZone);
      return ok(c, organicReport(app, { links, period, origin }));
    },
    getSignals: (c) =>
      ok(c, {
        platforms: signalsOf(c).platforms,
        eventKinds: EVENT_KINDS,
        appleSearchAds: {
          note: 'Apple takes no conversions back: its campaigns learn from installs alone. Use the ROAS of each keyword to set bids.',
        },
      }),
    updateSignals: (c, { appId: _, ...given }) => {
      const change = given as SignalsChange;
      const config =
        signalsOf(c).platforms.find(({ platform }) => platform === change.platform) ??
        missing('Platform');
      if ('googleRefreshToken' in change) {
        const { googleRefreshToken: _token, ...others } = change;
        const connection = { state: 'connected', accountName: '123-456-7890' };
        Object.assign(config, others, { refreshTokenSet: true, connection });
      } else Object.assign(config, change);
      return ok(c, config);
    },
    sendTest: (c, given) => {
      const platform = String(given.platform);
      const { platforms, deliveries } = signalsOf(c);
      const isReady =
        platforms.find((one) => one.platform === platform)?.connection.state === 'connected';
      if (!isReady) return ok(c, { status: 'skipped', reason: 'not_connected' });
      const [latest] = deliveries;
      const now = new Date().toISOString();
      if (latest) {
        const id = `dlv_test_${deliveries.length}`;
        deliveries.unshift({ ...latest, id, platform, occurredAt: now, isTest: true });
      }
      return ok(c, { status: 'sent' });
    },
    listDeliveries: (c, { status }) =>
      ok(c, {
        deliveries: signalsOf(c).deliveries.filter((one) => !status || one.status === status),
      }),
    retryDelivery: (c, { id }) => {
      const known = signalsOf(c).deliveries.find((one) => one.id === id) ?? missing('Delivery');
      Object.assign(known, { status: 'sent', lastError: null, reason: null });
      known.attempts += 1;
      return ok(c, known);
    },
  };
}
