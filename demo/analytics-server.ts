/**
 * The analytics server that the company runs itself: it measures one of the apps, has a second one that
 * isn't tied to a store yet, and doesn't know the third.
 */

import { Hono } from 'hono';
import type { ServerApp } from '#common/analytics.ts';
import { appRoutes, type Bindings, errorBody, measuredApp } from './analytics/app-routes.ts';
import type { Company } from './company.ts';
import { type DemoService, startService } from './service.ts';

export type AnalyticsServer = DemoService & {
  /** Of the SDK; the server's own address is typed by the owner. */
  variables: Record<string, string>;
  adminToken: string;
};

const SDK_PLACES = {
  ORVANTA_SDK_SWIFT_URL: 'https://git.orvanta.example/analytics-swift',
  ORVANTA_SDK_MAVEN_URL: 'https://maven.orvanta.example',
  ORVANTA_SDK_MAVEN_GROUP: 'example.orvanta',
  ORVANTA_DOCS_URL: 'https://orvanta.example',
};

type AppChange = Partial<Omit<ServerApp, 'id' | 'publishableKey'>>;

export async function startAnalyticsServer(company: Company): Promise<AnalyticsServer> {
  const adminToken = 'admin_lanternrowmeasures';
  const [measured, untied] = company.apps;
  const { packageName = null } = measured ?? {};
  const apps = [
    measuredApp(company, {
      id: 'app_1',
      name: measured?.name ?? '',
      platform: 'apple',
      storeAppId: measured?.appleId ?? null,
    }),
    ...(packageName
      ? [
          measuredApp(company, {
            id: 'app_2',
            name: `${measured?.name} for Android`,
            platform: 'google',
            storeAppId: packageName,
          }),
        ]
      : []),
    measuredApp(company, {
      id: 'app_3',
      name: untied?.name ?? 'Untied',
      platform: 'apple',
      storeAppId: null,
    }),
  ];
  const shown = ({ links: _, isNew: __, ...app }: (typeof apps)[number]) => app;

  const api = new Hono<Bindings>();
  api.use('/v1/*', async (c, next) =>
    c.req.header('authorization') === `Bearer ${adminToken}`
      ? next()
      : c.json(errorBody(401, 'The admin token is wrong.'), 401),
  );
  api.get('/v1/apps', (c) => c.json({ apps: apps.map(shown) }));
  api.post('/v1/apps', async (c) => {
    const { name, platform, storeAppId } = await c.req.json<ServerApp>();
    const id = `app_${apps.length + 1}`;
    const added = measuredApp(company, { id, name, platform, storeAppId }, { isNew: true });
    apps.push(added);
    return c.json(shown(added), 201);
  });
  api.patch('/v1/apps/:appId', async (c) => {
    const app = apps.find(({ id }) => id === c.req.param('appId'));
    if (!app) return c.json(errorBody(404, 'There is no such app.'), 404);
    Object.assign(app, await c.req.json<AppChange>());
    return c.json(shown(app));
  });
  api.route(
    '/v1/apps/:appId',
    appRoutes({
      company,
      find: (c) => apps.find(({ id }) => id === c.req.param('appId')),
      reply: (data) => data,
    }),
  );
  api.notFound((c) => c.json(errorBody(404, 'Not found.'), 404));

  const service = await startService(api, (status) => errorBody(status));
  return { ...service, variables: SDK_PLACES, adminToken };
}
