import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { beforeAll, expect, test, vi } from 'vitest';

vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'payloads-')));
let analytics: typeof import('./app-store-connect/analytics.ts');
let play: typeof import('./google-play/analytics.ts');
let appStore: typeof import('./app-store-connect/rows.ts');

let tables: typeof import('./app-store-connect/tables.ts');

beforeAll(async () => {
  tables = await import('./app-store-connect/tables.ts');
  const { appStoreDb } = tables;
  const { googlePlayDb } = await import('./google-play/tables.ts');
  analytics = await import('./app-store-connect/analytics.ts');
  play = await import('./google-play/analytics.ts');
  appStore = await import('./app-store-connect/rows.ts');
  expect(analytics.getAppStoreAnalyticsPayload({ appId: '1' }).cacheAvailable).toBe(false);
  expect(play.listGooglePlayPackages()).toEqual([]);

  appStoreDb().exec(`
    INSERT INTO asc_daily_metrics (app_apple_id, metric_date, downloads, revenue, iap_count, subscriptions)
      VALUES ('1', '2026-01-02', 30, 12.5, 3, 8), ('1', '2026-01-01', 20, 7.5, 1, 9),
        ('1', '2025-12-31', 99, 99, 9, 9), ('2', '2026-01-01', 5, 5, 5, 5);
    INSERT INTO asc_analytics_daily_metrics (app_apple_id, metric_date, impressions_unique)
      VALUES ('1', '2026-01-01', 12345);
    INSERT INTO asc_analytics_source_metrics
      (app_apple_id, metric_date, source, impressions_unique, page_views_unique)
      VALUES ('1', '2026-01-01', 'App Store search', 100, 25),
        ('1', '2026-01-01', 'Web referrer', 10, 40), ('1', '2026-01-01', '', 1, 0);
    INSERT INTO asc_country_metrics VALUES ('1', '2026-01-01', 'DE', 4, 1), ('1', '2026-01-02', 'US', 9, 2);`);
  googlePlayDb().exec(`
    INSERT INTO google_play_daily_metrics (package_name, metric_date, installs, mau, crash_rate)
      VALUES ('com.a', '2026-01-01', 7, 70, 0.5), ('com.a', '2026-01-02', NULL, NULL, 0.5);
    INSERT INTO google_play_store_performance_daily VALUES ('com.a', '2026-01-02', 4, 20, 0.2);
    INSERT INTO google_play_vitals_daily (package_name, metric_date, crash_rate, distinct_users)
      VALUES ('com.a', '2026-01-01', 0.01, 100), ('com.a', '2026-01-03', 0.03, 201),
        ('com.b', '2026-01-03', 0.03, 1);
    INSERT INTO google_play_store_performance_breakdowns
      (package_name, metric_date, breakdown, search_term, store_listing_acquisitions, store_listing_visitors)
      VALUES ('com.a', '2026-01-02', 'search_term', 'tide', 9, 6);`);
});

test('an App Store app: each report has its own newest days, and its own change', () => {
  const payload = analytics.getAppStoreAnalyticsPayload({ appId: '1', days: 1 });
  const [day, before] = ['2026-01-02', '2026-01-01'];
  const ofDay = { from: day, to: day, days: 1, asked: 1 };
  expect(payload.downloads).toMatchObject({ ...ofDay, value: 30, change: expect.closeTo(50) });
  expect(payload.proceeds?.value).toBe(12.5);
  expect(payload.impressions).toMatchObject({ from: before, to: before, value: 100, change: null });
  expect(payload.countries.map((row) => row.country)).toEqual(['US']);
  expect(payload.sources).toEqual([
    { source: 'App Store search', impressions: 100, page_views: 25, conversion_rate: 0.25 },
    { source: 'Web referrer', impressions: 10, page_views: 40, conversion_rate: 1 },
    { source: 'Unavailable', impressions: 1, page_views: 0, conversion_rate: 0 },
  ]);
  // Both from everywhere, on the one day of which the visits are known.
  expect(payload.conversion_rate).toBe(20 / 65);
  expect(payload.proceeds_per_impression).toBe(7.5 / 111);
  // It was out on a day on which others were sold.
  expect(analytics.getAppStoreAnalyticsPayload({ appId: '2', days: 1 }).downloads?.value).toBe(0);
});

test('days that a sync could not read are unknown, until one reads them', () => {
  const missing = ['2025-12-31', '2026-01-01'].map((day) => ({ appId: '', day }));
  const { appStoreDb } = tables;
  appStoreDb().exec("DELETE FROM asc_daily_metrics WHERE metric_date = '2026-01-01'");
  appStore.noteMissingAscDays('asc_daily_metrics', '2025-12-01', missing);
  const read = () => analytics.getAppStoreAnalyticsPayload({ appId: '1', days: 2 });
  expect(read().missing).toEqual([{ table: 'asc_daily_metrics', days: ['2026-01-01'] }]);
  expect(read().downloads).toMatchObject({
    ...{ value: 30, days: 1, asked: 2, change: null },
    series: [
      { date: '2026-01-01', value: null },
      { date: '2026-01-02', value: 30 },
    ],
  });
  appStore.noteMissingAscDays('asc_daily_metrics', '2025-12-01', []);
  expect(read().missing).toEqual([]);
});

test('an app that nobody has told of has no figures', () => {
  const payload = analytics.getAppStoreAnalyticsPayload({ appId: '9', days: 7 });
  expect(payload).toMatchObject({ cacheAvailable: false, downloads: null, countries: [] });
});

test('a Play package: installs end on their own day, and vitals are averages', () => {
  const payload = play.getGooglePlayAnalyticsPayload({ packageName: 'com.a', days: 7 });
  expect(payload).toMatchObject({
    installs: { to: '2026-01-01', value: 7, days: 1, asked: 7 },
    listing_visitors: { to: '2026-01-02', value: 20 },
    revenue: null,
    daily_users: 150.5,
    conversion_rate: 0.2,
    crash_rate: 0.02,
  });
  expect(payload.searchTerms).toEqual([
    { label: 'tide', visitors: 6, acquisitions: 9, conversion_rate: 1 },
  ]);
  expect(play.listGooglePlayPackages()).toEqual([
    { packageName: 'com.a', rows: 5, totalInstalls: 7, latestDate: '2026-01-03' },
    { packageName: 'com.b', rows: 1, totalInstalls: 0, latestDate: '2026-01-03' },
  ]);
});
