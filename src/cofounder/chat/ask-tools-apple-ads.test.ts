import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { asSchema, type ToolSet } from 'ai';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { ExternalAction } from '#common/action-schemas.ts';
import { isoDaysAgo } from '#common/days.ts';
import { collectAppleAdsSummary, formatAppleAdsSummary } from '#integrations/apple-ads/summary.ts';
import { addressVariables } from '#node/service-addresses.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { type AppleAdsService, startAppleAds } from '../../../demo/apple-ads.ts';
import { campaignsOf, createCompany } from '../../../demo/company.ts';
import { withBudgets } from '../actions/ad-budgets.ts';
import { AppleAdsWriteProvider } from '../actions/executors/apple-ads.ts';
import { buildAppleAdsReadTools } from './ask-tools-apple-ads-read.ts';
import { buildAppleAdsWriteTools } from './ask-tools-apple-ads-write.ts';
import { queueChatProposal } from './ask-tools-proposals.ts';

const { db, clear } = await testDatabase();
const ownerEmail = 'maya@example.com';
const company = createCompany({ days: 2, apps: 2 });
const [app, other] = company.apps;
const [brand, discovery] = campaignsOf(company);
const tools: ToolSet = {
  ...buildAppleAdsReadTools({ ownerEmail, appId: app?.appleId ?? '' }),
  ...buildAppleAdsWriteTools({ ownerEmail }),
};
let apple: AppleAdsService;

async function call(name: string, given: object = {}) {
  const tool = tools[name];
  const input = await asSchema(tool?.inputSchema).validate?.(given);
  if (!input?.success) throw new Error(`${name} refuses ${JSON.stringify(given)}`);
  return tool?.execute?.(input.value, { toolCallId: '1', messages: [], context: undefined });
}

beforeAll(async () => {
  vi.stubEnv('ORVANTA_USER_DATA', mkdtempSync(path.join(tmpdir(), 'ads-tools-')));
  apple = await startAppleAds(company, { currency: 'EUR' });
  // Nobody knows the rates here.
  const noRates = addressVariables({ 'exchange-rates': apple.address });
  for (const [name, value] of Object.entries({ ...apple.variables, ...noRates })) {
    vi.stubEnv(name, value);
  }
  const account = { ...apple.credentials, syncs: [], savedAt: null };
  setStoreAccountSource({
    storeAccounts: async ({ provider }) =>
      (provider === 'apple_search_ads' ? [account] : []) as never,
    storeConnections: async () => [],
  });
});
afterAll(async () => {
  setStoreAccountSource(null);
  vi.unstubAllEnvs();
  await apple.close();
});
beforeEach(async () => {
  await clear();
  await db.exec(`
    insert into apple_ads_campaign_daily_metrics (owner_email, metric_date, campaign_id,
        campaign_name, app_adam_id, status, currency, impressions, taps, installs, spend)
      values ('${ownerEmail}', current_date - 1, '1', 'Brand', '${app?.appleId}', 'PAUSED', 'EUR', 1000, 50, 0, 12.5),
        ('${ownerEmail}', current_date - 9, '1', 'Old name', '${app?.appleId}', 'ENABLED', 'EUR', 1000, 50, 5, 7.5),
        ('${ownerEmail}', current_date - 1, '2', 'Elsewhere', '${other?.appleId}', 'ENABLED', 'EUR', 10, 5, 1, 90),
        ('${ownerEmail}', current_date - 60, '3', 'Long ago', '${app?.appleId}', 'ENABLED', 'EUR', 10, 5, 1, 90);
    insert into apple_ads_keyword_daily_metrics (owner_email, metric_date, campaign_id, keyword_id,
        keyword, installs, spend)
      values ('${ownerEmail}', current_date, '1', 'k1', 'tide', 4, 8),
        ('${ownerEmail}', current_date, '1', 'k2', 'moon', 0, 30),
        ('${ownerEmail}', current_date, '2', 'k3', 'plant', 1, 5);
    insert into apple_ads_search_term_daily_metrics (owner_email, metric_date, campaign_id,
        campaign_name, search_term, match_source, country_or_region, installs, spend)
      values ('${ownerEmail}', current_date, '1', 'Brand', 'free', 'AUTO', 'US', 0, 9),
        ('${ownerEmail}', current_date, '1', 'Brand', 'free', 'TARGETED', 'US', 0, 1),
        ('${ownerEmail}', current_date, '1', 'Brand', 'free', 'AUTO', 'DE', 1, 4),
        ('${ownerEmail}', current_date, '1', 'Brand', 'Unknown search term', 'AUTO', 'US', 0, 99)`);
});

test('campaigns are told for the app of the conversation, as they are now', async () => {
  expect(await call('apple_ads_campaigns')).toMatchObject({
    appFilter: app?.appleId,
    totals: { currency: 'EUR', spend: 20, installs: 5, cpi: 4, ctrPct: 5, cvrPct: 5 },
    campaigns: [{ campaignId: '1', name: 'Brand', status: 'PAUSED', currency: 'EUR', cpt: 0.2 }],
  });
  expect(await call('apple_ads_campaigns', { appId: 'all' })).toMatchObject({ count: 2 });
  expect(await call('apple_ads_campaigns', { appId: '7' })).toMatchObject({ count: 0 });
});

test.each([
  ['spend', ['moon', 'tide', 'plant']],
  ['installs', ['tide', 'plant', 'moon']],
  ['cpi', ['plant', 'tide', 'moon']],
])('keywords by %s', async (sort, expected) => {
  const { keywords } = (await call('apple_ads_keyword_performance', { sort, appId: 'all' })) as {
    keywords: { keyword: string }[];
  };
  expect(keywords.map(({ keyword }) => keyword)).toEqual(expected);
});

test('keywords, search terms and returns are those of the app that the question is about', async () => {
  const keywords = await call('apple_ads_keyword_performance');
  expect(keywords).toMatchObject({ appFilter: app?.appleId, count: 2 });
  const others = { appId: other?.appleId };
  expect(await call('apple_ads_keyword_performance', others)).toMatchObject({
    keywords: [{ keyword: 'plant' }],
  });
  expect(await call('apple_ads_search_terms', others)).toMatchObject({ searchTerms: [] });
});

test('what was spent, and on which keywords, is told of the days that are asked for', async () => {
  const days = { from: isoDaysAgo(62), to: isoDaysAgo(31) };
  const found = await call('apple_ads_keyword_performance', days);
  expect(found).toMatchObject({ to: days.to, keywords: [] });
  const told = { searchTerms: [], covers: '0 of 32 days' };
  expect(await call('apple_ads_search_terms', days)).toMatchObject(told);
});

test('search terms that only cost money, without those that Apple keeps to itself', async () => {
  const all = await call('apple_ads_search_terms', { limit: 2 });
  expect(all).toMatchObject({
    count: 3,
    searchTerms: [
      { searchTerm: '(unknown)', spend: 99 },
      { searchTerm: 'free', country: 'US', spend: 10, installs: 0 },
    ],
  });
  const wasteful = await call('apple_ads_search_terms', { onlyWasteful: true });
  expect(wasteful).toMatchObject({
    count: 1,
    searchTerms: [{ searchTerm: 'free', country: 'US' }],
  });
  const none = await call('apple_ads_search_terms', { onlyWasteful: true, campaignId: '2' });
  expect(none).toMatchObject({ count: 0, searchTerms: [] });
});

test('the block of a prompt names the ids that actions take, in the money of the account', async () => {
  const summary = await collectAppleAdsSummary(ownerEmail, app?.appleId ?? '');
  expect(summary).toMatchObject({ currency: 'EUR', spend7d: 12.5, spendPrior7d: 7.5 });
  expect(formatAppleAdsSummary(summary)).toBe(
    [
      `## Apple Search Ads (paid acquisition, 30d: ${isoDaysAgo(30)} to ${isoDaysAgo(1)})`,
      'Totals (30d): spend EUR 20.00 | installs 5 | avg CPI EUR 4.00 | 7d spend EUR 12.50 vs prior 7d EUR 7.50 (+67%)',
      'Campaigns (by spend):',
      '- Brand (campaignId 1) [PAUSED]: EUR 20.00 → 5 installs (CPI EUR 4.00, CVR 5%)',
      'Wasteful search terms (spend, 0 installs — negative-keyword candidates):',
      '- "free" [US] EUR 10.00 (0 taps) · Brand',
    ].join('\n'),
  );
  expect(await collectAppleAdsSummary(ownerEmail, '7')).toBeNull();
});

test('campaigns and keywords are changed at once', async () => {
  const campaignId = brand?.id;
  const adGroupId = brand?.adGroups[0]?.id;
  expect(await call('apple_ads_set_campaign', { campaignId })).toEqual({
    error: 'Provide a status and/or a dailyBudgetAmount to change.',
  });
  expect(
    await call('apple_ads_set_campaign', { campaignId, dailyBudgetAmount: 50, currency: 'eur' }),
  ).toEqual({ ok: true, campaignId, status: 'unchanged', dailyBudget: '50 EUR' });
  const keywords = [
    { text: ' sea ', bidAmount: 2 },
    { text: 'tides', bidAmount: 1 },
  ];
  expect(await call('apple_ads_add_keywords', { campaignId, adGroupId, keywords })).toMatchObject({
    ok: true,
    added: 2,
  });
  expect(apple.campaigns[0]?.adGroups[0]?.keywords.at(-2)).toMatchObject({ text: 'sea', bid: 2 });
  const [keyword] = brand?.adGroups[0]?.keywords ?? [];
  const bid = { campaignId, keywordId: keyword?.id, bidAmount: 9 };
  expect(await call('apple_ads_set_keyword_bid', bid)).toMatchObject({ bid: '9 EUR' });

  const synced =
    "update apple_ads_campaign_daily_metrics set campaign_id = $1 where campaign_id = '2'";
  await db.query(synced, [campaignId]);
  await call('apple_ads_set_campaign', { campaignId, status: 'PAUSED' });
  const { campaigns } = await call('apple_ads_campaigns', { appId: 'all' });
  expect(campaigns).toContainEqual(expect.objectContaining({ campaignId, status: 'PAUSED' }));
});

// Approved actions

const approve = (action: object) =>
  AppleAdsWriteProvider.execute(
    { rationale: 'It only costs money.', ...action } as never,
    { ownerEmail },
    {},
  );

test('an approved campaign may be named, as long as only one bears the name', async () => {
  await db.exec(`
    update apple_ads_campaign_daily_metrics set campaign_id = '${discovery?.id}' where campaign_id = '2';
    update apple_ads_campaign_daily_metrics set campaign_name = 'Brand' where campaign_id = '3'`);
  const pause = { type: 'asa_campaign_update', operation: 'pause' };
  const named = (name: string) => approve({ ...pause, campaignId: name, campaignName: name });
  expect(await named('Elsewhere')).toEqual({ success: true, externalId: discovery?.id });
  expect(apple.campaigns.find(({ id }) => id === discovery?.id)?.status).toBe('PAUSED');
  expect(await named('Brand')).toMatchObject({ error: expect.stringContaining('2 campaigns') });
  expect(await named('Nowhere')).toMatchObject({ error: expect.stringContaining('no campaign') });
});

test('beside a new budget stands the one that the campaign has now', async () => {
  const budget = { operation: 'set_budget', dailyBudgetAmount: '9000', presentBudget: '$1' };
  const action = { type: 'asa_campaign_update', campaignId: discovery?.id, ...budget };
  expect(await withBudgets(ownerEmail, action as ExternalAction)).toMatchObject({
    presentBudget: `€${discovery?.dailyBudget}`,
    currency: 'EUR',
  });
});

test('only negative keywords that a campaign lacks are proposed', async () => {
  const keywords = ['Wallpaper', 'ocean'].map((text) => ({ text, matchType: 'EXACT' }));
  const action = { type: 'asa_add_negative_keywords', campaignId: brand?.id };
  const propose = (wanted: object[]) =>
    withBudgets(ownerEmail, { ...action, keywords: wanted } as ExternalAction);
  expect(await propose(keywords)).toMatchObject({ keywords: [{ text: 'ocean' }] });
  await expect(propose(keywords.slice(0, 1))).rejects.toThrow('these negative keywords already');
});

test('beside a new bid stands the one that Apple has, whatever a model takes for it', async () => {
  const [group] = discovery?.adGroups ?? [];
  const [keyword] = group?.keywords ?? [];
  const bid = { keywordId: keyword?.id, proposedBid: '3', currentBid: '99', currency: 'USD' };
  const action = { type: 'asa_keyword_bid_update', campaignId: discovery?.id, ...bid };
  expect(await withBudgets(ownerEmail, action as ExternalAction)).toMatchObject({
    currentBid: String(keyword?.bid),
    proposedBid: '3',
    currency: 'EUR',
  });
  const same = { ...action, proposedBid: String(keyword?.bid) } as ExternalAction;
  expect(
    await queueChatProposal({ ownerEmail, appId: app?.appleId ?? '', action: same }),
  ).toMatchObject({
    ok: false,
    error: expect.stringContaining('like that already'),
  });
});

test('the ad groups and bids of a campaign are known before anybody has seen its ads', async () => {
  const [group] = discovery?.adGroups ?? [];
  const found = await call('apple_ads_keyword_performance', { campaignId: discovery?.id });
  expect(found).toMatchObject({
    keywords: [],
    targeting: {
      adGroups: [{ adGroupId: group?.id, name: group?.name }],
      keywordCount: group?.keywords.length,
    },
  });
  expect(found.targeting.keywords[0]).toMatchObject({
    keywordId: group?.keywords[0]?.id,
    bid: { amount: String(group?.keywords[0]?.bid), currency: 'EUR' },
  });
});

test.each(['0', 'abc', ' ', undefined])('a budget of %s is none', async (dailyBudgetAmount) => {
  const action = { type: 'asa_campaign_update', operation: 'set_budget', campaignId: '1' };
  expect(await approve({ ...action, dailyBudgetAmount })).toMatchObject({
    error: 'set_budget requires a positive dailyBudgetAmount.',
  });
});

test('of five negative keywords one is there already: four are added, the fifth is named', async () => {
  const keywords = ['wallpaper', 'free', 'games', 'ringtone', 'theme'].map((text) => ({
    text,
    matchType: 'EXACT',
  }));
  const action = { type: 'asa_add_negative_keywords', campaignId: discovery?.id, keywords };
  expect(await approve(action)).toMatchObject({
    success: true,
    detail:
      '4 of 5 negative keywords were added. Apple refused "wallpaper" (The keyword "wallpaper" exists already).',
  });
  expect(await approve(action).catch((error: Error) => error.message)).toContain('exists already');
});
