import { expect, test } from 'vitest';
import {
  type AdsIntelligencePayload,
  inDollars,
  mapMetaInsightsToAdsPayload,
  mapMetaObjectsToAdsPayload,
  mapTikTokPerformanceToAdsPayload,
  mergeAccountPayloads,
  mergeMetaAdsPayloads,
  mergeTikTokAdsPayloads,
} from './ads-payloads.ts';

const week = { from: '2026-01-01', to: '2026-01-07' };
const insights = (...data: object[]) => mapMetaInsightsToAdsPayload({ data }, 'campaign', week);
const objects = (...data: object[]) => mapMetaObjectsToAdsPayload({ data }, 'campaign', week);

const action = (action_type: string, value: unknown) => ({ action_type, value });

test.each([
  ['listed installs', { actions: [action('app_install', '3'), action('link_click', 40)] }, 3],
  ['listed clicks are no results', { actions: [action('link_click', 40)] }, 0],
  ['listed clicks, then conversions', { actions: [action('x', 1)], conversions: '1,200' }, 1200],
  ['keyed visits', { actions: { landing_page_view: 40, link_click: 90 } }, 40],
  ['the funnel', { metrics: { funnel: { appInstalls: 2, leads: 3 } } }, 2],
  [
    'one install under three types',
    {
      actions: ['app_install', 'mobile_app_install', 'omni_app_install'].map((type) =>
        action(type, 7),
      ),
    },
    7,
  ],
])('Meta results: %s', (_, row, installs) => {
  expect(insights(row).rows[0]?.installs).toBe(installs);
});

test.each([
  ['in cents', { daily_budget: '5000' }, 50],
  ['below one', { daily_budget: 99 }, 0.99],
  ['in a currency without cents', { daily_budget: 5000, account_currency: 'JPY' }, 5000],
  ['in a currency that nobody knows', { daily_budget: 5000, account_currency: 'XQQ' }, null],
  ['a daily one of 0 hides the lifetime one', { daily_budget: 0, lifetime_budget: 20_000 }, null],
  ['in major units', { budget: { amount: 25 }, daily_budget: 100 }, 25],
])('Meta budgets: %s', (_, row, budget) => {
  expect(insights(row).rows[0]?.defaultBid).toBe(budget);
});

test.each([
  ['from the counts, whatever Meta says', { clicks: 5, impressions: 1000, ctr: 2.5 }, 0.005],
  ['below one per cent without impressions', { ctr: '0.8' }, 0.008],
  ['none', { impressions: 1000 }, null],
])('Meta tap-through rate: %s', (_, row, ttr) => {
  expect(insights(row).rows[0]?.ttr).toBe(ttr);
});

test('a click costs the same in the rows and in their totals', () => {
  const row = { campaign_id: 'a', spend: 10, clicks: 25, inline_link_clicks: 20, cpc: '0.4' };
  const { rows, totals } = insights(row);
  expect([rows[0]?.avgCpt, totals.avgCpt]).toEqual([0.5, 0.5]);
});

test('partner rows and rows without a name are read too', () => {
  const row = {
    platformCampaignId: 7,
    metrics: { amountSpent: '1,234.5', inlineLinkClicks: 4, impressions: 100 },
  };
  const payload = insights(row, {});
  expect(payload.rows[0]).toMatchObject({
    id: '7',
    name: '7',
    campaignId: '7',
    spend: 1234.5,
    taps: 4,
  });
  expect(payload.rows[1]).toMatchObject({ id: 'campaign-row', name: 'Untitled' });
  expect(payload.totals).toMatchObject({
    spend: 1234.5,
    avgCpt: 308.625,
    avgCpm: 12345,
    avgCpa: null,
  });
});

test('objects give names, statuses and budgets, insights the figures', () => {
  const listed = objects(
    { id: 'a', name: 'Autumn', status: 'PAUSED', daily_budget: 5000, spend: 999 },
    { id: 'b', name: 'Brand' },
  );
  const delivered = insights(
    { campaign_id: 'a', campaign_name: 'old name', spend: 10, clicks: 4 },
    { campaign_id: 'gone', spend: 1 },
  );
  const merged = mergeMetaAdsPayloads(delivered, listed);
  expect(merged.rows.map((row) => [row.id, row.name, row.spend])).toEqual([
    ['a', 'Autumn', 10],
    ['b', 'Brand', 0],
    ['gone', 'gone', 1],
  ]);
  expect(merged.rows[0]).toMatchObject({ status: 'PAUSED', defaultBid: 50, avgCpt: 2.5 });
  const whole = objects({ id: 'c', daily_budget: '0', lifetime_budget: '300000' }).rows[0];
  expect(whole).toMatchObject({ defaultBid: null, lifetimeBudget: 3000 });
  expect(mergeMetaAdsPayloads(insights(), listed).warnings).toHaveLength(1);
  expect(mergeMetaAdsPayloads(delivered, objects())).toBe(delivered);
});

function tiktokWindow(from: string, to: string, rows: object[], warning: string) {
  return mapTikTokPerformanceToAdsPayload(
    {
      dateRange: { from, to },
      currency: 'USD',
      rows: rows as never,
      totals: {} as never,
      meta: { warnings: [warning, 'both'] },
    },
    'campaign',
  );
}

const tiktokRow = { name: 'Launch', countriesOrRegions: ['US'], revenue: null, sourceRows: 1 };

test('consecutive windows become one payload with rates from the sums', () => {
  const merged = mergeTikTokAdsPayloads(
    [
      tiktokWindow(
        '2026-01-01',
        '2026-01-31',
        [
          { ...tiktokRow, id: 'small', spend: 1, installs: 0, taps: 0, impressions: 0 },
          {
            ...tiktokRow,
            id: 'a',
            spend: 10,
            installs: 1,
            taps: 10,
            impressions: 1000,
            avgCpm: 10,
          },
        ],
        'first',
      ),
      tiktokWindow(
        '2026-02-01',
        '2026-02-28',
        [
          {
            ...tiktokRow,
            id: 'a',
            spend: 20,
            installs: 2,
            taps: 30,
            impressions: 1000,
            revenue: 60,
            countriesOrRegions: ['GB', 'US'],
          },
        ],
        'second',
      ),
    ],
    'campaign',
  );
  expect(merged).toMatchObject({ from: '2026-01-01', to: '2026-02-28' });
  expect(merged.warnings).toEqual(['first', 'both', 'second']);
  expect(merged.rows.map((row) => row.id)).toEqual(['a', 'small']);
  expect(merged.rows[0]).toMatchObject({
    spend: 30,
    avgCpa: 10,
    avgCpt: 0.75,
    avgCpm: 15,
    ttr: 0.02,
    revenue: 60,
    roas: 2,
    countriesOrRegions: ['US', 'GB'],
    sourceRows: 2,
  });
  expect(merged.totals).toMatchObject({ spend: 31, revenue: 60, profit: 29 });
});

test('one account keeps its payload, several are added up', () => {
  const one: AdsIntelligencePayload = { ...insights({ id: 'a', spend: 1 }), warnings: ['one'] };
  const other = insights({ id: 'b', spend: 4, impressions: 1000 });
  expect(mergeAccountPayloads([one])).toBe(one);
  const both = mergeAccountPayloads([one, other]);
  expect(both.rows.map((row) => row.id)).toEqual(['a', 'b']);
  expect(both.totals).toMatchObject({ spend: 5, avgCpm: 5 });
  expect(both.warnings).toEqual(['one']);
  const yen = insights({ id: 'c', spend: 9000, account_currency: 'JPY' });
  expect(mergeAccountPayloads([other, yen])).toMatchObject({
    totals: { spend: 4 },
    warnings: [expect.stringContaining('USD alone')],
  });
  const converted = mergeAccountPayloads([other, inDollars(yen, 150)]);
  expect(converted).toMatchObject({ currency: 'USD', totals: { spend: 64 }, warnings: [] });
  expect(converted.rows[1]).toMatchObject({ spend: 60, budgetCurrency: 'JPY' });
  expect(mergeAccountPayloads([])).toMatchObject({ rows: [], cacheAvailable: false });
});
