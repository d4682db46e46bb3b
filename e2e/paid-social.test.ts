import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { lastDaysIn } from '#common/time-zones.ts';
import { createCompany } from '../demo/company.ts';
import { type OutsideServices, startOutsideServices } from '../demo/outside-services.ts';
import { type SocialAccount, spendOf } from '../demo/paid-social.ts';
import { filesWith, type Instance, startInstance } from './harness.ts';
import { partsOf } from './screen.ts';

const company = createCompany({ days: 95 });
const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-paid-social-'));
let outside: OutsideServices;
let instance: Instance;

beforeAll(async () => {
  outside = await startOutsideServices({ company, customersPerProject: 5 });
  instance = await startInstance({ folder, outside });
});
afterAll(async () => {
  await instance?.stop();
  await outside?.close();
  rmSync(folder, { recursive: true, force: true });
});

const { button, main } = partsOf(() => instance.page);

async function openMetaAds() {
  await button('Ads Intelligence').click();
  await instance.page.getByRole('tab', { name: 'Meta Ads' }).click();
}

function costOf(account: SocialAccount | undefined, timeZone = 'America/New_York') {
  const { from, to } = lastDaysIn(timeZone, 90);
  return account ? spendOf(company, account, account.campaigns, [from, to]) : Number.NaN;
}
const syncedSpend = async () =>
  (await instance.call('getMetaAdsIntelligenceLocal', { level: 'campaign' }))?.totals.spend;

test('a pasted token brings Meta’s figures to the cent, and lies in clear in no file', async () => {
  const { metaAds, tiktokAds } = outside;
  await openMetaAds();
  await button(/Connect Meta/, main()).click();
  const token = instance.page.getByLabel('Access token');
  await token.first().fill(metaAds.accessToken);
  await button('Connect Meta Ads').click();
  await instance.page.getByText('Ad accounts to work with').waitFor();
  await token.fill(tiktokAds.accessToken);
  await instance.page.getByLabel('Advertiser ID').fill(tiktokAds.advertiser.id);
  await button('Connect TikTok Ads').click();
  await main().getByText('Lantern Row TikTok').waitFor();

  await instance.call('runLocalSync', { provider: 'meta_ads', capability: 'ads' });
  await expect.poll(syncedSpend).toBeCloseTo(costOf(metaAds.accounts[0]), 2);
  await instance.stop();
  expect(filesWith(folder, [metaAds.accessToken, tiktokAds.accessToken])).toEqual([]);

  instance = await startInstance({ folder, environment: outside.variables });
  expect(await syncedSpend()).toBeCloseTo(costOf(metaAds.accounts[0]), 2);
  await openMetaAds();
  await main().getByRole('row').filter({ hasText: 'Newsletter sign-ups' }).waitFor();
});

test('a budget of 5,000 yen reads ¥5,000 where it is approved, and arrives as 5000', async () => {
  const [campaign] = outside.metaAds.accounts[1]?.campaigns ?? [];
  await button('Settings').click();
  await button('Ads integrations').click();
  await instance.page.getByLabel('Lantern Row Japan').check();
  await button('Back').click();
  await button('Launchmate').click();
  await button('Chat', main().getByRole('navigation', { name: 'Co-founder' })).click();
  const ask = async (question: string) => {
    await instance.page.getByLabel('Question').fill(question);
    await instance.page.keyboard.press('Enter');
  };
  await ask('Set the daily budget of Tidewatch · Japan to 5,000');
  await main().getByText('Meta budget → ¥5,000/day').waitFor();
  await button('Approve').click();
  await expect.poll(() => campaign?.budget).toBe(5000);

  await ask('What did TikTok cost in the last 90 days?');
  const cost = costOf(outside.tiktokAds.advertiser, 'UTC');
  await main()
    .getByText(cost.toLocaleString('en', { style: 'currency', currency: 'USD' }))
    .waitFor();
  expect(instance.problems).toEqual([]);
});
