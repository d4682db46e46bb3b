import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { ownRankRoutes } from '#common/api/keywords.ts';
import { createCompany } from '../../demo/company.ts';
import { startWebApi, type WebApiService } from '../../demo/web-api.ts';
import { orvantaApiFetch, setOrvantaApiTransport } from './web-api.ts';

let service: WebApiService;
const company = createCompany({ apps: 1, days: 3 });

beforeAll(async () => {
  service = await startWebApi(company);
});
afterEach(() => {
  service.recover();
  service.requests.length = 0;
});
afterAll(() => service.close());

const appId = company.apps[0]?.appleId ?? '';
const ask = () =>
  orvantaApiFetch(ownRankRoutes.getVisibility, { appId, country: 'us' }, 'owner@a.test');

test('an answer is its payload; a token is asked for each time, since it runs out', async () => {
  setOrvantaApiTransport({ baseUrl: service.address, headers: service.headers });
  expect(await ask()).toMatchObject({ score: 40 });
  service.expireTokens();
  service.fail({ status: 503 });
  expect(await ask()).toMatchObject({ score: 40 });
  expect(service.requests).toHaveLength(3);
});

test('every failure is null, and without a credential nothing is sent', async () => {
  const { headers } = service;
  const old = headers();
  service.expireTokens();
  setOrvantaApiTransport({ baseUrl: service.address, headers: () => old });
  expect(await ask()).toBeNull();
  setOrvantaApiTransport({ baseUrl: service.address, headers });
  service.fail({ status: 200, body: '<html>' });
  expect(await ask()).toBeNull();
  expect(service.requests).toHaveLength(2);
  setOrvantaApiTransport({ baseUrl: service.address, headers: () => null });
  expect(await ask()).toBeNull();
  setOrvantaApiTransport(null);
  expect(await ask()).toBeNull();
  expect(service.requests).toHaveLength(2);
});
