import { asSchema, type ToolSet } from 'ai';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import type { ExternalAction } from '#common/action-schemas.ts';
import { isoDaysAgo } from '#common/days.ts';
import {
  collectMetaAdsSummaries,
  collectTikTokAdsSummaries,
  formatAdNetworkSummaries,
} from '#integrations/ad-network-summaries.ts';
import { addressVariables } from '#node/service-addresses.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { createCompany } from '../../../demo/company.ts';
import { startMetaGraph } from '../../../demo/meta-graph.ts';
import { type SocialAccount, type SocialCampaign, spendOf } from '../../../demo/paid-social.ts';
import { startTikTokBusiness } from '../../../demo/tiktok-business.ts';
import { reviewAction } from '../actions/action-review.ts';
import {
  buildMetaAdsReadTools,
  buildMetaAdsWriteTools,
  buildTikTokAdsReadTools,
  buildTikTokAdsWriteTools,
} from './ask-tools-meta-and-tiktok-ads.ts';
import { queueChatProposal } from './ask-tools-proposals.ts';

const { db, client, clear } = await testDatabase();
const company = createCompany({ days: 95, apps: 2 });
const { ownerEmail } = company;
const [app, other] = company.apps;
const appId = app?.appleId ?? '';
const meta = await startMetaGraph(company);
const tiktok = await startTikTokBusiness(company);
const [dollars, yen] = meta.accounts as [SocialAccount, SocialAccount];
// Nobody knows the rates here.
const noRates = { 'exchange-rates': meta.address } as const;
const variables = { ...meta.variables, ...tiktok.variables, ...addressVariables(noRates) };
for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);

const advertiser = { advertiser_id: tiktok.advertiser.id, name: 'Row', currency: 'USD' };
const accounts: Record<string, object> = {
  meta_ads: {
    ownerEmail,
    accessToken: meta.accessToken,
    expiresAt: null,
    defaultAdAccountId: `act_${dollars.id}`,
    adAccounts: meta.accounts.map(({ id, ...account }) => ({
      ...{ ...account, id: `act_${id}` },
      selected: true,
    })),
  },
  tiktok_ads: {
    ownerEmail,
    accessToken: tiktok.accessToken,
    defaultAdvertiserId: advertiser.advertiser_id,
    advertisers: [advertiser],
  },
};
setStoreAccountSource({
  storeAccounts: async ({ provider }) =>
    (accounts[provider] ? [{ syncs: [], savedAt: null, ...accounts[provider] }] : []) as never,
  storeConnections: async () =>
    Object.keys(accounts).map((provider) => ({ provider, savedAt: null })) as never,
});
afterAll(async () => {
  vi.unstubAllEnvs();
  setStoreAccountSource(null);
  await Promise.all([meta.close(), tiktok.close()]);
});
beforeEach(async () => {
  await clear();
  const userId = '00000000-0000-4000-8000-000000000001';
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, ownerEmail]);
  await client.from('user_apps').insert(
    company.apps.map(({ appleId, name }) => ({
      ...{ user_id: userId, app_id: Number(appleId), store_app_id: appleId },
      ...{ product_group_id: appleId, app_name: name, platform: 'ios' },
    })),
  );
});

const context = { ownerEmail, appId };
const tools: ToolSet = {
  ...buildMetaAdsReadTools(context),
  ...buildMetaAdsWriteTools(context),
  ...buildTikTokAdsReadTools(context),
  ...buildTikTokAdsWriteTools(context),
};

async function call(name: string, given: object = {}) {
  const tool = tools[name];
  const input = await asSchema(tool?.inputSchema).validate?.(given);
  if (!input?.success) throw new Error(`${name} refuses ${JSON.stringify(given)}`);
  return tool?.execute?.(input.value, { toolCallId: '1', messages: [], context: undefined });
}

const costOf = (account: SocialAccount, campaigns: readonly SocialCampaign[], days: number) =>
  spendOf(company, account, campaigns, [isoDaysAgo(days), isoDaysAgo(1)]);
const promoting = (account: SocialAccount, name = app?.name) =>
  account.campaigns.filter((campaign) => campaign.app?.name === name);

test('Meta’s figures are those of the app alone, in the currency of each account', async () => {
  const found = await call('meta_ads_performance', { days: 28 });
  expect(found.adAccounts).toMatchObject([
    {
      currency: 'USD',
      totals: { spend: costOf(dollars, promoting(dollars), 28) },
      scope: expect.stringContaining(`${other?.name} · Installs → ${other?.name}`),
    },
    { currency: 'JPY', totals: { spend: costOf(yen, promoting(yen), 28) } },
  ]);
  const all = await call('meta_ads_performance', { appId: 'all', days: 28, limit: 1 });
  expect(all.adAccounts[0]).toMatchObject({
    totals: { spend: costOf(dollars, dollars.campaigns, 28) },
    count: dollars.campaigns.length,
    rows: [{ name: `${app?.name} · Installs` }],
  });
  const { adAccounts } = await call('meta_ads_campaigns');
  expect(adAccounts[1].campaigns).toMatchObject([{ dailyBudget: '¥14,900', lifetimeBudget: null }]);
});

test('a budget of 5,000 yen is approved as ¥5,000 and arrives as 5000', async () => {
  const [campaign] = yen.campaigns;
  const objectId = campaign?.id ?? '';
  const before = campaign?.budget.toLocaleString('en-US');
  const queued = await queueChatProposal({
    ...context,
    action: {
      ...{ type: 'meta_campaign_update', operation: 'set_budget', objectId, objectName: 'Japan' },
      ...{ dailyBudget: 5000, currency: 'USD', rationale: 'It pays.' },
    } as ExternalAction,
  });
  if (!queued.ok) throw new Error(queued.error);
  expect(queued.title).toBe('Meta budget → ¥5,000/day: Tidewatch · Japan');
  const { actionId } = queued;
  const { data: waiting } = await client.from('cofounder_actions').select('payload');
  expect(waiting).toMatchObject([{ payload: { presentBudget: `¥${before}` } }]);
  const outcome = await reviewAction({ ownerEmail, actionId, decision: 'approved' });
  expect(outcome).toMatchObject({ result: { status: 'applied', externalId: objectId } });
  expect(campaign?.budget).toBe(5000);
  const { data } = await client.from('cofounder_experiments').select('baseline');
  expect(data).toMatchObject([{ baseline: { spend: expect.any(Number), window: '14d' } }]);
});

test('no budget is proposed for a campaign whose ad sets or ad groups have theirs', async () => {
  const [onMeta] = promoting(dollars);
  const onTikTok = tiktok.advertiser.campaigns[5];
  const before = [onMeta, onTikTok].map((campaign) => campaign?.budget ?? 0);
  for (const campaign of [onMeta, onTikTok]) if (campaign) campaign.budget = 0;
  const change = { operation: 'set_budget', rationale: 'It pays.', currency: 'USD' };
  const propose = (action: object) =>
    queueChatProposal({ ...context, action: { ...change, ...action } as ExternalAction });
  const meta = { objectId: onMeta?.id, dailyBudget: 60 };
  await expect(
    propose({ type: 'meta_campaign_update', objectName: 'Installs', ...meta }),
  ).rejects.toThrow('no budget of its own on Meta');
  await expect(call('meta_ads_set_budget', meta)).rejects.toThrow('no budget of its own on Meta');
  await expect(
    propose({ type: 'tiktok_campaign_update', campaignId: onTikTok?.id, budget: 60 }),
  ).rejects.toThrow('its ad groups have theirs');
  expect([onMeta?.budget, onTikTok?.budget]).toEqual([0, 0]);
  for (const [place, campaign] of [onMeta, onTikTok].entries()) {
    if (campaign) campaign.budget = before[place] ?? 0;
  }
});

test('Meta gets a whole number of cents', async () => {
  const [campaign] = promoting(dollars);
  const payload = {
    ...{ type: 'meta_campaign_update', operation: 'set_budget', objectId: campaign?.id },
    dailyBudgetMinor: 1234.6,
  };
  const { data } = await client
    .from('cofounder_actions')
    .insert({
      ...{ owner_email: ownerEmail, app_id: appId, fingerprint: 'cents' },
      ...{ action_type: payload.type, payload },
    })
    .select('id')
    .single();
  await reviewAction({ ownerEmail, actionId: data.id, decision: 'approved' });
  expect(campaign?.budget).toBe(12.35);
});

test('a campaign of another app stays as it is', async () => {
  const [own] = promoting(dollars);
  const [others] = promoting(dollars, other?.name);
  await expect(
    call('meta_ads_set_status', { objectId: others?.id, status: 'PAUSED' }),
  ).rejects.toThrow(`it promotes ${other?.name}, not the current Orvanta product.`);
  await call('meta_ads_set_status', { objectId: own?.id, status: 'PAUSED' });
  expect([own?.status, others?.status]).toEqual(['PAUSED', 'ACTIVE']);
  expect(await call('meta_ads_set_budget', { objectId: own?.id, dailyBudget: 19.99 })).toEqual({
    ...{ ok: true, objectId: own?.id, dailyBudget: '$19.99', lifetimeBudget: 'unchanged' },
  });
  expect(own?.budget).toBe(19.99);
});

test('what TikTok cost in 90 days is the sum of all 1,200 campaigns', async () => {
  const { campaigns } = tiktok.advertiser;
  const found = await call('tiktok_ads_performance', { days: 90, limit: 2 });
  expect(found).toMatchObject({
    currency: 'USD',
    totals: { spend: costOf(tiktok.advertiser, campaigns, 90) },
    rows: [{ spend: expect.any(Number) }, {}],
  });

  const { app } = campaigns[3] ?? {};
  const ofApp = campaigns.filter((campaign) => campaign.app === app);
  const named = { name: ` ${app?.name.toUpperCase()}`, limit: 1 };
  expect(await call('tiktok_ads_performance', { days: 90, ...named })).toMatchObject({
    totals: { spend: costOf(tiktok.advertiser, ofApp, 90) },
  });
  expect(await call('tiktok_ads_campaigns', named)).toMatchObject({
    count: ofApp.length,
    campaigns: [{ campaign_name: expect.stringContaining(app?.name ?? '') }],
  });

  const campaignId = campaigns[3]?.id;
  await call('tiktok_ads_set_campaign_status', { campaignId, status: 'DISABLE' });
  await call('tiktok_ads_set_campaign_budget', { campaignId, budget: 70 });
  expect(campaigns[3]).toMatchObject({ status: 'PAUSED', budget: 70 });
});

test('a deleted campaign has cost its money all the same', async () => {
  const [onMeta] = promoting(dollars);
  const [onTikTok] = tiktok.advertiser.campaigns;
  if (!onMeta || !onTikTok) throw new Error('there are no campaigns');
  const spent = async () => {
    const period = { appId: 'all', days: 7 };
    const { adAccounts } = await call('meta_ads_performance', period);
    const { totals, rows } = await call('tiktok_ads_performance', { days: 7 });
    return [adAccounts[0].totals.spend, totals.spend, rows.map(({ name }: SocialCampaign) => name)];
  };
  const before = await spent();
  for (const campaign of [onMeta, onTikTok]) campaign.status = 'DELETED';
  expect(await spent()).toEqual(before);
  for (const campaign of [onMeta, onTikTok]) campaign.status = 'ACTIVE';
});

test('briefings read what each network cost, and what no sum may hold', async () => {
  const text = formatAdNetworkSummaries(await collectMetaAdsSummaries(context));
  expect(text).toMatch(
    /^- this app's campaigns in the ad account .* 30d \$[\d,]+ → [\d,]+ installs \(CPI \$/m,
  );
  expect(text).toMatch(/ JPY → .* leave it out of unit economics: nobody knows/);
  expect(formatAdNetworkSummaries(await collectTikTokAdsSummaries(ownerEmail))).toMatch(
    /the whole ad account "Row".* the account pays for several products/,
  );
  expect(formatAdNetworkSummaries([])).toBeNull();
});
