import { expect, test } from 'vitest';
import {
  type AscSubscriptionDailyRow,
  buildAppDetail,
  buildAppSources,
  buildMetricsOverview,
  buildSubscriptionMetrics,
} from './metrics-views.ts';
import type { AscSalesDailyRow } from './sales-reports.ts';

const window = { from: '2026-03-01', to: '2026-03-30' };
const whole = { ...window, days: { sales: window, visits: window }, missing: [] };

const sold = (app: string, day: string, values: Partial<AscSalesDailyRow>): AscSalesDailyRow => ({
  app_apple_id: app,
  app_name: `App ${app}`,
  metric_date: day,
  downloads: 0,
  revenue: 0,
  subscriptions: 0,
  trials: 0,
  iap_count: 0,
  ...values,
});

const visited = (app: string, day: string, impressions: number, pageViews = 0) => ({
  app_apple_id: app,
  metric_date: day,
  impressions_unique: impressions,
  page_views_unique: pageViews,
  all_page_views: pageViews,
});

const inCountry = (country: string, downloads: number) => ({
  app_apple_id: '1',
  metric_date: '2026-03-02',
  country,
  downloads,
  revenue: downloads / 2,
});

test('the overview adds up flows, takes levels of the last day, and lists what only analytics know', () => {
  const salesRows = [
    sold('1', '2026-03-01', { downloads: 10, revenue: 1.5, subscriptions: 30 }),
    sold('1', '2026-03-02', { downloads: 990, revenue: -0.5, subscriptions: 28 }),
    sold('2', '2026-03-01', { app_name: '2', downloads: 1000, subscriptions: 50 }),
  ];
  const overview = buildMetricsOverview({
    ...whole,
    salesRows,
    visitedSales: salesRows,
    countryRows: [inCountry('DE', 2), inCountry('US', 5), inCountry('DE', 4)],
    analyticsRows: [
      visited('1', '2026-03-01', 500),
      visited('2', '2026-03-01', 0, 4000),
      visited('3', '2026-03-01', 80),
      visited('4', '2026-03-01', 10),
    ],
  });
  expect(overview.totals).toMatchObject({ downloads: 2000, revenue: 1, subscriptions: 78 });
  expect(overview.apps.map((app) => [app.appName, app.conversion_rate])).toEqual([
    ['App 1', null],
    ['2', 0.25],
    ['3', null],
    ['4', null],
  ]);
  expect(overview.countries).toEqual([
    { country: 'DE', downloads: 6, revenue: 3 },
    { country: 'US', downloads: 5, revenue: 2.5 },
  ]);
  expect(overview.rows).toBe(salesRows);
});

test('an app’s days include those on which it was seen but sold nothing', () => {
  const detail = buildAppDetail({
    appId: '1',
    ...whole,
    days: { sales: window, visits: { from: '2026-03-01', to: '2026-03-03' } },
    missing: [{ table: 'asc_daily_metrics', days: ['2026-03-05'] }],
    salesRows: [
      sold('1', '2026-03-04', { downloads: 4 }),
      sold('1', '2026-03-02', { downloads: 2 }),
    ],
    // The visits' days begin before the others.
    visitedSales: [sold('1', '2026-03-02', { downloads: 2 })],
    countryRows: Array.from({ length: 30 }, (_, n) => inCountry(`C${n}`, n)),
    analyticsRows: [visited('1', '2026-03-03', 70, 8), visited('1', '2026-03-02', 30, 10)],
  });
  expect(detail.daily.map((day) => [day.metric_date, day.downloads, day.impressions])).toEqual([
    ['2026-03-02', 2, 30],
    ['2026-03-03', 0, 70],
    ['2026-03-04', 4, null],
    ['2026-03-05', null, null],
  ]);
  expect(detail.note).toBe(
    'Downloads and proceeds of Mar 5 could not be read. The totals are without these days.',
  );
  expect(detail.appName).toBe('App 1');
  expect(detail.totals).toMatchObject({ downloads: 6, impressions: 100, conversion_rate: 0.2 });
  expect(detail.countries.map((country) => country.country).slice(0, 2)).toEqual(['C29', 'C28']);
  expect(detail.countries).toHaveLength(20);
});

test('source totals cover the store’s own sources only', () => {
  const row = (source: string | null, impressions: string, pageViews: number) => ({
    source,
    impressions_unique: impressions,
    page_views_unique: pageViews,
  });
  const { sources, totals } = buildAppSources({
    appId: '1',
    ...window,
    isKnown: true,
    rows: [row('App Store search', '200', 50), row('Web referrer', '300', 900), row('', '5', 0)],
  });
  expect(sources.map((source) => [source.source, source.conversion_rate])).toEqual([
    ['Web referrer', 1],
    ['App Store search', 0.25],
    ['Unavailable', 0],
  ]);
  expect(totals).toEqual({ impressions: 200, page_views: 50, conversion_rate: 0.25 });
});

const subscribed = (
  app: string,
  day: string,
  values: Partial<AscSubscriptionDailyRow>,
): AscSubscriptionDailyRow => ({
  app_apple_id: app,
  metric_date: day,
  mrr_usd: 0,
  arpu_usd: 0,
  paying_subscribers: 0,
  new_subscriptions: 0,
  canceled_subscriptions: 0,
  refunded_subscriptions: 0,
  reactivated_subscriptions: 0,
  trial_starts: 0,
  trial_conversions: 0,
  expired_subscriptions: 0,
  billing_retries: 0,
  churn_rate: 0,
  ...values,
});

test('subscription metrics weigh churn by subscribers and compare the last day with the first', () => {
  const metrics = buildSubscriptionMetrics({
    ...window,
    isKnown: true,
    rows: [
      subscribed('2', '2026-03-02', {
        mrr_usd: 150,
        paying_subscribers: 300,
        churn_rate: 0.01,
        trial_starts: 8,
        trial_conversions: 2,
      }),
      subscribed('1', '2026-03-02', { mrr_usd: 100, paying_subscribers: 100, churn_rate: 0.05 }),
      subscribed('1', '2026-03-01', { mrr_usd: 200, new_subscriptions: 7 }),
    ],
  });
  expect(metrics.series.map((day) => [day.mrr_usd, day.arpu_usd, day.churn_rate])).toEqual([
    [200, 0, 0],
    [250, 0.625, 0.02],
  ]);
  expect(metrics.totals).toMatchObject({
    mrr_usd: 250,
    mrr_delta_pct: 0.25,
    arr_usd: 3000,
    avg_churn_rate: 0.02,
    trial_conversion_rate: 0.25,
    new_subscriptions: 7,
  });
  expect(metrics.apps.map((app) => [app.appId, app.mrr_usd, app.new_subscriptions_30d])).toEqual([
    ['2', 150, 0],
    ['1', 100, 7],
  ]);
});

test('what nobody has told of is unknown', () => {
  const unread = { ...whole, days: { sales: window, visits: null } };
  const none = { salesRows: [], visitedSales: [], countryRows: [], analyticsRows: [] };
  expect(buildMetricsOverview({ ...unread, ...none }).totals).toMatchObject({
    ...{ downloads: 0, revenue: 0, impressions: null, page_views: null, conversion_rate: null },
  });
  const subscriptions = buildSubscriptionMetrics({ ...window, rows: [], isKnown: false });
  expect(subscriptions).toMatchObject({ appId: null, apps: [], series: [] });
  expect(new Set(Object.values(subscriptions.totals))).toEqual(new Set([null]));
  const without = buildSubscriptionMetrics({ ...window, rows: [], isKnown: true });
  expect(without.totals).toMatchObject({ mrr_usd: 0, paying_subscribers: 0, trial_starts: 0 });
  const sources = buildAppSources({ ...window, appId: '1', rows: [], isKnown: false });
  expect(sources.totals).toEqual({ impressions: null, page_views: null, conversion_rate: null });
});
