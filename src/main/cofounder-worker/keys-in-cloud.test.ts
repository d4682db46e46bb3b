import { Hono } from 'hono';
import { afterAll, expect, test, vi } from 'vitest';
import { registerCofounderRoutes } from '#cofounder/api/routes.ts';
import type { StoreAccount } from '#common/store-accounts.ts';
import { getAscCredentialsFull } from '#integrations/app-store-connect/credentials.ts';
import { getAllRevenueCatCredentialsFull } from '#integrations/revenuecat/credentials.ts';
import { createCloud } from '#main/account/cloud.ts';
import { takeNotices } from '#node/notices.ts';
import { errorHandler } from '#server/api/errors.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { jsonBody, type ServerEnv } from '#server/http.ts';
import { setCofounderJobRunner } from '#server/jobs.ts';
import { createCompany } from '../../../demo/company.ts';
import { startRevenueCat } from '../../../demo/revenuecat.ts';
import { createKeysInCloud } from './keys-in-cloud.ts';

const ownerEmail = 'maya@lanternrow.example';
const claims = Buffer.from(JSON.stringify({ sub: 'user', email: ownerEmail }));
const revenueCat = await startRevenueCat(createCompany({ days: 2 }), 1);
for (const [name, value] of Object.entries(revenueCat.variables)) vi.stubEnv(name, value);
afterAll(() => revenueCat.close());
const { client } = await testDatabase('hosted');

const started: unknown[] = [];
setCofounderJobRunner({
  kind: 'local',
  supports: () => true,
  trigger: async (task, payload) => {
    started.push([task, payload]);
    return { id: 'job' };
  },
});

const service = new Hono<ServerEnv>().use(jsonBody(1e5)).onError(errorHandler);
registerCofounderRoutes(service, async (c, next) => {
  c.set('orvantaWebUser', { id: 'user', email: ownerEmail });
  await next();
});

const saved: Record<string, object[]> = {};
let isReachable = true;
const { list, keep, follow } = createKeysInCloud({
  storeAccounts: async ({ provider }) => (saved[provider] ?? []) as StoreAccount[],
  accessToken: async () => `.${claims.toString('base64url')}.`,
  cloud: createCloud({
    callAuthenticatedWebApi: async ({ method, path, body, workspaceId }) => {
      expect(workspaceId).toBeNull();
      if (!isReachable) throw new Error('Orvanta could not be reached.');
      const headers = { 'content-type': 'application/json' };
      const sent = method === 'GET' ? {} : { headers, body: JSON.stringify(body) };
      const reply = await service.request(path, { method, ...sent });
      return { ok: reply.ok, status: reply.status, data: await reply.json() };
    },
  }),
});

test('the cloud has a key from when its owner says so until it is removed', async () => {
  const key = { issuerId: 'issuer', keyId: 'K1', privateKey: 'first key', vendorNumber: '88' };
  saved.app_store_connect = [{ ...key, savedAt: null, syncs: [] }];
  await follow('app_store_connect');
  expect(await list()).toEqual([]);

  await keep('app_store_connect', true);
  expect(await list()).toEqual(['app_store_connect']);
  expect(await getAscCredentialsFull(ownerEmail)).toEqual({ ownerEmail, ...key });
  expect(started).toEqual([['store-account-sync', { ownerEmail, account: 'apple' }]]);
  const { data: rows } = await client.from('asc_credentials').select();
  expect(JSON.stringify(rows)).not.toContain('first key');

  saved.app_store_connect = [{ ...key, privateKey: 'second key' }];
  await follow('app_store_connect');
  expect(await getAscCredentialsFull(ownerEmail)).toMatchObject({ privateKey: 'second key' });

  saved.app_store_connect = [];
  isReachable = false;
  await follow('app_store_connect');
  expect(takeNotices()).toEqual([expect.stringContaining('could not be reached')]);
  isReachable = true;
  await follow('app_store_connect');
  expect(await list()).toEqual([]);
  expect(await getAscCredentialsFull(ownerEmail)).toBeNull();
});

test('of several projects those go whose keys are gone, and a refused key is told', async () => {
  const projects = revenueCat.projects.map(({ secretKey }) => ({
    ...{ secretKey, projectId: null, projectName: null },
  }));
  saved.revenuecat = projects;
  await keep('revenuecat', true);
  const keysThere = async () =>
    (await getAllRevenueCatCredentialsFull(ownerEmail)).map(({ secretKey }) => secretKey);
  expect(await keysThere()).toEqual(projects.map(({ secretKey }) => secretKey));
  saved.revenuecat = projects.slice(1);
  await follow('revenuecat');
  expect(await keysThere()).toEqual(projects.slice(1).map(({ secretKey }) => secretKey));
  saved.revenuecat = [{ ...projects[0], secretKey: 'sk_unknown' }];
  await expect(keep('revenuecat', true)).rejects.toThrow(/RevenueCat/);
});
