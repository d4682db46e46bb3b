import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AppleSearchAdsError } from './access/error.ts';
import {
  type AppleAdsMetricRow,
  aggregateRows,
  allocateCampaignMetricsToCountries,
  campaignSupportsKeywordReports,
  findReportRows,
  isSearchTabReportWithoutRowsError,
  type MetricLevel,
  reportRowToDailyMetrics,
  reportRowToMetric,
} from './report-rows.ts';
import { chunkAdsSyncWindows, resolveWindow } from './report-windows.ts';

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-03-10T01:00:00Z') });
});
afterEach(() => {
  vi.useRealTimers();
});

function metric(row: object, level: MetricLevel = 'campaign'): AppleAdsMetricRow {
  const found = reportRowToMetric({ ...row }, level, '42');
  if (!found) throw new Error('the row was dropped');
  return found;
}

test('sync windows end yesterday and cover the time without gaps', () => {
  const windows = (days: number) => chunkAdsSyncWindows(resolveWindow({ days }));
  expect(windows(0)).toEqual([{ from: '2026-03-09', to: '2026-03-09' }]);
  expect(windows(100)).toEqual([
    { from: '2025-11-30', to: '2025-12-10' },
    { from: '2025-12-11', to: '2026-03-09' },
  ]);
  expect(windows(1e6)[0]?.from).toBe('2024-03-11');
  expect(resolveWindow({ days: 7 })).toEqual({ from: '2026-03-03', to: '2026-03-09' });
  expect(resolveWindow({ from: '2026-01-01', to: '2026-01-02', days: 7 }).to).toBe('2026-01-02');
});

const row = { id: 1 };
test.each([
  ['a reply without rows', { data: { reportingDataResponse: { row: [] } } }, []],
  ['the report shape', { data: { reportingDataResponse: { row: [row] } } }, [row]],
  ['a plain list', { data: [row] }, [row]],
  ['rows further down', { result: { page: { rows: [row, 'x'] } } }, [row]],
  ['no reply at all', 'error', []],
])('finds the rows of %s', (_, reply, rows) => {
  expect(findReportRows(reply)).toEqual(rows);
});

test.each<[MetricLevel, object, Partial<AppleAdsMetricRow> | null]>([
  ['country', { countryOrRegion: 'us' }, { id: 'US', name: 'US' }],
  ['country', { countryOrRegion: 'usa' }, null],
  ['keyword', {}, { id: '42:unknown-keyword', name: 'Unknown keyword' }],
  ['keyword', { keywordId: 7 }, { id: '7', name: '7', revenueCandidates: ['7'] }],
  ['adgroup', { adGroupId: 3, adGroupName: 'Broad' }, { id: '3', name: 'Broad' }],
  ['search_term', { searchTermText: 'tide' }, { id: 'tide', revenueCandidates: [] }],
])('a row of level %s with %j', (level, metadata, expected) => {
  const found = reportRowToMetric({ metadata }, level, '42');
  if (expected === null) expect(found).toBeNull();
  else expect(found).toMatchObject(expected);
});

test('a campaign row reads money, installs and what the campaign is', () => {
  const found = metric({
    metadata: {
      campaignId: 5,
      campaignName: 'Brand',
      app: { appName: 'Tidewatch', adamId: 77 },
      dailyBudget: { amount: '60', currency: 'EUR' },
      countriesOrRegions: ['us ', ''],
      startTime: '2026-01-02T08:00:00.000',
      biddingStrategy: 'MANUAL_CPT',
    },
    total: {
      localSpend: { amount: '1,234.50', currency: 'EUR' },
      impressions: 1000,
      taps: 50,
      totalInstalls: 10,
      tapInstalls: 8,
    },
  });
  expect(found).toMatchObject({
    id: '5',
    name: 'Brand',
    defaultBid: 60,
    appAdamId: '77',
    countriesOrRegions: ['US'],
    campaignStartDate: '2026-01-02',
    biddingStrategy: 'MANUAL_CPT',
    spend: 1234.5,
    currency: 'EUR',
    avgCpa: 123.45,
    ttr: 0.05,
    conversionRateTapThrough: 0.16,
    installsTapThrough: 8,
    avgCpm: null,
    revenueCandidates: ['Brand', '5'],
  });
  expect(metric({ campaignId: 5, spend: 3 })).toMatchObject({
    avgCpt: null,
    ttr: null,
    currency: 'USD',
  });
});

test('days of a report become rows of their own', () => {
  const report = {
    metadata: { campaignId: 5 },
    total: { localSpend: { amount: '9', currency: 'EUR' }, impressions: 3000 },
    granularity: [{ date: '2026-03-01', impressions: 1000, spend: 2, taps: 4 }, { impressions: 1 }],
  };
  expect(reportRowToDailyMetrics(report, 'campaign', '')).toMatchObject([
    { metricDate: '2026-03-01', spend: 2, currency: 'EUR', avgCpm: 2, avgCpt: 0.5 },
  ]);
  const totals = { ...report, granularity: [] };
  const [whole] = reportRowToDailyMetrics(totals, 'campaign', '');
  expect(whole).not.toHaveProperty('metricDate');
  expect(reportRowToDailyMetrics(totals, 'campaign', '', '2026-03-01')).toMatchObject([
    { metricDate: '2026-03-01', spend: 9, avgCpm: 3 },
  ]);
});

test('rows of one entity are added up, and the first names what it is', () => {
  const rows = [
    { keyword: 'Tide ', keywordId: ' A1', spend: 1, taps: 1, impressions: 10, matchType: 'EXACT' },
    { keyword: 'wind', keywordId: 'b', spend: 5 },
    {
      keyword: 'tides',
      keywordId: 'a1',
      spend: 2,
      taps: 3,
      installs: 2,
      impressions: 90,
      status: 'ON',
    },
  ].map((one) => metric(one, 'keyword'));
  const [tide, wind] = aggregateRows(rows, 'keyword');
  expect(tide).toMatchObject({
    name: 'Tide',
    status: 'ON',
    matchType: 'EXACT',
    spend: 3,
    avgCpt: 0.75,
    avgCpm: 30,
    sourceRows: 2,
    revenueCandidates: ['Tide', 'A1', 'tides', 'a1'],
  });
  expect(wind?.sourceRows).toBe(1);
  expect(rows[0]?.revenueCandidates).toHaveLength(2);
});

test('a campaign is shared equally by the countries that it targets', () => {
  const campaign = (id: number, countriesOrRegions: string[] | undefined) =>
    metric({ metadata: { campaignId: id, countriesOrRegions }, spend: 10, installs: 3 });
  const shares = allocateCampaignMetricsToCountries([
    campaign(1, ['US', 'de', 'US']),
    campaign(2, ['DE']),
    campaign(3, undefined),
  ]);
  expect(shares.map(({ id, spend, installs }) => [id, spend, installs])).toEqual([
    ['US', 5, 1.5],
    ['DE', 15, 4.5],
  ]);
});

test('campaigns of the Search tab have no keyword reports', () => {
  expect(campaignSupportsKeywordReports({ supplySources: ['APPSTORE_SEARCH_TAB'] })).toBe(false);
  expect(campaignSupportsKeywordReports({ supplySources: [] })).toBe(true);
  const error = (status: number, message: string) => new AppleSearchAdsError(status, 'X', message);
  const refusal = 'This report is not available for Search Tab campaigns.';
  expect(isSearchTabReportWithoutRowsError(error(400, refusal), 'keyword')).toBe(true);
  expect(isSearchTabReportWithoutRowsError(error(500, refusal), 'keyword')).toBe(false);
  expect(isSearchTabReportWithoutRowsError(error(400, 'Unknown report'), 'keyword')).toBe(false);
});
