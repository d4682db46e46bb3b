/**
 * What an analytics service answers about an app, the owner's own server as well as the hosted one, and
 * what is asked of it.
 */

import type { DayWindow } from './days.ts';
import type { StorePlatform } from './store-platform.ts';

export const ANALYTICS_RANGES = ['today', '7d', '30d'] as const;
export type AnalyticsRange = (typeof ANALYTICS_RANGES)[number];

/** By these a whole screen can be narrowed. */
export const FILTER_DIMENSIONS = [
  'source',
  'campaign',
  'keyword',
  'country',
  'device',
  'version',
] as const;
export type FilterDimension = (typeof FILTER_DIMENSIONS)[number];

export type AnalyticsDimension =
  FilterDimension | 'adgroup' | 'region' | 'city' | 'screen' | 'entry' | 'exit';

/** Null is the row without a value. */
export type AnalyticsFilter = { dimension: FilterDimension; value: string | null };

export const filterText = ({ dimension, value }: AnalyticsFilter): string =>
  `${dimension}:${value ?? ''}`;

export type AnalyticsSettings = {
  notifySales: boolean;
  /** In which days and hours are cut. */
  timeZone: string;
  /** Names of events, or `screen:` and a screen's name. */
  funnel: string[];
};

export type ServerApp = AnalyticsSettings & {
  id: string;
  name: string;
  platform: StorePlatform;
  /** None until it is tied to an app in a store. */
  storeAppId: string | null;
  publishableKey: string;
};

/** Says that an app is set up for analytics. */
export type AppLink = {
  /** The store's id. */
  appId: string;
  publishableKey: string;
  /** Where its smart links begin. */
  linkOrigin: string | null;
};

export type CloudApps = { configured: boolean; apps: AppLink[] };

/** The change is a part of the figure before: 0.25 is a quarter more. */
export type AnalyticsFigure = { value: number; change?: number | null };

export type DashboardPoint = {
  t: string;
  installs: number;
  activeUsers: number;
  revenueUsd: number;
  subscriptions?: number;
};

export type AnalyticsDashboard = {
  range: AnalyticsRange;
  since: string;
  until: string;
  onlineUsers: number;
  kpis: {
    installs: AnalyticsFigure;
    /** The part of the installs that paid. */
    conversion: AnalyticsFigure;
    /** Net of refunds. */
    revenueUsd: AnalyticsFigure;
    activeUsers: AnalyticsFigure;
    avgSessionSec: AnalyticsFigure;
    subscriptions?: AnalyticsFigure;
    trials?: AnalyticsFigure;
    grossUsd?: AnalyticsFigure;
    refundsUsd?: AnalyticsFigure;
  };
  /** Oldest first. */
  series: DashboardPoint[];
  bucket: 'hour' | 'day';
  timeZone: string;
};

export type BreakdownRow = {
  key: string | null;
  /** Of a region or a city. */
  country?: string | null;
  count: number;
  payers?: number;
  revenueUsd: number;
};

export const USER_STATUSES = ['all', 'trial', 'paid', 'refunded'] as const;
export type UserStatus = (typeof USER_STATUSES)[number];

export type AnalyticsUser = {
  installId: string;
  alias: string | null;
  /** The app's own id of its customer. */
  appUserId: string | null;
  status: string;
  sessions: number;
  revenueUsd: number;
  lastSeenAt: string;
  country: string | null;
  region: string | null;
  city: string | null;
  platform: 'ios' | 'android' | null;
  deviceModel: string | null;
  source: string | null;
  /** Events a day, today last. */
  activity7d?: number[] | null;
};

export type UsersPage = { users: AnalyticsUser[]; nextCursor?: string | null };

export type UserEvent = {
  at: string;
  type: string;
  /** Of a sale. */
  kind?: string | null;
  name: string;
  valueUsd?: number | null;
};

export const CLICK_IDS = ['ttclid', 'fbclid', 'gclid', 'gbraid', 'wbraid'] as const;

export type UserDetail = {
  user: Pick<
    AnalyticsUser,
    'source' | 'city' | 'region' | 'country' | 'platform' | 'deviceModel' | 'lastSeenAt'
  > & { campaign: string | null; firstSeenAt: string };
  attribution: Record<string, string>;
  link?: Pick<SmartLink, 'name' | 'slug' | 'channel' | 'externalId'> | null;
  click?:
    | ({ at: string; clickId: string | null } & Partial<
        Record<(typeof CLICK_IDS)[number], string | null>
      >)
    | null;
  events: UserEvent[];
};

export type LivePlace = {
  lat: number;
  lon: number;
  /** Nought for a place that was active in the last half hour. */
  online: number;
  city: string | null;
  country: string | null;
  alias: string | null;
};

export type LiveSnapshot = {
  online: number;
  /** Missing where the service records no places. */
  points?: LivePlace[] | null;
  countries: { country: string | null; online: number }[];
  /** Newest first. */
  recent: {
    at: string;
    installId: string;
    alias: string | null;
    name: string;
    type: string;
    city: string | null;
    country: string | null;
  }[];
};

export type AnomalyAlert = {
  metric: string;
  day: string;
  direction: string;
  /** In per cent, against the median of 14 days. */
  changePct: number;
  message: string;
};

export type FunnelStep = { step: string; users: number; ofFirst: number; ofPrevious: number };

export type FunnelReport = {
  steps: FunnelStep[];
  /** In per cent. */
  conversionPct?: number | null;
  arpuUsd?: number | null;
};

export type RetentionReport = {
  unit: 'day' | 'week';
  cohorts: { start: string; size: number; values: (number | null)[] }[];
};

export type SmartLink = {
  id: string;
  slug: string;
  name: string;
  campaign: string;
  channel: string | null;
  /** A campaign's id, or a post's address. */
  externalId: string | null;
  iosUrl: string | null;
  androidUrl: string | null;
  deepLink: string | null;
  webUrl: string | null;
};

export type SmartLinkInput = Omit<SmartLink, 'id' | 'slug'>;

export type SmartLinkStats = {
  link: SmartLink;
  clicks: { total: number; ios: number; android: number };
  installs: number;
  revenueUsd: number;
};

export type LtvWindow = {
  days: number;
  /** Installs that are old enough to have completed the window. */
  matureInstalls: number;
  revenueUsd: number;
  perInstall: number | null;
};

export type LtvRow = {
  key: string | null;
  installs: number;
  payers: number;
  windows: LtvWindow[];
  revenueUsd: number;
};

export type LtvReport = { since: string; until: string; rows: LtvRow[] };

export type SkanRow = {
  /** "aak" is AdAttributionKit. */
  kind: string;
  network: string | null;
  networkId: string;
  sourceIdentifier: string | null;
  installs: number;
  conversions: { label: string; count: number }[];
  estimatedRevenueUsd: number | null;
  laterWindows: { window: number; high: number; medium: number; low: number }[];
};

export type OrganicPost = {
  /** Only of a post that was published from here. */
  id: string | null;
  /** A social platform's. */
  channel: string;
  platform: string | null;
  url: string | null;
  text: string | null;
  externalId: string | null;
  thumbnailUrl: string | null;
  handle: string | null;
  publishedAt: string | null;
  /** None until the platform has told them. */
  metrics: { views: number; likes: number; comments: number; shares: number } | null;
  link: { id: string; name: string; url: string } | null;
  clicks: number;
  installs: number;
  revenueUsd: number;
};

export type OrganicAccount = {
  accountId: string;
  platform: string;
  handle: string | null;
  name: string | null;
  avatarUrl: string | null;
  followers: number | null;
  views: number;
  posts: number;
  likes: number;
  comments: number;
  shares: number;
};

export type OrganicReport = {
  posts: OrganicPost[];
  /** None while the service has no totals of accounts. */
  accounts?: OrganicAccount[] | null;
  totals?: { posts: number; views: number } | null;
};

export type RoasLevel = 'campaign' | 'adgroup' | 'keyword';

export type RoasRow = {
  id: string;
  name: string;
  spend: number;
  /** Of the spend; revenue is in US dollars. */
  currency: string;
  adInstalls: number;
  sdkInstalls: number;
  payers: number;
  revenueUsd: number;
  windows: LtvWindow[];
  /** What an install cost. */
  cpi: number | null;
  /** Null where spend and revenue can't be compared. */
  roas: number | null;
  channel: string;
};

export type RoasTotals = {
  spend: number;
  revenueUsd: number;
  adInstalls: number;
  sdkInstalls: number;
  roas: number | null;
};

export type ChannelRoasSection = {
  channel: string;
  level: 'campaign';
  connected: boolean;
  accountName: string | null;
  error?: string;
  /** "MIXED" for several, "XXX" for one that nobody knows. */
  currency: string | null;
  currencyMismatch: boolean;
  rows: RoasRow[];
  totals: RoasTotals | null;
  /** Campaigns that cost money and have no smart link. */
  unlinked: { campaigns: number; spend: number };
  linksWithoutCampaignId: number;
};

export type RoasSeriesPoint = {
  day: string;
  spend: number;
  revenueUsd: number;
  installs: number;
  adInstalls: number;
};

export type RoasReport = {
  level: RoasLevel;
  range: string;
  /** Of the installs and the revenue. */
  since: string;
  until: string;
  /** Of what Apple Ads cost. */
  spendDays: DayWindow;
  channel: 'apple_search_ads';
  /** Whether installs and revenue are known at this level. */
  sdkJoin: boolean;
  appleAds: { connected: boolean; error?: string };
  currency: string | null;
  currencyMismatch: boolean;
  rows: RoasRow[];
  totals: RoasTotals | null;
  channels: ChannelRoasSection[];
  series: RoasSeriesPoint[];
  /** What is missing because it couldn't be read, which isn't the same as none. */
  unread?: string[];
};

export type SuperwallWebhook = {
  configured: boolean;
  url: string | null;
  /** Requests without a signature are refused. */
  signed: boolean;
  lastEventAt: string | null;
  lastEventType: string | null;
  eventsForwarded: number;
  lastError: string | null;
};

export type SignalPlatform = {
  platform: string;
  enabled: boolean;
  /** Whether sending there was ever tried against the real platform. */
  liveVerified: boolean;
  connection: { state: string; accountName: string | null };
  settings: Record<string, string | null>;
  eventKinds: string[];
  minValueUsd: number | null;
  refreshTokenSet?: boolean;
};

export type SignalsConfig = {
  platforms: SignalPlatform[];
  eventKinds: string[];
  appleSearchAds: { note: string };
};

export type SignalsChange =
  | { platform: string; enabled: boolean }
  | {
      platform: string;
      settings: Record<string, string>;
      eventKinds: string[];
      minValueUsd: number;
      googleRefreshToken?: string;
    };

export const DELIVERY_STATUSES = ['pending', 'sent', 'failed', 'skipped'] as const;

export type SignalOutcome = {
  status: string;
  lastError?: string | null;
  /** Why it was skipped, as a code. */
  reason?: string | null;
};

export type SignalDelivery = SignalOutcome & {
  id: string;
  occurredAt: string;
  platform: string;
  kind: string;
  eventName: string | null;
  isTest: boolean;
  valueUsd: number;
  campaign: string | null;
  attempts: number;
  nextAttemptAt: string | null;
};
