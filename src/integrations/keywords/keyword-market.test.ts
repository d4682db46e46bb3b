import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import { cache } from '#server/cache.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setOrvantaApiTransport } from '#server/web-api.ts';
import { createCompany } from '../../../demo/company.ts';
import { startWebApi } from '../../../demo/web-api.ts';
import { getKeywordsForApp } from './app-store-keywords.ts';
import {
  clusterGaps,
  clusterStrength,
  compareKeywords,
  getKeywordGap,
} from './keyword-comparison.ts';
import { demandBetween, getKeywordDemandTrend, getTrendingKeywords } from './keyword-trends.ts';

const { client, clear } = await testDatabase('hosted');
beforeEach(async () => {
  cache.clear();
  await clear();
});

type Reading = [
  appId: string,
  keyword: string,
  rank: number | null,
  days: number,
  reviews?: number,
];

const store = (readings: readonly Reading[]) =>
  client.from('app_store_keyword_ranks').insert(
    readings.map(([app_id, keyword, rank, days, top_app_reviews = 10]) => ({
      platform: 'apple',
      country: 'us',
      device: 'iphone',
      app_id,
      keyword,
      rank,
      scraped_at: `${isoDaysAgo(days)}T08:00:00Z`,
      result_count: 100,
      top_app_reviews,
    })),
  );

test('two apps are compared by the newest rank of each keyword, whenever it was measured', async () => {
  await store([
    ['1', 'tides', 9, 6],
    ['1', 'tides', 4, 5],
    ['1', 'moon', 30, 1],
    ['1', 'lost', null, 1],
    ['2', 'tides', 2, 1],
    ['2', 'moon', 40, 1],
    ['2', 'sailing', 3, 1],
  ]);
  const { shared, gapAnalysis, ...rest } = await compareKeywords('1', '2');
  expect(shared.map(({ keyword, rankDiff }) => [keyword, rankDiff])).toEqual([
    ['tides', -2],
    ['moon', 10],
  ]);
  expect(gapAnalysis.map(({ keyword }) => keyword)).toEqual(['tides']);
  expect(rest.competitorUnique).toMatchObject([{ keyword: 'sailing', yourRank: null }]);
  expect(rest.summary).toMatchObject({ totalYourUnique: 0, overlapPercent: 67 });

  const gap = await getKeywordGap('1', ['2', '1', '2'], 'US', 'iphone');
  expect(gap.competitorIds).toEqual(['2']);
  expect(gap.opportunities.map(({ keyword }) => keyword).sort()).toEqual(['sailing', 'tides']);
});

test.each([
  [12, 8, 'strong'],
  [12, 16, 'moderate'],
  [4, 30, 'moderate'],
  [9, 31, 'weak'],
])('a theme seen %d at rank %d is %s', (visibility, rank, strength) => {
  expect(clusterStrength(visibility, rank)).toBe(strength);
});

test('a theme is missing where competitors are seen and the app is not', () => {
  const cluster = (clusterId: string, avgRank: number, weightedVisibility = 2) => ({
    clusterId,
    clusterLabel: clusterId,
    avgRank,
    weightedVisibility,
    topKeywords: [`${clusterId} app`],
  });
  const theirs = [
    [cluster('own', 3), cluster('sailing', 8)],
    [cluster('sailing', 5), cluster('fishing', 2), cluster('faint', 2, 0.5)],
  ];
  expect(clusterGaps([cluster('own', 4)], theirs)).toMatchObject([
    { clusterId: 'sailing', competitorsPresent: 2, competitorAvgRank: 6.5 },
    {
      clusterId: 'fishing',
      interpretation:
        "1 competitor ranked in this cluster, at avg rank 2, you're absent. Worth investigating as a content/keyword gap.",
    },
  ]);
});

const edge = (date: string, resultCount: number, topAppReviews: number | null) => ({
  date,
  resultCount,
  topAppReviews,
});

test.each([
  [edge('2026-03-01', 100, 1000), edge('2026-03-31', 140, 1300), 'surging', 10],
  [edge('2026-03-01', 100, 1000), edge('2026-03-31', 110, 1060), 'rising', 2],
  [edge('2026-03-01', 0, null), edge('2026-03-31', 110, 1060), 'steady', null],
  [edge('2026-03-01', 100, 1000), edge('2026-03-31', 85, 1000), 'cooling', 0],
  [null, edge('2026-03-31', 85, 1000), 'steady', null],
])('demand from %j to %j is %s', (previous, current, trend, reviewVelocity) => {
  const moved = demandBetween(previous, current, 30);
  expect(moved).toMatchObject({ trend, reviewVelocity, hasFullWindow: previous !== null });
});

test('what grows comes first, and without growth what most people know', async () => {
  await store([
    ['1', 'tides', 1, 10, 1000],
    ['1', 'tides', 1, 1, 1500],
    ['1', 'moon', 1, 10, 4000],
    ['1', 'moon', 1, 1, 4000],
    ['1', 'new', 1, 1, 2000],
    ['1', 'small', 1, 1, 900],
  ]);
  expect(await getKeywordDemandTrend('Tides', 'us', 'iphone', 7)).toMatchObject({
    keyword: 'tides',
    reviewVelocity: 56,
    trend: 'rising',
  });
  const grown = await getTrendingKeywords();
  expect(grown.source).toBe('rank_growth');
  expect(grown.keywords.map(({ keyword, growthPercent }) => [keyword, growthPercent])).toEqual([
    ['new', 100],
    ['tides', 50],
  ]);

  cache.clear();
  await client.from('app_store_keyword_ranks').delete().in('keyword', ['tides', 'new']);
  expect(await getTrendingKeywords('US', 7, 1)).toMatchObject({
    source: 'current_reach',
    total: 2,
    keywords: [{ keyword: 'moon', growthPercent: 0 }],
  });
});

test('beside a hosted service that one is asked, and without its answer nothing is known', async () => {
  const service = await startWebApi(createCompany({ days: 1 }));
  onTestFinished(() => {
    setOrvantaApiTransport(null);
    return service.close();
  });
  setOrvantaApiTransport({ baseUrl: service.address, headers: service.headers });
  expect(await getKeywordsForApp('1')).not.toEqual([]);
  expect(await getTrendingKeywords('DE', 5)).toMatchObject({
    country: 'de',
    period: '5d',
    total: 1,
  });
  cache.clear();
  service.fail({ status: 500, times: 9 });
  await expect(getTrendingKeywords()).rejects.toThrow("can't be read just now");
  await expect(compareKeywords('1', '2')).rejects.toThrow("can't be read just now");
});
