import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type AppleAdsService, startAppleAds } from '../../../demo/apple-ads.ts';
import { adDay, campaignsOf, createCompany } from '../../../demo/company.ts';
import {
  findAppleSearchAdsTargetingKeywords,
  getAppleAdsChangeHistoryDetail,
  listAppleSearchAdsAdGroups,
  listAppleSearchAdsCampaigns,
  queryAppleAdsChangeHistory,
  queryKeywordSuggestions,
  queryNegativeKeywords,
  reportAppleSearchAdsAdGroups,
  reportAppleSearchAdsCampaigns,
  reportAppleSearchAdsCampaignsByCountry,
  reportAppleSearchAdsKeywords,
  reportAppleSearchAdsSearchTerms,
} from './search-ads-reads.ts';
import { selectorToQuery } from './selector-query.ts';
import { toV5Metrics } from './v5-shapes.ts';

const company = createCompany({ days: 30 });
const campaigns = campaignsOf(company);
const brand = campaigns[0]?.id ?? '';
const window = { startTime: company.firstDay, endTime: company.lastDay };
const oneDay = { startTime: company.lastDay, endTime: company.lastDay };
let apple: AppleAdsService;

beforeAll(async () => {
  apple = await startAppleAds(company);
  for (const [name, value] of Object.entries(apple.variables)) vi.stubEnv(name, value);
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await apple.close();
});

const impressions = (rows: { total: Record<string, unknown> }[]) =>
  rows.reduce((sum, row) => sum + Number(row.total.impressions), 0);

function brandImpressions(days: readonly string[]): number {
  const campaign = campaigns[0];
  if (!campaign) return 0;
  const keywords = campaign.adGroups.flatMap((group) => group.keywords);
  const cells = keywords.flatMap((keyword) =>
    campaign.countries.flatMap((country) =>
      days.map((day) => adDay(campaign, keyword, country, day).impressions),
    ),
  );
  return cells.reduce((sum, count) => sum + count, 0);
}

test('campaigns and ad groups come page by page in the older shape', async () => {
  const { data, pagination } = await listAppleSearchAdsCampaigns(apple.credentials, {
    limit: 0,
    offset: 1,
  });
  expect(pagination).toEqual({ totalResults: campaigns.length, startIndex: 1, itemsPerPage: 1 });
  expect(data[0]).toMatchObject({
    id: Number(campaigns[1]?.id),
    orgId: 8100421,
    adamId: Number(campaigns[1]?.app.appleId),
    countriesOrRegions: ['US', 'DE', 'GB'],
    supplySources: ['APPSTORE_SEARCH_RESULTS'],
    adChannelType: 'SEARCH',
    servingStatus: 'RUNNING',
    dailyBudgetAmount: { amount: '160', currency: 'USD' },
    biddingStrategy: 'MANUAL_CPT',
  });
  const groups = await listAppleSearchAdsAdGroups(apple.credentials, brand);
  expect(groups.data).toMatchObject([{ name: 'Exact', defaultBidAmount: { amount: '1.5' } }]);
});

test('reports give the figures of the days asked for', async () => {
  const daily = await reportAppleSearchAdsCampaigns(apple.credentials, { window, daily: true });
  const row = daily.data.reportingDataResponse.row.find(
    (one) => one.metadata.campaignId === Number(brand),
  );
  expect(row?.granularity).toHaveLength(30);
  expect(row?.total.impressions).toBe(brandImpressions(company.days));
  expect(daily.data.reportingDataResponse.grandTotals).toBeUndefined();

  const single = await reportAppleSearchAdsKeywords(apple.credentials, brand, {
    window: oneDay,
    daily: true,
  });
  const { row: keywords } = single.data.reportingDataResponse;
  expect(impressions(keywords)).toBe(brandImpressions([company.lastDay]));
  expect(keywords[0]?.granularity).toEqual([{ date: company.lastDay, ...keywords[0]?.total }]);

  const whole = await reportAppleSearchAdsCampaigns(apple.credentials, { window });
  expect(whole.data.reportingDataResponse.row).toHaveLength(campaigns.length);
  expect(whole.data.reportingDataResponse.grandTotals?.other).toBe(false);
});

test('search terms and campaigns are told apart by country, page by page', async () => {
  const rows = [];
  for (let offset = 0; ; offset += 50) {
    const page = await reportAppleSearchAdsSearchTerms(apple.credentials, campaigns[1]?.id ?? '', {
      window,
      offset,
    });
    rows.push(...page.data.reportingDataResponse.row);
    if (rows.length >= page.pagination.totalResults) break;
  }
  expect(rows.length).toBeGreaterThan(50);
  expect(rows[0]?.metadata).toMatchObject({
    countryOrRegion: 'US',
    keywordId: expect.any(Number),
    keyword: expect.any(String),
    adGroupName: 'Broad',
    bidAmount: { currency: 'USD' },
  });
  const byCountry = await reportAppleSearchAdsCampaignsByCountry(apple.credentials, { window });
  const countries = byCountry.data.reportingDataResponse.row.filter(
    (row) => row.metadata.campaignId === Number(brand),
  );
  expect(countries).toHaveLength(6);
  expect(impressions(countries)).toBe(brandImpressions(company.days));
  const groups = await reportAppleSearchAdsAdGroups(apple.credentials, brand, { window });
  expect(groups.data.reportingDataResponse.row[0]?.metadata).toMatchObject({
    adGroupName: 'Exact',
    campaignName: campaigns[0]?.name,
  });
});

test('selectors are translated, and what the platform has no condition for is searched here', async () => {
  expect(
    selectorToQuery({
      conditions: [
        { field: 'deleted', operator: 'EQUALS', values: ['false'] },
        { field: 'keywordId', operator: 'in', values: ['1', 2] },
        { field: 'status', values: ['ACTIVE'] },
      ],
      orderBy: [{ field: 'bidAmount', sortOrder: 'DESCENDING' }],
      pagination: { limit: 5000 },
    }),
  ).toEqual({
    filters: [
      { field: 'id', operator: 'IN', value: [1, 2] },
      { field: 'status', operator: 'EQUALS', value: 'ACTIVE' },
    ],
    sorting: [{ field: 'bid', order: 'DESC' }],
    pagination: { offset: 0, pageSize: 1000, fetchTotalCount: true },
    postFilters: [],
  });
  expect(() => selectorToQuery({ conditions: [{ field: 'a', operator: 'nearly' }] })).toThrow(
    'Unsupported selector operator: nearly',
  );

  const found = await findAppleSearchAdsTargetingKeywords(apple.credentials, brand, {
    conditions: [
      { field: 'campaignId', values: [campaigns[1]?.id] },
      { field: 'text', operator: 'like', values: ['%MAP%'] },
    ],
    pagination: { offset: 1, limit: 5 },
  });
  expect(found.data).toMatchObject([{ text: 'wind map', campaignId: Number(brand) }]);
  expect(found.pagination.totalResults).toBe(2);
  const negative = await queryNegativeKeywords(apple.credentials, [
    { field: 'campaignId', operator: 'EQUALS', value: Number(brand) },
  ]);
  expect(negative.data).toHaveLength(1);
});

test('changes and suggestions', async () => {
  const changes = await queryAppleAdsChangeHistory(apple.credentials, {
    entityTypes: ['Campaign'],
  });
  expect(changes.data).toHaveLength(4);
  expect((await queryAppleAdsChangeHistory(apple.credentials, { adGroupId: 5 })).data).toEqual([]);
  const detail = getAppleAdsChangeHistoryDetail(apple.credentials, 'Campaign/../1');
  await expect(detail).rejects.toMatchObject({ code: 'ASA_INVALID_INPUT' });

  const suggestions = await queryKeywordSuggestions(apple.credentials, {
    adamId: company.apps[0]?.appleId ?? '',
    countries: [' us'],
    limit: 3,
  });
  expect(suggestions).toMatchObject({
    adAccountId: apple.credentials.orgId,
    result: [{ text: 'tide chart', popularity: expect.any(Number) }, {}, {}],
  });
  const withoutApp = queryKeywordSuggestions(apple.credentials, { adamId: ' ', countries: [] });
  await expect(withoutApp).rejects.toThrow('adamId is required.');
});

test('a metric keeps the name that it already has', () => {
  expect(toV5Metrics({ avgCPT: 1, cpt: 2, viewInstalls: 3 })).toEqual({
    avgCPT: 1,
    cpt: 2,
    viewInstalls: 3,
    latOnInstalls: 3,
  });
});
