import { Hono } from 'hono';
import { expect, onTestFinished, test, vi } from 'vitest';
import { getMetaAdsConnectionFull } from '#integrations/meta-ads/connection-store.ts';
import { getRevenueCatCredentialsFull } from '#integrations/revenuecat/credentials.ts';
import {
  getTikTokAdsConnectionFull,
  saveTikTokAdsConnection,
} from '#integrations/tiktok-ads/connection-store.ts';
import type { WorkspaceContext } from '#server/auth/workspace.ts';
import { config } from '#server/config/config.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { jsonBody, type ServerEnv } from '#server/http.ts';
import { createCompany } from '../../../demo/company.ts';
import { startMetaGraph } from '../../../demo/meta-graph.ts';
import { startRevenueCat } from '../../../demo/revenuecat.ts';
import { startTikTokBusiness } from '../../../demo/tiktok-business.ts';
import { adsCallbackRoutes } from './ads-sign-in.ts';
import { connectApi } from './routes.ts';

await testDatabase('hosted');
const ownerEmail = 'maya@lanternrow.example';

const api = new Hono<ServerEnv>().use(jsonBody(10_000));
api.route('/v1/connect', adsCallbackRoutes);
api.use(async (c, next) => {
  c.set('orvantaWebUser', { id: 'user', email: ownerEmail });
  c.set('workspace', { role: 'owner' } as WorkspaceContext);
  await next();
});
api.route('/v1', connectApi);

test.each([
  {
    network: 'meta-ads',
    start: startMetaGraph,
    settings: config.metaMarketing,
    read: getMetaAdsConnectionFull,
    title: 'Meta connected',
  },
  {
    network: 'tiktok-ads',
    start: startTikTokBusiness,
    settings: config.tiktokMarketing,
    read: getTikTokAdsConnectionFull,
    title: 'TikTok connected',
  },
  {
    network: 'revenuecat',
    start: startRevenueCat,
    settings: config.oauth.revenuecat,
    read: async (owner: string) => ({
      accessToken: (await getRevenueCatCredentialsFull(owner))?.secretKey,
    }),
    title: 'RevenueCat connected',
  },
])(
  '$network is connected by signing in there, once',
  async ({ network, start, settings, read, title }) => {
    const service = await start(createCompany({ days: 10 }));
    onTestFinished(async () => {
      vi.unstubAllEnvs();
      await service.close();
    });
    for (const [name, value] of Object.entries(service.variables)) vi.stubEnv(name, value);
    const begin = async () => (await api.request(`/v1/connect/${network}/oauth/start`)).json();
    expect(await begin()).toMatchObject({ error: { code: 'OAUTH_NOT_CONFIGURED' } });

    const { id, secret } = service.app;
    const app = { appId: id, appSecret: secret, clientId: id, clientSecret: secret };
    Object.assign(settings, app);
    const { authorizeUrl } = (await begin()).data;
    const consent = await (await fetch(authorizeUrl)).text();
    const callback = /href="([^"]+)">Allow/.exec(consent)?.[1]?.replaceAll('&amp;', '&') ?? '';
    const question = await (await api.request(callback)).text();
    expect(question).toContain(`to ${ownerEmail}?`);
    expect(await read(ownerEmail)).not.toMatchObject({ accessToken: service.accessToken });
    const page = await api.request(callback, { method: 'POST' });
    expect(await page.text()).toContain(title);
    expect(page.headers.get('referrer-policy')).toBe('no-referrer');
    expect(await read(ownerEmail)).toMatchObject({ accessToken: service.accessToken });
    expect(await (await api.request(callback)).text()).toContain('Unknown or expired state');
  },
);

test('of several TikTok advertisers the owner chooses one', async () => {
  const service = await startTikTokBusiness(createCompany({ days: 10 }));
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await service.close();
  });
  for (const [name, value] of Object.entries(service.variables)) vi.stubEnv(name, value);
  Object.assign(config.tiktokMarketing, { appId: service.app.id, appSecret: service.app.secret });
  const { accessToken, advertiser, idleAdvertiser } = service;
  // As it was when TikTok knew of no advertiser yet.
  await saveTikTokAdsConnection({ ownerEmail, accessToken });
  const chosen = async () =>
    (await (await api.request('/v1/connect/tiktok-ads/credentials/status')).json()).data
      .defaultAdvertiserId;
  const listed = await (await api.request('/v1/connect/tiktok-ads/advertisers')).json();
  expect(listed.data).toHaveLength(2);
  expect(await chosen()).toBe(advertiser.id);
  const select = (advertiserId: string) =>
    api.request('/v1/connect/tiktok-ads/advertisers/selection', {
      method: 'PUT',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ advertiserId }),
    });
  expect((await select('1')).status).toBe(400);
  await select(idleAdvertiser.id);
  expect(await chosen()).toBe(idleAdvertiser.id);
});
