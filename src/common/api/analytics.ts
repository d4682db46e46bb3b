/**
 * In-app analytics. The hosted service answers for the apps that it measures; those that the owner's own
 * server measures are called by `serverAppKey`, and it answers the same routes.
 */

import type {
  AnalyticsDashboard,
  AnalyticsDimension,
  AnalyticsRange,
  AnalyticsSettings,
  AnomalyAlert,
  BreakdownRow,
  CloudApps,
  FunnelReport,
  LiveSnapshot,
  LtvReport,
  OrganicReport,
  RetentionReport,
  RoasLevel,
  RoasReport,
  ServerApp,
  SignalDelivery,
  SignalOutcome,
  SignalPlatform,
  SignalsChange,
  SignalsConfig,
  SkanRow,
  SmartLink,
  SmartLinkInput,
  SmartLinkStats,
  SuperwallWebhook,
  UserDetail,
  UsersPage,
} from '../analytics.ts';
import type { StorePlatform } from '../store-platform.ts';
import { coreRoute, onThisMachine } from './route.ts';

/** No store's id has a colon. */
const OWN_SERVER = 'self-host:';

/** The one name by which a screen calls an app of the owner's server. */
export const serverAppKey = (serverAppId: string): string => OWN_SERVER + serverAppId;

export const isServerAppKey = (key: string): boolean => key.startsWith(OWN_SERVER);

export const serverAppId = (key: string): string => key.slice(OWN_SERVER.length);

type OfApp = { appId: string };
type InRange = OfApp & { range: AnalyticsRange };
/** Each as `filterText` writes it. */
type Filtered = InRange & { filter: readonly string[] };
type ById = OfApp & { id: string };

export const analyticsViewRoutes = {
  getDashboard: coreRoute<Filtered, AnalyticsDashboard>()('GET', '/apps/:appId/dashboard'),
  getBreakdown: coreRoute<Filtered & { dim: AnalyticsDimension }, { rows: BreakdownRow[] }>()(
    'GET',
    '/apps/:appId/breakdown',
  ),
  listUsers: coreRoute<Filtered & { status?: string; cursor?: string }, UsersPage>()(
    'GET',
    '/apps/:appId/users',
  ),
  getUser: coreRoute<ById, UserDetail>()('GET', '/apps/:appId/users/:id'),
  getLive: coreRoute<OfApp, LiveSnapshot>()('GET', '/apps/:appId/live'),
  listAnomalies: coreRoute<InRange, { alerts: AnomalyAlert[] }>()('GET', '/apps/:appId/anomalies'),
  getFunnel: coreRoute<Filtered, FunnelReport>()('GET', '/apps/:appId/funnel'),
  getRetention: coreRoute<Filtered, { retention: RetentionReport | null }>()(
    'GET',
    '/apps/:appId/retention',
  ),
  getLtv: coreRoute<Filtered & { dim: AnalyticsDimension }, LtvReport>()('GET', '/apps/:appId/ltv'),
  getSkan: coreRoute<InRange, { rows: SkanRow[] }>()('GET', '/apps/:appId/skan'),
};

export const smartLinkRoutes = {
  listLinks: coreRoute<InRange, { links: SmartLinkStats[] }>()('GET', '/apps/:appId/links'),
  createLink: coreRoute<OfApp & SmartLinkInput, { link: SmartLink }>()(
    'POST',
    '/apps/:appId/links',
  ),
  updateLink: coreRoute<ById & SmartLinkInput, { link: SmartLink }>()(
    'PATCH',
    '/apps/:appId/links/:id',
  ),
  deleteLink: coreRoute<ById, { deleted: true }>()('DELETE', '/apps/:appId/links/:id'),
};

/** What the hosted service alone has. */
export const hostedAnalyticsRoutes = {
  listApps: coreRoute<object, CloudApps>()('GET', '/apps'),
  enableApp: coreRoute<OfApp, { enabled: true }>()('POST', '/apps/:appId/enable'),
  getSettings: coreRoute<OfApp, AnalyticsSettings>()('GET', '/apps/:appId/settings'),
  updateSettings: coreRoute<OfApp & Partial<AnalyticsSettings>, AnalyticsSettings>()(
    'PATCH',
    '/apps/:appId/settings',
  ),
  getOrganic: coreRoute<InRange, OrganicReport>()('GET', '/apps/:appId/organic'),
  getRoas: coreRoute<InRange & { level: RoasLevel }, RoasReport>()('GET', '/apps/:appId/roas'),
};

/** Conversions that the hosted service sends back to ad networks. */
export const adSignalRoutes = {
  getSignals: coreRoute<OfApp, SignalsConfig>()('GET', '/apps/:appId/signals'),
  updateSignals: coreRoute<OfApp & SignalsChange, SignalPlatform>()(
    'PATCH',
    '/apps/:appId/signals',
  ),
  listDeliveries: coreRoute<OfApp & { status?: string }, { deliveries: SignalDelivery[] }>()(
    'GET',
    '/apps/:appId/signals/deliveries',
  ),
  sendTest: coreRoute<OfApp & { platform: string }, SignalOutcome>()(
    'POST',
    '/apps/:appId/signals/test',
  ),
  retryDelivery: coreRoute<ById, SignalDelivery>()(
    'POST',
    '/apps/:appId/signals/deliveries/:id/retry',
  ),
};

/** Purchases that Superwall reports; one address for the whole account. */
export const superwallRoutes = {
  getWebhook: coreRoute<object, SuperwallWebhook | null>()('GET', '/analytics/superwall'),
  /** Nothing asks for an address, `rotate` for another one. */
  updateWebhook: coreRoute<{ signingSecret?: string; rotate?: true }, SuperwallWebhook>()(
    'POST',
    '/analytics/superwall',
  ),
};

/** The owner's server itself. It keeps an app's settings with the app. */
export const analyticsServerRoutes = {
  listServerApps: onThisMachine(coreRoute<object, { apps: ServerApp[] }>()('GET', '/apps')),
  createServerApp: onThisMachine(
    coreRoute<{ name: string; platform: StorePlatform; storeAppId: string }, ServerApp>()(
      'POST',
      '/apps',
    ),
  ),
  updateServerApp: onThisMachine(
    coreRoute<{ id: string; storeAppId?: string } & Partial<AnalyticsSettings>, ServerApp>()(
      'PATCH',
      '/apps/:id',
    ),
  ),
};

export const analyticsRoutes = {
  ...analyticsViewRoutes,
  ...smartLinkRoutes,
  ...hostedAnalyticsRoutes,
  ...adSignalRoutes,
};
