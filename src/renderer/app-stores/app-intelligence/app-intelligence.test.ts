import { expect, test } from 'vitest';
import { markersOf } from '../app-globe.tsx';
import { appFromReportResult, formatInputSummary } from '../history-lists.tsx';
import { appChoices } from '../user-app-select.tsx';
import { isReportOf, shownApp, summaryOfRanks } from './shown-app.ts';

test('what neither source tells is unknown, and no zero', () => {
  const metadata = {
    iconUrl: 'icon',
    title: 'Tides',
    developer: null,
    averageUserRating: 4.5,
    userRatingCount: 0,
    metadata: { price: 0, genres: [], fileSizeBytes: '1024', releaseDate: '2026-01-02' },
  };
  expect(shownApp({ app: { title: 'Harbor', rating: 0 } }, metadata)).toMatchObject({
    title: 'Harbor',
    icon: 'icon',
    rating: 0,
    ratings: 0,
    price: 'Free',
    sizeBytes: 1024,
    developer: null,
    downloads: null,
    revenueUsd: null,
    positiveSentiment: null,
  });
  expect(shownApp({}, null)).toMatchObject({ title: null, price: null, rating: null });
  const topCountries = ['US', { country: 'Germany', countryCode: 'DE' }, {}];
  expect(shownApp({ market: { topCountries } }, null).topCountries).toEqual(['US', 'Germany']);
  const similarApps = [
    { appId: 7, title: ' ' },
    { appId: 8, title: 'Moon' },
  ];
  expect(shownApp({ similarApps }, null).similar).toMatchObject([{ storeId: '8' }]);
});

const ranked = (countryCode: string, rank: number, rankChange1D: number | null = null) => ({
  countryCode,
  country: countryCode,
  rank,
  rankChange1D,
});

test('ranks are summed up, and each known country gets its light', () => {
  const rankings = [ranked('DE', 12, 1), ranked('US', 3, -2), ranked('XX', 10)];
  expect(summaryOfRanks(rankings)).toMatchObject({
    best: { countryCode: 'US' },
    average: 8,
    moves: { improving: 1, declining: 1 },
    leading: [{ rank: 3 }, { rank: 10 }, { rank: 12 }],
  });
  expect(summaryOfRanks([])).toMatchObject({ best: null, average: null, moves: null, leading: [] });
  expect(markersOf(rankings).map(({ location }) => location)).toEqual([
    [51, 10],
    [39, -98],
  ]);
});

const report = (input_params: object | null, app: object | null = null) => ({
  report_type: 'app_intelligence',
  input_params: input_params as Record<string, unknown> | null,
  app: app as Record<string, unknown> | null,
});

test.each([
  [report({ appId: 7, country: 'gb' }), true],
  [report({ appId: '8' }, { id: '7' }), false],
  [report({ query: 'tide' }, { id: 7 }), true],
  [report(null), false],
  [{ ...report({ appId: 7 }), report_type: 'aso_audit' }, false],
])('%j is a report of the app: %s', (saved, isOf) => expect(isReportOf(saved, '7')).toBe(isOf));

test.each([
  [report({ country: 'us', device: 'iphone', keyword: 'tide' }), 'US · iphone · "tide"'],
  [report({ country: 'de', platform: 'google', source: 'onboarding' }), 'DE · Google Play'],
  [report({ appId: '7', source: 'search' }), ''],
  [report(null), ''],
])('%j is summed up as %s', (saved, text) => expect(formatInputSummary(saved)).toBe(text));

test.each([
  [
    { title: 'Tides', app_icon_url: 'i' },
    { title: 'Tides', iconUrl: 'i' },
  ],
  [{ title: '', icon: 7 }, null],
  [
    { title: 7, icon: 'i' },
    { title: null, iconUrl: 'i' },
  ],
])('the app %j of a report', (app, shown) =>
  expect(appFromReportResult(report(null, app))).toEqual(shown),
);

test('a product stands once, under its own heading when it has several builds', () => {
  const app = (id: string, product_group_id: string | null, platform = 'ios') => ({
    id,
    product_group_id,
    platform,
    app_icon_url: null,
  });
  const apps = [app('play', 'a', 'android'), app('ios', 'a'), app('single', 'b'), app('old', null)];
  const ids = (recent: string[]) =>
    Object.values(appChoices(apps, recent)).map((some) => some.map(({ id }) => id));
  expect(ids([])).toEqual([[], ['ios'], ['single', 'old']]);
  expect(ids(['play', 'gone'])).toEqual([['play'], ['ios'], ['single', 'old']]);
  expect(ids(['ios'])).toEqual([['ios'], [], ['single', 'old']]);
});
