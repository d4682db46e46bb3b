import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';

// The store's folder is settled when its module loads.
vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'intelligence-')));
const { rememberAppBundles, rememberProjectBundles } = await import(
  '#main/datasets/revenuecat/attribution.ts'
);
const { revenueCatDb } = await import('#main/datasets/revenuecat/tables.ts');
const { appleAdsDb } = await import('./tables.ts');
const { getKeywordIntelligencePayload, resolveAdsAnalyticsWindow } = await import(
  './keyword-intelligence.ts'
);

const window = { from: '2026-01-01', to: '2026-01-31' };
const read = (query: object) => getKeywordIntelligencePayload({ ...window, ...query });
const rowsOf = (query: object) =>
  Object.fromEntries(read(query).rows.map(({ id, ...row }) => [id, row]));

test('nothing was ever synced', () => {
  expect(getKeywordIntelligencePayload({ level: 'planet', days: 7 })).toMatchObject({
    from: isoDaysAgo(7),
    level: 'keyword',
    totals: { spend: 0, revenue: null, profit: null, roas: null },
    insights: [],
    cacheAvailable: false,
    warnings: [],
  });
  expect(resolveAdsAnalyticsWindow({ allTime: true }).label).toBe('last 14 days');
});

test('what keywords cost and earned, by the day that describes them best', () => {
  // Both apps bid for "surf", which earned 75 for the one and 25 for the other.
  revenueCatDb();
  appleAdsDb().exec(`
    INSERT INTO apple_ads_campaign_daily_metrics
        (metric_date, campaign_id, campaign_name, app_name, app_adam_id, countries_or_regions, spend)
      VALUES ('2026-01-01', 'c1', 'Old name', 'Tides', '1', 'US,DE', 10),
        ('2026-01-02', 'c1', 'Tides', 'Tides', '1', 'US,DE', 45.5),
        ('2026-01-02', 'c2', 'Waves', 'Waves', '2', 'US', 50);
    INSERT INTO apple_ads_ad_group_daily_metrics (metric_date, campaign_id, ad_group_id, ad_group_name, spend)
      VALUES ('2026-01-01', 'c1', 'g1', 'Exact', 10), ('2026-01-02', 'c1', 'g1', 'Exact', 45.5),
        ('2026-01-02', 'c2', 'g2', 'Broad', 50);
    INSERT INTO apple_ads_country_daily_metrics (metric_date, campaign_id, campaign_name, country_or_region,
        installs, spend)
      VALUES ('2026-01-01', 'c1', 'Tides', 'US', 5, 10), ('2026-01-02', 'c1', 'Tides', 'US', 20, 36.5),
        ('2026-01-02', 'c1', 'Tides', 'DE', 5, 9), ('2026-01-02', 'c2', 'Waves', 'US', 10, 50);
    INSERT INTO apple_ads_keyword_daily_metrics (metric_date, campaign_id, ad_group_id, ad_group_name,
        keyword_id, keyword, status, impressions, taps, installs, spend, installs_tap_through)
      VALUES ('2026-01-02', 'c1', 'g1', 'Exact', 'k1', 'Surf', 'ACTIVE', 1000, 50, 20, 30.5, 10),
        ('2026-01-01', 'c1', 'g1', 'Exact', 'k1', 'Surf', 'PAUSED', 200, 10, 10, 10, 5),
        ('2026-01-02', 'c1', 'g1', 'Exact', 'k2', 'Moon', 'ACTIVE', 90, 9, 0, 15, 0),
        ('2026-01-02', 'c2', 'g2', 'Broad', 'k3', 'surf ', 'ACTIVE', 100, 20, 10, 50, 0),
        ('2025-12-31', 'c1', 'g1', 'Exact', 'k1', 'Surf', 'ACTIVE', 9, 9, 9, 900, 9);
    INSERT INTO apple_ads_search_term_daily_metrics (metric_date, campaign_id, search_term, match_source,
        country_or_region, taps, installs, spend)
      VALUES ('2026-01-02', 'c1', 'surf spots', '', 'US', 30, 15, 20),
        ('2026-01-02', 'c1', 'surf spots', 'BROAD', ' us ', 5, 5, 10.5),
        ('2026-01-01', 'c1', 'surf spots', '', 'US', 5, 5, 1),
        ('2026-01-02', 'c1', 'surf spots', '', 'DE', 5, 5, 9),
        ('2026-01-02', 'c1', 'surf spots', '', 'USA', 5, 5, 9),
        ('2026-01-02', 'c2', 'surf spots', '', 'US', 20, 10, 50);
    INSERT INTO revenuecat_revenue_daily (metric_date, segment_id, segment_name, revenue, project_id)
      VALUES ('2026-01-01', 'keyword:surf:p1', 'Surf', 45, 'p1'),
        ('2026-01-02', 'keyword:surf:p1', 'Surf', 30, 'p1'),
        ('2026-01-02', 'keyword:surf:p2', 'Surf', 25, 'p2'),
        ('2026-01-02', 'campaign:tides:p1', 'Tides', 80, 'p1'),
        ('2026-01-02', 'campaign:tides:p2', 'Tides', 900, 'p2'),
        ('2026-01-02', 'adgroup:exact:p1', 'Exact', 77, 'p1'),
        ('2026-01-02', 'adgroup:broad:p2', 'Broad', 25, 'p2'),
        ('2026-01-02', 'p1:revenue', 'Surf', 5000, 'p1'),
        ('2025-12-31', 'total:revenue:p1', 'revenue', 500, 'p1'), ('2026-01-02', 'total:revenue:p1', 'revenue', 500, 'p1'),
        ('2025-12-31', 'total:revenue:p2', 'revenue', 50, 'p2'), ('2026-01-02', 'total:revenue:p2', 'revenue', 50, 'p2'),
        ('2026-01-02', 'total:proceeds:p1', 'proceeds', 400, 'p1'), ('2026-01-02', 'total:proceeds:p2', 'proceeds', 40, 'p2');`);
  rememberAppBundles(
    new Map([
      ['1', 'tides'],
      ['2', 'waves'],
    ]),
  );
  rememberProjectBundles(
    new Map([
      ['p1', ['tides']],
      ['p2', ['waves']],
    ]),
  );

  const { k1, k2, k3 } = rowsOf({});
  expect(k1).toMatchObject({
    name: 'Surf',
    status: 'ACTIVE',
    appAdamId: '1',
    countriesOrRegions: ['US', 'DE'],
    spend: 40.5,
    trend: [10, 30.5],
    revenue: 75,
    proceeds: 60,
    profit: 19.5,
    avgCpa: 1.35,
    installsTapThrough: 15,
    conversionRateTapThrough: 0.25,
    sourceRows: 2,
  });
  expect([k2?.revenue, k3?.revenue]).toEqual([0, 25]);

  const { totals, insights, rows } = read({ appId: '1', minSpend: 15 });
  expect(rows.map((row) => row.id)).toEqual(['k1', 'k2']);
  expect(totals).toMatchObject({ spend: 55.5, revenue: 75, profit: 4.5, installs: 30 });
  // 75 for 40.5 would be worth more of it, were it not for the stores' share.
  expect(insights.map((one) => [one.type, one.rows.map((row) => row.id)])).toEqual([
    ['wasting_spend', ['k2']],
    ['profitable', ['k1']],
  ]);
});

test('campaigns and ad groups earn what RevenueCat says of them, in their own project', () => {
  expect(rowsOf({ level: 'campaign' })).toMatchObject({
    c1: { name: 'Tides', revenue: 80, spend: 55.5 },
    c2: { revenue: 0 },
  });
  expect(rowsOf({ level: 'adgroup' })).toMatchObject({
    g1: { name: 'Exact', revenue: 77, spend: 55.5, trend: [10, 45.5] },
    g2: { revenue: 25 },
  });
  expect(rowsOf({ level: 'search_term', appId: '2' })).toMatchObject({
    'surf spots': { spend: 50, revenue: null },
  });
});

test('a country earns of its campaigns what its installs are among theirs', () => {
  expect(rowsOf({ level: 'country' })).toMatchObject({
    US: { spend: 96.5, revenue: 66.67, isEstimated: true, trend: [10, 86.5], revenueMatched: true },
    DE: { spend: 9, revenue: 13.33, profit: 1.67 },
  });
  const ofOneApp = read({ level: 'country', appId: '1' });
  expect(ofOneApp.rows.map((row) => [row.id, row.spend])).toEqual([
    ['US', 46.5],
    ['DE', 9],
  ]);
  expect(ofOneApp.warnings).toEqual([expect.stringContaining('estimated')]);

  const before = read({ level: 'country', from: '2025-11-30', to: '2025-11-30' });
  expect(before.warnings).toEqual([
    'Apple Ads cache has no country rows between 2025-11-30 and 2025-11-30.',
  ]);
});

test('without its project an app has no revenue, which is not the same as none', () => {
  rememberProjectBundles(new Map([['p2', []]]));
  expect(rowsOf({})).toMatchObject({ k1: { revenue: 75 }, k3: { revenue: null, profit: null } });
  expect(read({}).warnings).toEqual([expect.stringContaining('unknown for Waves: ')]);
  expect(rowsOf({ level: 'country' })).toMatchObject({
    US: { revenue: null },
    DE: { revenue: 13.33 },
  });
  rememberProjectBundles(new Map([['p2', ['waves']]]));
});

test('revenue in another currency than the spend is shown, but makes no profit', () => {
  revenueCatDb().exec("UPDATE revenuecat_revenue_daily SET currency = 'EUR'");
  expect(read({}).totals).toMatchObject({ revenue: 100, profit: null, roas: null });
  revenueCatDb().exec('DELETE FROM revenuecat_revenue_daily');
  expect(read({ level: 'country' }).rows.map((row) => row.revenue)).toEqual([null, null]);
});

test('revenue from before the first ads is none of theirs', () => {
  revenueCatDb().exec(`
    INSERT INTO revenuecat_revenue_daily (metric_date, segment_id, segment_name, revenue, project_id)
      VALUES ('2025-11-01', 'campaign:tides:p1', 'Tides', 4000, 'p1'),
        ('2026-01-02', 'campaign:tides:p1', 'Tides', 80, 'p1')`);
  const { from, rows } = read({ level: 'campaign', from: '2025-10-01' });
  expect([from, rows.find(({ id }) => id === 'c1')?.revenue]).toEqual(['2026-01-01', 80]);
});

test.each([
  [window, { from: '2026-01-01', to: '2026-01-02', days: 2, asked: 31, label: 'custom range' }],
  [
    { allTime: true },
    { from: '2025-12-31', to: '2026-01-02', days: 3, asked: 3, label: 'all cached data' },
  ],
  [
    { days: 1.9 },
    { from: '2026-01-02', to: '2026-01-02', days: 1, asked: 1, label: 'last 1 days' },
  ],
  [
    { days: -3 },
    { from: '2026-01-01', to: '2026-01-02', days: 2, asked: 14, label: 'last 14 days' },
  ],
])('the window of %j ends on the newest day that is known', (query, expected) => {
  expect(resolveAdsAnalyticsWindow(query)).toEqual(expected);
});
