import { expect, test } from 'vitest';
import { joinRevenue } from './level-revenue.ts';
import {
  buildProfitabilityInsights,
  reportCurrencyFor,
  totalsFor,
} from './profitability-result.ts';
import { type AppleAdsMetricRow, type MetricLevel, reportRowToMetric } from './report-rows.ts';
import {
  describeRcChartShape,
  extractRevenueBySegment,
  extractRevenueDailyBySegment,
  isProfitabilityAttributionRevenueSegment,
  resolveRevenueSegmentId,
} from './revenue-chart.ts';
import { joinProfitabilityRows } from './revenue-join.ts';

const segment = (id: string, display_name: string) => ({ id, display_name });

test.each([
  [
    'keyword',
    [segment('country', 'Country'), segment('attribution_keyword', 'X')],
    'attribution_keyword',
  ],
  ['keyword', [segment('k9', 'Apple Search Ads Keyword (beta)')], 'k9'],
  [
    'adgroup',
    [segment('apple_ads_group', 'G'), segment('attribution_ad_group', 'A')],
    'attribution_ad_group',
  ],
  ['keyword', [segment('country', 'Country')], null],
  ['keyword', null, 'attribution_keyword'],
  ['country', null, null],
])('the segment for %s among %j', (level, segments, id) => {
  expect(resolveRevenueSegmentId(segments && { segments }, level)).toBe(id);
});

const segments = [segment('k1', 'Tide chart'), segment('k2', 'Surf')];
const both = { k1: 5, 'tide chart': 5, k2: 7, surf: 7 };

test.each<[string, object, object]>([
  ['a summary by name', { summary: { total: { 'Tide Chart': { Revenue: 5 }, Surf: '7' } } }, both],
  [
    'a summary with averages beside the totals',
    {
      summary: {
        average: { k1: { Revenue: 1 } },
        total: { k1: { Revenue: 5 }, k2: { Revenue: 7 } },
      },
    },
    both,
  ],
  [
    'values by period',
    {
      values: [
        ['2026-01-01', 2, 3],
        ['2026-01-02', 3, 4],
        ['2026-01-03', 0, 0],
      ],
    },
    both,
  ],
  [
    'records by segment, other measures left out',
    {
      measures: [{ display_name: 'Revenue' }, { display_name: 'Transactions' }],
      values: [
        { cohort: 1, measure: 0, segment: 0, value: 5 },
        { cohort: 1, measure: 1, segment: 0, value: 99 },
        { cohort: 1, measure: 0, segment: 1, value: 7 },
      ],
    },
    both,
  ],
  ['nothing readable', { summary: {}, values: [] }, {}],
])('revenue by segment from %s', (_, chart, revenue) => {
  expect(Object.fromEntries(extractRevenueBySegment({ segments, ...chart }))).toEqual(revenue);
});

test('daily revenue by segment, whatever form the days have', () => {
  const second = Date.parse('2026-01-02T00:00:00Z') / 1000;
  const rows = extractRevenueDailyBySegment({
    segments,
    yaxis_currency: 'EUR',
    values: [
      ['2026-01-01T00:00:00Z', 5, null],
      { cohort: second, segment: 1, value: 7 },
      { cohort: second * 1000, segment: 1, value: 1, measure: 1 },
      { date: second * 1000, segment: 0, value: 2 },
    ],
  });
  expect(rows).toEqual([
    {
      metric_date: '2026-01-01',
      segment_id: 'k1',
      segment_name: 'Tide chart',
      revenue: 5,
      currency: 'EUR',
    },
    {
      metric_date: '2026-01-02',
      segment_id: 'k2',
      segment_name: 'Surf',
      revenue: 7,
      currency: 'EUR',
    },
    {
      metric_date: '2026-01-02',
      segment_id: 'k1',
      segment_name: 'Tide chart',
      revenue: 2,
      currency: 'EUR',
    },
  ]);
  const [total] = extractRevenueDailyBySegment({ values: [[second, 3]] });
  expect(total).toMatchObject({ segment_id: 'total', currency: 'USD' });
  expect(
    ['k1', 'total', 'proj1:revenue', ''].map(isProfitabilityAttributionRevenueSegment),
  ).toEqual([true, false, false, false]);
});

test('the log learns the shape of a chart and none of its contents', () => {
  const shape = describeRcChartShape({
    segments,
    summary: { total: { 'secret keyword': 12.5 } },
    values: [[1, 2, 3]],
  });
  expect(shape).toMatchObject({ segmentsWithId: 2, firstValueShape: 'array(3)' });
  expect(JSON.stringify(shape)).not.toMatch(/12\.5|Tide/);
});

type Figures = { spend?: number; installs?: number; currency?: string };

function metricRow(level: MetricLevel, metadata: object, figures: Figures): AppleAdsMetricRow {
  const row = reportRowToMetric({ metadata, ...figures }, level, '1');
  if (!row) throw new Error('the row was dropped');
  return { ...row, currency: figures.currency ?? 'USD' };
}
const keywordRow = (keyword: string, figures: Figures, keywordId = keyword) =>
  metricRow('keyword', { keyword, keywordId }, figures);

test.each([
  [
    'installs',
    [
      { installs: 3, spend: 1 },
      { installs: 1, spend: 9 },
    ],
    [75, 25],
  ],
  ['spend', [{ spend: 1 }, { spend: 9 }], [10, 90]],
  ['nothing', [{}, {}], [50, 50]],
])('rows of one keyword share its revenue by %s', (_, figures, shares) => {
  const rows = figures.map((each, place) => keywordRow('tide', each, String(place)));
  const joined = joinProfitabilityRows(rows, { revenue: new Map([['tide', 100]]), kept: 1 });
  expect(joined.map((row) => row.revenue)).toEqual(shares);
  expect(joined.map((row) => row.isEstimated)).toEqual([true, true]);
});

test('profit is null without revenue, and where revenue has another currency', () => {
  const rows = [
    keywordRow('tide', { spend: 8 }),
    keywordRow('surf', { spend: 8 }),
    keywordRow('free', {}),
  ];
  const unknown = joinProfitabilityRows(rows, { revenue: new Map(), kept: 1 });
  expect(unknown[0]).toMatchObject({
    revenue: null,
    profit: null,
    roas: null,
    revenueMatched: false,
  });
  expect(unknown[0]).not.toHaveProperty('revenueCandidates');

  const revenue = new Map([
    ['tide', 10.005],
    ['free', 10],
  ]);
  const joined = joinProfitabilityRows(rows, { revenue, kept: 1, currency: 'USD' });
  expect(joined).toMatchObject([
    { revenue: 10.01, profit: 2.01, roas: 1.2513, revenueMatched: true },
    { revenue: 0, profit: -8, roas: 0, revenueMatched: false },
    { revenue: 10, profit: 10, roas: null, revenueMatched: true },
  ]);
  expect(totalsFor(joined)).toMatchObject({
    spend: 16,
    revenue: 20.01,
    profit: 4.01,
    avgCpa: null,
  });

  const foreign = joinProfitabilityRows(rows, { revenue, kept: 1, currency: 'EUR' });
  expect(foreign[0]).toMatchObject({ revenue: 10.01, profit: null, roas: null });
  expect(totalsFor(foreign)).toMatchObject({ revenue: 20.01, profit: null, roas: null });
  expect(buildProfitabilityInsights(foreign, 0).map((group) => group.type)).toEqual([
    'needs_more_data',
  ]);
  expect(totalsFor([])).toMatchObject({ spend: 0, revenue: 0, profit: 0, roas: null });
});

test('profit is reckoned from what the stores leave, to the cent', () => {
  const rows = ['a', 'b', 'c'].map((name) => keywordRow(name, { spend: 1 }));
  const revenue = new Map(['a', 'b', 'c'].map((name) => [name, 0.1]));
  const joined = joinProfitabilityRows(rows, { revenue, kept: 0.85 });
  expect(totalsFor(joined)).toMatchObject({ revenue: 0.3, profit: -2.74, roas: 0.1 });
  const untold = joinProfitabilityRows(rows, { revenue, kept: null });
  expect(totalsFor(untold)).toMatchObject({ revenue: 0.3, profit: null, roas: 0.1 });
});

test('countries share what their campaigns earned by installs, and one alone has it all', () => {
  const part = (campaignId: string, country: string, installs: number) => ({
    ...metricRow('country', { countryOrRegion: country, campaignName: campaignId }, { installs }),
    campaignId,
  });
  const parts = [
    part('c1', 'US', 2),
    part('c1', 'GB', 1),
    part('c2', 'FR', 0),
    part('c3', 'DE', 1),
  ];
  const segment = (name: string) => ({
    projectId: 'p',
    id: name,
    name,
    revenue: 90,
    currency: 'USD',
  });
  const { rows, warnings } = joinRevenue('country', parts, {
    campaigns: new Map(['c1', 'c2'].map((id) => [id, { projectId: 'p' }])),
    segments: () => ['c1', 'c2'].map(segment),
    kept: new Map([['p', 0.5]]),
    byCountry: () => parts,
  });
  expect(rows.map((row) => [row.id, row.revenue, row.profit, row.isEstimated])).toEqual([
    ['US', 60, 30, true],
    ['GB', 30, 15, true],
    ['FR', 90, 45, false],
    ['DE', null, null, false],
  ]);
  expect(warnings).toEqual([
    expect.stringContaining('unknown for c3'),
    expect.stringContaining('estimated'),
  ]);
});

test('a keyword behind the largest of its project may have earned something', () => {
  const names = Array.from({ length: 201 }, (_, place) => `k${place}`);
  const rows = names.map((name) => ({
    ...keywordRow(name, { spend: 50, installs: 9 }),
    campaignId: 'c',
  }));
  const joinedWith = (told: number) =>
    joinRevenue('keyword', rows, {
      campaigns: new Map([['c', { projectId: 'p' }]]),
      segments: () =>
        names
          .slice(0, told)
          .map((name) => ({ projectId: 'p', id: name, name, revenue: 90, currency: 'USD' })),
      kept: new Map([['p', 1]]),
      byCountry: () => [],
    });
  const { rows: joined, warnings } = joinedWith(200);
  expect(joined.at(-1)).toMatchObject({ revenue: null, profit: null, roas: null });
  expect(buildProfitabilityInsights(joined, 20).map(({ type }) => type)).not.toContain(
    'wasting_spend',
  );
  expect(warnings).toEqual([expect.stringContaining('unknown')]);
  expect(joinedWith(199).rows.at(-1)).toMatchObject({ revenue: 0, profit: -50 });
});

test('insights name winners, losers and the unattributed', () => {
  const figures = { scale: 30, even: 14, loser: 13.9 };
  const rows = Object.keys(figures).map((name) => keywordRow(name, { spend: 20, installs: 2 }));
  const joined = joinProfitabilityRows(rows, {
    revenue: new Map(Object.entries(figures)),
    kept: 1,
  });
  const unattributed = { ...joined[0], id: 'x', revenue: null, profit: null, roas: null, spend: 1 };
  const paused = joined.map((row) => ({ ...row, id: `paused ${row.id}`, status: 'PAUSED' }));
  const all = [...joined, ...paused.slice(1), unattributed] as typeof joined;
  const insights = buildProfitabilityInsights(all, 20);
  expect(insights.map((group) => [group.type, group.rows.map((row) => row.id)])).toEqual([
    ['scale', ['scale']],
    ['wasting_spend', ['loser']],
    ['profitable', ['scale']],
    ['no_revenue_attribution', ['x']],
  ]);
  expect(insights[0]?.detail).toMatch(/^Rows that bring back at least 1.5 times/);
  // A guess is no ground for advice.
  const guessed = joined.map((row) => ({ ...row, isEstimated: true }));
  expect(buildProfitabilityInsights(guessed, 20)).toMatchObject([{ type: 'needs_more_data' }]);
  expect(buildProfitabilityInsights([], 20)).toMatchObject([{ type: 'needs_more_data', rows: [] }]);
});

test('the report has the currency in which most was spent', () => {
  const rows = [
    { currency: 'EUR', spend: 2 },
    { currency: 'USD', spend: 3 },
    { currency: 'EUR', spend: 1 },
  ];
  expect(reportCurrencyFor(rows, 'GBP')).toBe('EUR');
  expect(reportCurrencyFor([], 'GBP')).toBe('GBP');
});
