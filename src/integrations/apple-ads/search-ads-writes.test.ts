import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type AppleAdsService, startAppleAds } from '../../../demo/apple-ads.ts';
import { campaignsOf, createCompany } from '../../../demo/company.ts';
import {
  createAppleSearchAdsNegativeKeywords,
  createAppleSearchAdsTargetingKeywords,
  deleteNegativeKeywords,
  describeRefused,
  recommendAppleSearchAdsTargetingKeywords,
  updateAppleSearchAdsAdGroup,
  updateAppleSearchAdsCampaign,
  updateAppleSearchAdsTargetingKeywords,
  updateNegativeKeywords,
} from './search-ads-writes.ts';

let apple: AppleAdsService;
const company = createCompany({ days: 1 });
const [brand] = campaignsOf(company);
const campaignId = brand?.id ?? '';
const group = brand?.adGroups[0];
const own = () => apple.campaigns.find(({ id }) => id === campaignId);

beforeAll(async () => {
  apple = await startAppleAds(company);
  for (const [name, value] of Object.entries(apple.variables)) vi.stubEnv(name, value);
});
beforeEach(() => {
  apple.requests.length = 0;
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await apple.close();
});

test('a campaign is paused and gets another budget; a refusal keeps its words', async () => {
  const dailyBudgetAmount = { amount: '75', currency: 'USD' };
  const { data } = await updateAppleSearchAdsCampaign(apple.credentials, campaignId, {
    status: 'PAUSED',
    dailyBudgetAmount,
  });
  expect(data).toMatchObject({ status: 'PAUSED', dailyBudgetAmount });
  expect(own()).toMatchObject({ status: 'PAUSED', dailyBudget: 75 });

  await expect(
    updateAppleSearchAdsCampaign(apple.credentials, campaignId, {
      dailyBudgetAmount: { amount: '75', currency: 'EUR' },
    }),
  ).rejects.toThrow('The currency of the ad account is USD.');
  await expect(
    updateAppleSearchAdsCampaign(apple.credentials, campaignId, { name: ' ' }),
  ).rejects.toMatchObject({ code: 'ASA_INVALID_UPDATE' });
});

test('a new bid keeps the strategy of its ad group', async () => {
  const defaultBidAmount = { amount: '2', currency: 'USD' };
  await updateAppleSearchAdsAdGroup(apple.credentials, group?.id ?? '', { defaultBidAmount });
  expect(apple.requests.filter((one) => one.includes('/adgroups/'))).toEqual([
    `GET /v1/adgroups/${group?.id}`,
    `PUT /v1/adgroups/${group?.id}`,
  ]);
});

test('of many keywords Apple takes what it can, and the others are named', async () => {
  const keywords = ['wallpaper', 'free', 'ringtone'].map((text) => ({
    text,
    matchType: 'EXACT' as const,
  }));
  const add = () =>
    createAppleSearchAdsNegativeKeywords(apple.credentials, { campaignId }, keywords);
  const added = await add();
  expect(added.data).toMatchObject([{ text: 'free' }, { text: 'ringtone' }]);
  expect(describeRefused(added)).toBe('"wallpaper" (The keyword "wallpaper" exists already)');
  // Once more nothing is left to take, which is no success.
  await expect(add()).rejects.toThrow('The keyword "free" exists already.');

  const ids = added.data.map(({ id }) => Number(id));
  await updateNegativeKeywords(apple.credentials, [{ id: ids[0] ?? 0, status: 'PAUSED' }]);
  expect(apple.negativeKeywords.find(({ id }) => id === ids[0])?.status).toBe('PAUSED');
  const gone = await deleteNegativeKeywords(apple.credentials, [...ids, 12]);
  expect([gone.data.length, gone.refused.length]).toEqual([2, 1]);
});

test('keywords are added to an ad group, and change their bid or go', async () => {
  const bidAmount = { amount: '1.25', currency: 'USD' };
  const { data } = await createAppleSearchAdsTargetingKeywords(apple.credentials, group?.id ?? '', [
    { text: 'spring tide', matchType: 'EXACT', bidAmount },
  ]);
  const [first, second] = group?.keywords ?? [];
  await updateAppleSearchAdsTargetingKeywords(apple.credentials, [
    { id: Number(data[0]?.id), bidAmount: { ...bidAmount, amount: '3' } },
    { id: first?.id ?? '', deleted: true },
  ]);
  const kept = own()?.adGroups[0]?.keywords ?? [];
  expect(kept.map(({ id }) => id)).not.toContain(first?.id);
  expect(kept.at(-1)).toMatchObject({ text: 'spring tide', bid: 3 });
  await expect(
    updateAppleSearchAdsTargetingKeywords(apple.credentials, [{ id: second?.id ?? '' }]),
  ).rejects.toThrow('Each keyword update needs a bidAmount or status');
});

test("suggestions are for the campaign's app in its countries", async () => {
  const found = await recommendAppleSearchAdsTargetingKeywords(apple.credentials, campaignId);
  expect(found.data[0]).toMatchObject({ matchType: 'EXACT', popularity: expect.any(Number) });
});
