/**
 * The analytics of the hosted service: what its core API answers to pages, and the analytics service
 * behind it, which its own programs ask by tenant.
 */

import { type Context, Hono, type MiddlewareHandler } from 'hono';
import { resolveAnalyticsLink } from '#cofounder/chat/analytics-cloud-client.ts';
import { getRoas } from '#cofounder/chat/roas-report.ts';
import type {
  AnalyticsRange,
  AnalyticsSettings,
  AppLink,
  RoasLevel,
  SuperwallWebhook,
} from '#common/analytics.ts';
import { adSignalRoutes, hostedAnalyticsRoutes, superwallRoutes } from '#common/api/analytics.ts';
import { area, type Handlers, serve } from '#server/api/area.ts';
import { errorHandler } from '#server/api/errors.ts';
import { isAppOfSeat, missing, ownerOf } from '#server/api/requests.ts';
import { supabase } from '#server/database/client.ts';
import { jsonBody, ok, type ServerEnv } from '#server/http.ts';
import { appRoutes, errorBody, type MeasuredApp, measuredApp } from './analytics/app-routes.ts';
import { hostedAppHandlers } from './analytics/hosted-app-routes.ts';
import type { Company } from './company.ts';

type Options = {
  company: Company;
  address: string;
  serviceToken: string;
  /** Says whose apps a request is about. */
  signedIn: MiddlewareHandler<ServerEnv>;
};

const ROUTES = { ...hostedAnalyticsRoutes, ...adSignalRoutes, ...superwallRoutes };

const MAX_BODY_BYTES = 1024 * 1024;

export function hostedAnalytics({ company, address, serviceToken, signedIn }: Options) {
  /** By owner. */
  const measured = new Map<string, Map<string, MeasuredApp>>();
  const appsOf = (owner: string) => measured.getOrInsertComputed(owner, () => new Map());

  async function enable(owner: string, storeAppId: string, isNew: boolean): Promise<void> {
    const app = company.apps.find(({ appleId, packageName }) =>
      [appleId, packageName].includes(storeAppId),
    );
    const platform = app?.packageName === storeAppId ? 'google' : 'apple';
    const id = `cloud_${storeAppId}`;
    const asked = { id, name: app?.name ?? storeAppId, platform, storeAppId } as const;
    appsOf(owner).set(storeAppId, measuredApp(company, asked, { isNew }));
    const row = { app_id: storeAppId, analytics_app_id: id, platform };
    await supabase
      .from('analytics_cloud_apps')
      .upsert({ ...row, owner_email: owner }, { onConflict: 'owner_email,app_id' });
  }

  const linkOf = (app: MeasuredApp): AppLink => ({
    appId: app.storeAppId ?? '',
    publishableKey: app.publishableKey,
    linkOrigin: address,
  });
  const find = (c: Context) => appsOf(ownerOf(c)).get(c.req.param('appId') ?? '');
  const appIn = (c: Context) => find(c) ?? missing('App');
  const settingsOf = ({ notifySales, timeZone, funnel }: AnalyticsSettings) => ({
    ...{ notifySales, timeZone, funnel },
  });
  let webhook: SuperwallWebhook | null = null;

  const handlers: Handlers<typeof ROUTES> = {
    listApps: (c) => {
      const apps = [...appsOf(ownerOf(c)).values()];
      const seen = apps.filter(({ storeAppId }) => isAppOfSeat(c, storeAppId));
      return ok(c, { configured: true, apps: seen.map(linkOf) });
    },
    enableApp: async (c, { appId }) => {
      await enable(ownerOf(c), String(appId), true);
      return ok(c, { enabled: true });
    },
    getSettings: (c) => ok(c, settingsOf(appIn(c))),
    updateSettings: (c, { appId: _, ...changes }) =>
      ok(c, settingsOf(Object.assign(appIn(c), changes))),
    getRoas: async (c, { appId, range = '30d', level = 'campaign' }) => {
      const link = await resolveAnalyticsLink(ownerOf(c), String(appId));
      return ok(c, await getRoas(link, range as AnalyticsRange, level as RoasLevel));
    },
    ...hostedAppHandlers({ company, find, origin: address }),
    getWebhook: (c) => ok(c, webhook),
    updateWebhook: (c, { signingSecret, rotate }) => {
      const url = `${address}/superwall/${Math.random().toString(36).slice(2, 12)}`;
      webhook = {
        configured: true,
        signed: false,
        lastEventAt: null,
        lastEventType: null,
        eventsForwarded: 0,
        lastError: null,
        ...webhook,
        url: rotate ? url : (webhook?.url ?? url),
        ...(Boolean(signingSecret) && { signed: true }),
      };
      return ok(c, webhook);
    },
  };
  const api = new Hono<ServerEnv>().onError(errorHandler);
  serve(
    api,
    area(ROUTES, async () => handlers),
    signedIn,
    jsonBody(MAX_BODY_BYTES),
  );
  api.use('/apps/*', signedIn);
  api.route('/apps/:appId', appRoutes({ company, find, reply: (data) => ({ data }) }));

  const service = new Hono();
  service.use(async (c, next) =>
    c.req.header('authorization') === `Bearer ${serviceToken}`
      ? next()
      : c.json(errorBody(401, 'The service token is wrong.'), 401),
  );
  service.route(
    '/apps/:appId',
    appRoutes({
      company,
      find: (c) =>
        [...measured.values()]
          .flatMap((apps) => [...apps.values()])
          .find(({ id }) => id === c.req.param('appId')),
      reply: (data) => data,
    }),
  );
  return {
    /** Below "/v1". */
    api,
    /** Below "/v1/tenants/:tenant" of the analytics service. */
    service,
    /** Measures the first app from the start; needs the database. */
    start: async () => {
      const [first] = company.apps;
      for (const id of [first?.appleId, first?.packageName])
        if (id) await enable(company.ownerEmail, id, false);
    },
  };
}
