/**
 * The analytics of the hosted service: what its core API answers to pages, and the analytics service
 * behind it, which its own programs ask by tenant.
 */

import { type Context, Hono } from 'hono';
import { resolveAnalyticsLink } from '#cofounder/chat/analytics-cloud-client.ts';
import { getRoas } from '#cofounder/chat/roas-report.ts';
import type {
  AnalyticsRange,
  AnalyticsSettings,
  AppLink,
  RoasLevel,
  SuperwallWebhook,
} from '#common/analytics.ts';
import { supabase } from '#server/database/client.ts';
import type { RequestUser } from '#server/http.ts';
import { appRoutes, errorBody, type MeasuredApp, measuredApp } from './analytics/app-routes.ts';
import { hostedAppRoutes } from './analytics/hosted-app-routes.ts';
import type { Company } from './company.ts';

type Options = {
  company: Company;
  address: string;
  serviceToken: string;
  userOf: (authorization: string) => Promise<RequestUser | null>;
};

export function hostedAnalytics({ company, address, serviceToken, userOf }: Options) {
  const apps = new Map<string, MeasuredApp>();

  async function enable(storeAppId: string, isNew: boolean): Promise<void> {
    const app = company.apps.find(({ appleId, packageName }) =>
      [appleId, packageName].includes(storeAppId),
    );
    const platform = app?.packageName === storeAppId ? 'google' : 'apple';
    const id = `cloud_${storeAppId}`;
    const asked = { id, name: app?.name ?? storeAppId, platform, storeAppId } as const;
    apps.set(storeAppId, measuredApp(company, asked, { isNew }));
    const row = { app_id: storeAppId, analytics_app_id: id, platform };
    await supabase
      .from('analytics_cloud_apps')
      .upsert({ ...row, owner_email: company.ownerEmail }, { onConflict: 'owner_email,app_id' });
  }

  const linkOf = (app: MeasuredApp): AppLink => ({
    appId: app.storeAppId ?? '',
    publishableKey: app.publishableKey,
    linkOrigin: address,
  });
  const find = (c: Context) => apps.get(c.req.param('id') ?? '');

  const pages = new Hono();
  pages.use(async (c, next) =>
    (await userOf(c.req.header('authorization') ?? ''))
      ? next()
      : c.json(errorBody(401, 'Please sign in again.'), 401),
  );
  pages.get('/', (c) =>
    c.json({ data: { configured: true, apps: [...apps.values()].map(linkOf) } }),
  );
  pages.post('/:id/enable', async (c) => {
    await enable(c.req.param('id'), true);
    return c.json({ data: { enabled: true } });
  });
  const settingsOf = ({ notifySales, timeZone, funnel }: AnalyticsSettings) => ({
    data: { notifySales, timeZone, funnel },
  });
  pages.get('/:id/settings', (c) => {
    const app = find(c);
    return app ? c.json(settingsOf(app)) : c.json(errorBody(404, 'There is no such app.'), 404);
  });
  pages.patch('/:id/settings', async (c) => {
    const app = find(c);
    if (!app) return c.json(errorBody(404, 'There is no such app.'), 404);
    return c.json(settingsOf(Object.assign(app, await c.req.json<AnalyticsSettings>())));
  });
  pages.get('/:id/roas', async (c) => {
    const { range = '30d', level = 'campaign' } = c.req.query();
    const link = await resolveAnalyticsLink(company.ownerEmail, c.req.param('id'));
    return c.json({ data: await getRoas(link, range as AnalyticsRange, level as RoasLevel) });
  });
  pages.route('/:id', hostedAppRoutes({ company, find, origin: address }));
  pages.route('/:id', appRoutes({ company, find, reply: (data) => ({ data }) }));

  let webhook: SuperwallWebhook | null = null;
  const superwall = new Hono();
  superwall.get('/', (c) => c.json({ data: webhook }));
  superwall.post('/', async (c) => {
    const change = await c.req.json<{ signingSecret?: string; rotate?: boolean }>();
    const url = `${address}/superwall/${Math.random().toString(36).slice(2, 12)}`;
    webhook = {
      configured: true,
      signed: false,
      lastEventAt: null,
      lastEventType: null,
      eventsForwarded: 0,
      lastError: null,
      ...webhook,
      url: change.rotate ? url : (webhook?.url ?? url),
      ...(change.signingSecret && { signed: true }),
    };
    return c.json({ data: webhook });
  });

  const service = new Hono();
  service.use(async (c, next) =>
    c.req.header('authorization') === `Bearer ${serviceToken}`
      ? next()
      : c.json(errorBody(401, 'The service token is wrong.'), 401),
  );
  service.route(
    '/apps/:id',
    appRoutes({
      company,
      find: (c) => [...apps.values()].find(({ id }) => id === c.req.param('id')),
      reply: (data) => data,
    }),
  );
  return {
    /** Below "/v1/apps". */
    pages,
    /** Below "/v1/analytics/superwall". */
    superwall,
    /** Below "/v1/tenants/:tenant" of the analytics service. */
    service,
    /** Measures the first app from the start; needs the database. */
    start: async () => {
      const [first] = company.apps;
      for (const id of [first?.appleId, first?.packageName]) if (id) await enable(id, false);
    },
  };
}
