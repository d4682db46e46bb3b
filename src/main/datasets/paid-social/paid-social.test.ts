import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { Hono } from 'hono';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { daysBetween } from '#common/days.ts';
import { sumOf } from '#common/figures.ts';
import type { CoreApiRequest } from '#common/main-process-questions.ts';
import { lastDaysIn } from '#common/time-zones.ts';
import { connectApi } from '#local-service/connect/routes.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { jsonBody, type ServerEnv } from '#server/http.ts';
import { createCompany, usdRate } from '../../../../demo/company.ts';
import { type ExchangeRateService, startExchangeRates } from '../../../../demo/exchange-rates.ts';
import { type MetaGraphService, startMetaGraph } from '../../../../demo/meta-graph.ts';
import { type SocialAccount, spendOf } from '../../../../demo/paid-social.ts';
import {
  startTikTokBusiness,
  type TikTokBusinessService,
} from '../../../../demo/tiktok-business.ts';

// The store's folder is settled when its module loads.
vi.stubEnv('ORVANTA_USER_DATA', mkdtempSync(path.join(tmpdir(), 'paid-social-')));

const api = new Hono<ServerEnv>()
  .use(jsonBody(100_000))
  .use(async (c, next) => {
    c.set('orvantaWebUser', { id: '1', email: 'maya@lanternrow.example' });
    await next();
  })
  .route('/', connectApi);

async function askApi(method: string, place: string, body?: unknown) {
  const headers = { 'content-type': 'application/json' };
  const sent = body !== undefined && { headers, body: JSON.stringify(body) };
  const answer = await api.request(place, { method, ...sent });
  return { ok: answer.ok, status: answer.status, data: await answer.json() };
}
vi.mock('#node/parent-process.ts', () => ({
  askMainProcess: (_: 'coreApi', { method, path: place, body }: CoreApiRequest) =>
    askApi(method, place, body),
}));

await testDatabase('hosted');
const { syncMetaAds } = await import('./meta-sync.ts');
const { syncTikTokAds } = await import('./tiktok-sync.ts');
const { readSnapshot } = await import('./snapshots.ts');
const { closeConnectorStore } = await import('#main/databases/connector-store.ts');

const company = createCompany({ days: 95, apps: 3 });
let meta: MetaGraphService;
let tiktok: TikTokBusinessService;
let rates: ExchangeRateService;
beforeAll(async () => {
  meta = await startMetaGraph(company);
  tiktok = await startTikTokBusiness(company, 700);
  rates = await startExchangeRates();
  const variables = { ...meta.variables, ...tiktok.variables, ...rates.variables };
  for (const [name, value] of Object.entries(variables)) {
    vi.stubEnv(name, value);
  }
});
beforeEach(() => meta.recover());
afterAll(async () => {
  closeConnectorStore();
  vi.unstubAllEnvs();
  await Promise.all([meta.close(), tiktok.close(), rates.close()]);
});

const connect = (network: string, credentials: object) =>
  askApi('POST', `/connect/${network}/credentials`, credentials);

const costOf = (account: SocialAccount, { from, to } = lastDaysIn('UTC', 90)) =>
  spendOf(company, account, account.campaigns, [from, to]);
const syncedSpend = (network: 'meta' | 'tiktok', level = 'campaign') =>
  readSnapshot(`${network}_ads_level_snapshots`, level)?.totals.spend;

test('a token that Meta refuses is no connection', async () => {
  expect(await connect('meta-ads', { accessToken: 'EAA' })).toMatchObject({
    status: 502,
    data: { error: { message: expect.stringMatching(/Invalid OAuth/), details: { kind: 'auth' } } },
  });
  await expect(syncMetaAds()).rejects.toThrow('Meta Ads is not connected.');
});

test('the synced spend is the account’s to the cent, and part of the accounts never passes for all', async () => {
  await connect('meta-ads', { accessToken: ` ${meta.accessToken} ` });
  expect(await syncMetaAds()).toMatchObject({ failures: [] });
  const [dollars, yen] = meta.accounts as [SocialAccount, SocialAccount];
  const warnings = () => readSnapshot('meta_ads_level_snapshots', 'ad')?.warnings;
  expect(warnings()).toEqual([expect.stringMatching(/^1 of 2 ad accounts: Lantern Row\. /)]);
  expect(syncedSpend('meta')).toBeCloseTo(costOf(dollars, lastDaysIn('America/New_York', 90)));
  expect(syncedSpend('meta', 'ad')).toBeCloseTo(
    costOf(dollars, lastDaysIn('America/New_York', 90)),
  );

  const adAccountIds = meta.accounts.map(({ id }) => `act_${id}`);
  await askApi('PUT', '/connect/meta-ads/ad-accounts/selection', { adAccountIds });
  meta.fail({ on: `act_${yen.id}/insights`, status: 500, times: 99 });
  await expect(syncMetaAds()).rejects.toThrow('Service temporarily unavailable');
  expect(syncedSpend('meta')).toBeCloseTo(costOf(dollars, lastDaysIn('America/New_York', 90)));

  // A closed account tells nothing more, whenever it is asked.
  meta.recover();
  const closed = JSON.stringify({ error: { message: '(#200) No permission.', code: 200 } });
  meta.fail({ on: `act_${yen.id}/insights`, status: 403, body: closed, times: 99 });
  expect((await syncMetaAds()).failures).toMatchObject([
    { message: expect.stringContaining('No permission') },
  ]);
  expect(warnings()).toEqual([]);
  expect(syncedSpend('meta')).toBeCloseTo(costOf(dollars, lastDaysIn('America/New_York', 90)));
});

test('what was spent in yen is told in the dollars of its days', async () => {
  const yen = meta.accounts[1] as SocialAccount;
  const adAccountIds = [`act_${yen.id}`];
  await askApi('PUT', '/connect/meta-ads/ad-accounts/selection', { adAccountIds });
  await syncMetaAds();
  const { from, to } = lastDaysIn('Asia/Tokyo', 90);
  const dollars = daysBetween(from, to).map(
    (day) => costOf(yen, { from: day, to: day }) / (usdRate('JPY', day) ?? 0),
  );
  expect(syncedSpend('meta')).toBeCloseTo(sumOf(dollars), 0);
});

test('TikTok’s figures are synced for the advertiser that its token was saved with', async () => {
  const { accessToken, advertiser } = tiktok;
  const answer = await connect('tiktok-ads', { accessToken, advertiserId: '1' });
  expect(answer).toMatchObject({ status: 502, data: { error: { code: 'TIKTOK_40001' } } });
  await connect('tiktok-ads', { accessToken, advertiserId: advertiser.id });
  expect(await syncTikTokAds()).toMatchObject({ failures: [] });
  expect(syncedSpend('tiktok')).toBeCloseTo(costOf(advertiser));
  // They come in three parts.
  const ads = readSnapshot('tiktok_ads_level_snapshots', 'ad')?.rows ?? [];
  expect(new Set(ads.map(({ id }) => id)).size).toBe(700);
  expect(sumOf(ads.map(({ spend }) => spend))).toBeCloseTo(costOf(advertiser));
});
