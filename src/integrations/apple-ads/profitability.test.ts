import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { cache } from '#server/cache.ts';
import { type AppStoreLookupService, startAppStoreLookup } from '../../../demo/app-store-lookup.ts';
import { type AppleAdsService, startAppleAds } from '../../../demo/apple-ads.ts';
import { adDay, adRevenue, campaignsOf, createCompany } from '../../../demo/company.ts';
import { type RevenueCatService, startRevenueCat } from '../../../demo/revenuecat.ts';
import { getRoaspilotPlaybookStatus, getRoaspilotRecommendations } from './playbook.ts';
import { getAppleAdsProfitability } from './profitability.ts';

const company = createCompany({ days: 20, apps: 2, countries: 3 });
const window = { from: company.firstDay, to: company.lastDay };
const campaigns = campaignsOf(company);
let apple: AppleAdsService;
let revenueCat: RevenueCatService;
let appStore: AppStoreLookupService;

beforeAll(async () => {
  vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'profitability-')));
  apple = await startAppleAds(company);
  revenueCat = await startRevenueCat(company, 2);
  appStore = await startAppStoreLookup(company);
  for (const { variables } of [apple, revenueCat, appStore]) {
    for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
  }
});
beforeEach(() => cache.clear());
// What several servers share comes back to them as JSON.
const get = cache.get.bind(cache);
vi.spyOn(cache, 'get').mockImplementation(async (...asked) =>
  JSON.parse(JSON.stringify(await get(...asked))),
);
afterAll(async () => {
  vi.unstubAllEnvs();
  await Promise.all([apple, revenueCat, appStore].map((service) => service.close()));
});

const accounts = (...places: number[]) => ({
  credentials: apple.credentials,
  revenueCat: places.flatMap((place) => {
    const project = revenueCat.projects[place];
    return project
      ? [
          {
            ownerEmail: 'maya@example.com',
            secretKey: project.secretKey,
            projectId: project.id,
            projectName: project.name,
          },
        ]
      : [];
  }),
});

const expected = campaigns.map((campaign) => {
  const keywords = campaign.adGroups.flatMap((group) => group.keywords);
  const sum = (value: (keyword: (typeof keywords)[number], day: string) => number) =>
    keywords.flatMap((keyword) => company.days.map((day) => value(keyword, day)));
  const total = (values: number[]) => values.reduce((all, value) => all + value, 0);
  return {
    name: campaign.name,
    spend: total(
      sum((keyword, day) =>
        total(campaign.countries.map((country) => adDay(campaign, keyword, country, day).spend)),
      ),
    ),
    revenue: total(sum((keyword, day) => adRevenue(campaign, keyword, day))),
  };
});

test('every campaign is set off against the revenue of its own app', async () => {
  const { rows, meta, totals } = await getAppleAdsProfitability({
    ...accounts(0, 1),
    ...window,
    level: 'campaign',
  });
  for (const { name, spend, revenue } of expected) {
    const row = rows.find((one) => one.name === name);
    expect(row?.spend).toBeCloseTo(spend, 0);
    expect(row?.revenue).toBeCloseTo(revenue, 0);
  }
  expect(totals.roas).toBeGreaterThan(0);
  expect(meta).toMatchObject({ appleReport: 'campaigns', warnings: [] });

  const asked = apple.requests.length;
  await getAppleAdsProfitability({ ...accounts(0, 1), ...window, level: 'campaign' });
  expect(apple.requests).toHaveLength(asked);
});

test("without its project's key an app's revenue is unknown, and nothing of it is to be stopped", async () => {
  const request = { ...accounts(0), ...window, level: 'keyword' as const };
  const { rows, meta } = await getAppleAdsProfitability(request);
  const foreign = rows.filter(({ campaignName }) => campaignName.startsWith('Pocket Orchard'));
  expect(foreign.length).toBeGreaterThan(0);
  expect(foreign.every(({ revenue }) => revenue === null)).toBe(true);
  expect(meta.warnings.join()).toContain('Revenue is unknown for Pocket Orchard');

  const { recommendations, failures, reviewGate } = await getRoaspilotRecommendations({
    ...accounts(0),
    isSynced: true,
    appId: company.apps[0]?.appleId,
    minRating: 5,
  });
  expect(failures).toEqual([]);
  expect(recommendations).not.toHaveLength(0);
  expect(recommendations.filter(({ campaign }) => campaign?.startsWith('Pocket'))).toEqual([]);
  expect(reviewGate?.rows).toHaveLength(3);
});

test('countries share the revenue, and one can be asked for', async () => {
  const { rows, totals, meta } = await getAppleAdsProfitability({
    ...accounts(0, 1),
    ...window,
    level: 'country',
  });
  expect(rows).toHaveLength(3);
  expect(meta.warnings).toEqual([expect.stringContaining('Revenue by country is estimated')]);
  expect(totals.revenue).toBeCloseTo(
    expected.reduce((sum, one) => sum + one.revenue, 0),
    0,
  );
  const one = await getAppleAdsProfitability({
    ...accounts(0, 1),
    ...window,
    level: 'country',
    country: ' us ',
  });
  expect(one.rows.map(({ id }) => id)).toEqual(['US']);
});

test('an outage of RevenueCat leaves the spend, and is forgotten by the next question', async () => {
  const request = { ...accounts(0, 1), ...window, level: 'campaign' as const };
  revenueCat.fail({ on: '/apps', status: 403, times: 2 });
  const without = await getAppleAdsProfitability(request);
  expect(without.meta.warnings[0]).toContain('Could not load RevenueCat revenue.');
  expect(without.totals).toMatchObject({ revenue: null, spend: expect.any(Number) });
  expect((await getAppleAdsProfitability(request)).totals.revenue).toBeGreaterThan(0);
});

test('a project that refuses its key lets nobody ask the others for every app anew', async () => {
  const [good, bad] = revenueCat.projects.map(({ id }) => `/projects/${id}/`);
  revenueCat.fail({ on: bad, status: 403, times: 1000 });
  const request = { ...accounts(0, 1), ...window, level: 'campaign' as const };
  await getAppleAdsProfitability(request);
  revenueCat.requests.length = 0;
  const { meta } = await getAppleAdsProfitability(request);
  expect(meta.warnings[0]).toContain('RevenueCat did not answer for');
  expect(revenueCat.requests.filter((path) => path.includes(good ?? ''))).toEqual([]);
  revenueCat.recover();
});

test('the revenue is found without a list of the segments', async () => {
  const request = { ...accounts(0, 1), ...window, level: 'campaign' as const };
  revenueCat.fail({ on: '/charts/revenue/options', status: 403, times: 2 });
  const { totals, meta } = await getAppleAdsProfitability(request);
  expect(totals.revenue).toBeGreaterThan(0);
  expect(meta.warnings).toEqual([expect.stringContaining('Could not read RevenueCat chart')]);
});

test('the checklist knows what is missing', async () => {
  const ads = { isAppleAdsConnected: true, isSynced: true };
  const both = { ...ads, revenueCat: accounts(0, 1).revenueCat };
  expect(await getRoaspilotPlaybookStatus(both)).toMatchObject({ ready: true });
  // The page under Ads Intelligence says the same.
  expect(await getRoaspilotPlaybookStatus({ ...both, isSynced: false })).toMatchObject({
    ready: false,
  });
  const none = await getRoaspilotPlaybookStatus({ ...ads, revenueCat: [] });
  expect(none.steps.map(({ status }) => status)).toEqual([
    'incomplete',
    'incomplete',
    'complete',
    'complete',
    'incomplete',
  ]);
});
